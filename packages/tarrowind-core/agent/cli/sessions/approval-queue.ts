import { randomUUID } from 'node:crypto';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { inReadingOrder } from '../../reading-order.ts';
import type { ApprovalView } from './contract.ts';

export const APPROVAL_TIMEOUT_MS = 15 * 60_000;
const MOST_WAITING = 10;
const MOST_ACTION_CHARS = 64_000;

/** Told to the owner, and to an agent that takes words with a "no". */
export const TOO_LARGE_TO_REVIEW =
  'The proposed action is too large to review in Tarrowind. Split it into smaller actions.';

export const noLongerWaiting = () => new Error('This approval is no longer waiting. Refresh the task.');

/** The action as the owner is shown it. Nothing when it is too large for that: nobody may approve what was cut off. */
export function actionText(action: unknown): string | undefined {
  try {
    const text = inReadingOrder(JSON.stringify(action, null, 2));
    return text.length <= MOST_ACTION_CHARS ? text : undefined;
  } catch {
    // It is nested deeper than the stack allows.
    return undefined;
  }
}

/** The agent's words about an action, as the owner is shown them. */
export function shownWords(text: string, mostChars: number): string {
  return firstUnits(inReadingOrder(text), mostChars);
}

interface Waiting<Request> {
  view: ApprovalView;
  request: Request;
  timer: NodeJS.Timeout;
}

/** Permission requests that wait for the owner, in order of arrival. `Request` is what their answer needs. */
export class ApprovalQueue<Request> {
  readonly #timeoutMs: number;
  readonly #onExpiry: (request: Request, wasFirst: boolean) => void;
  #waiting: Waiting<Request>[] = [];

  constructor(timeoutMs: number, onExpiry: (request: Request, wasFirst: boolean) => void) {
    this.#timeoutMs = timeoutMs;
    this.#onExpiry = onExpiry;
  }

  get requests(): Request[] {
    return this.#waiting.map(({ request }) => request);
  }

  get isFull(): boolean {
    return this.#waiting.length >= MOST_WAITING;
  }

  first(): ApprovalView | null {
    return this.#waiting[0] ? { ...this.#waiting[0].view } : null;
  }

  add(shown: Omit<ApprovalView, 'id'>, request: Request): void {
    const expire = () => this.#onExpiry(request, this.#remove(entry) === 0);
    const entry = { view: { id: randomUUID(), ...shown }, request, timer: setTimeout(expire, this.#timeoutMs).unref() };
    this.#waiting.push(entry);
  }

  /** Only the first can be answered: it is the one that the owner has seen. `check` may still refuse the answer. */
  takeFirst(id: string, check: () => void): Request {
    const [first] = this.#waiting;
    if (first?.view.id !== id) throw noLongerWaiting();
    check();
    this.#remove(first);
    return first.request;
  }

  takeAll(): Request[] {
    const { requests } = this;
    for (const { timer } of this.#waiting.splice(0)) clearTimeout(timer);
    return requests;
  }

  #remove(entry: Waiting<Request>): number {
    const place = this.#waiting.indexOf(entry);
    this.#waiting.splice(place, 1);
    clearTimeout(entry.timer);
    return place;
  }
}
