import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import type { AnswerNode } from './answer-nodes.ts';

/** Some texts take a parser minutes. They stay plain, and do not hold up the answers behind them. */
const PATIENCE_MS = 20_000;
const IDLE_MS = 60_000;

let worker: Worker | undefined;
let deadline: ReturnType<typeof setTimeout> | undefined;
const answers = new SerialQueue();

/** Parses one answer after another. Null when it has to stay plain text, or is no longer wanted at its turn. */
export function parseInWorker(text: string, unwanted: AbortSignal): Promise<AnswerNode[] | null> {
  return answers.run(() => (unwanted.aborted ? null : parse(text)));
}

function parse(text: string): Promise<AnswerNode[] | null> {
  return new Promise((resolve) => {
    const giveUp = () => {
      worker?.terminate();
      worker = undefined;
      resolve(null);
    };
    const endAfter = (milliseconds: number) => {
      clearTimeout(deadline);
      deadline = setTimeout(giveUp, milliseconds);
    };
    worker ??= new Worker(new URL('./answer-worker.ts', import.meta.url), { type: 'module' });
    worker.onerror = giveUp;
    worker.onmessage = ({ data }) => {
      endAfter(IDLE_MS);
      resolve(data);
    };
    endAfter(PATIENCE_MS);
    worker.postMessage(text);
  });
}
