import { randomBytes } from 'node:crypto';
import { statfs } from 'node:fs/promises';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import { SerialQueue } from '../async/serial-queue.ts';
import { waitAtMost } from '../async/wait-at-most.ts';
import { foldersUpward } from '../workspace/folders-upward.ts';

/** For so long, a question may hold up those about other folders. */
const SOON_MS = 100;
/** With the two questions that it takes to find where the silence begins, that makes two seconds at most. */
const PATIENCE_MS = 1700;
/** Waits for its turn behind all that Node was asked before, as files are, but for no drive. */
const turn = promisify(randomBytes);

/** By folder, what has not been answered soon, until it is. Each tells whether that was in time. */
const silent = new Map<string, Promise<boolean>>();
/** One at a time, or the folders of a silent drive would hold all threads before the first is known to be silent. */
const questions = new SerialQueue();
/** By folder. Who asks the same meanwhile gets the same answer. */
const underWay = new Map<string, Promise<boolean>>();

/**
 * Whether the drive of a folder answers. A network drive that is away doesn't refuse a question about its files, but holds
 * it, maybe for hours, and Node asks only a few at once. So this comes before all others, each time anew. A silent folder is
 * not gone: what is known of it stands.
 */
export function driveAnswers(folder: string): Promise<boolean> {
  const path = resolve(folder);
  const answer = underWay.get(path) ?? ask(path).finally(() => underWay.delete(path));
  underWay.set(path, answer);
  return answer;
}

/** Fails as where a file can't be read, for those who handle that already. To all others it is an outage, which may pass. */
export async function assertDriveAnswers(folder: string): Promise<void> {
  if (!(await driveAnswers(folder))) throw new DOMException(`The drive of ${folder} does not answer`, 'TimeoutError');
}

async function ask(path: string): Promise<boolean> {
  if (await questions.run(() => silent.size === 0 && answersSoon(path))) return true;
  // Where the silence begins, it holds for all below, without another question.
  for (const level of foldersUpward(path).reverse()) {
    if (await questions.run(() => answersSoon(level))) continue;
    if ((await silent.get(level)) === false) return false;
  }
  return true;
}

async function answersSoon(folder: string): Promise<boolean> {
  if (silent.has(folder)) return false;
  // The drive itself is asked: what a folder is, the system may know from before.
  const answer = statfs(folder).catch(() => {});
  if (await comesWithin(SOON_MS, answer)) return true;
  silent.set(folder, comesWithin(PATIENCE_MS, answer));
  void answer.then(() => silent.delete(folder));
  return false;
}

/** Time in which all threads or cores are busy does not count, or every drive would seem silent. */
async function comesWithin(limitMs: number, answer: Promise<unknown>): Promise<boolean> {
  let hasCome = false;
  void answer.then(() => {
    hasCome = true;
  });
  for (let waited = 0; waited < limitMs && !hasCome; waited += SOON_MS) {
    await waitAtMost(SOON_MS, answer);
    if (!hasCome) await turn(1);
  }
  return hasCome;
}
