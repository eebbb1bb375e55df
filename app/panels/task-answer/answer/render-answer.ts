import type { AnswerNode } from './answer-nodes.ts';
import { parseInWorker } from './parse-in-worker.ts';
import { stretchesOf } from './stretches.ts';

const LONGEST_TURN_MS = 8;

/**
 * The elements of a finished answer, or null when it has to stay plain text. They are built outside the page and in
 * short turns, and by hand: they never change again, so they need none of the page's bookkeeping.
 */
export async function renderAnswer(text: string, unwanted: AbortSignal): Promise<Node[] | null> {
  const nodes = await parseInWorker(text, unwanted);
  if (!nodes) return null;
  const built: Node[] = [];
  let turnBegan = performance.now();
  for (const children of stretchesOf(nodes)) {
    built.push(build({ tag: 'div', children }));
    if (performance.now() - turnBegan < LONGEST_TURN_MS) continue;
    await new Promise((resume) => setTimeout(resume));
    turnBegan = performance.now();
  }
  return built;
}

function build(node: AnswerNode): Node {
  if (typeof node === 'string') return new Text(node);
  const element = document.createElement(node.tag);
  if (node.class) element.className = node.class;
  if (node.start) element.setAttribute('start', String(node.start));
  element.append(...node.children.map(build));
  return element;
}
