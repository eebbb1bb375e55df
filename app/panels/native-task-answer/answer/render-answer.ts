import type { AnswerNode } from './answer-nodes.ts';

/** Replaces what the element holds, in one step. It never changes again, so it needs none of the page's bookkeeping. */
export function renderAnswer(place: HTMLElement, nodes: AnswerNode[]): void {
  place.replaceChildren(...nodes.map(build));
}

function build(node: AnswerNode): Node | string {
  if (typeof node === 'string') return node;
  const element = document.createElement(node.tag);
  if (node.class) element.className = node.class;
  if (node.start) element.setAttribute('start', String(node.start));
  element.append(...node.children.map(build));
  return element;
}
