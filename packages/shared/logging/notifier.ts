import { errorMessage } from '../errors.ts';
import { showDesktopNotice } from './desktop-notice.ts';
import type { Logger } from './logger.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

const MIN_INTERVAL_MS = {
  reauth_needed: DAY_MS,
  wrong_account: DAY_MS,
  sync_conflict: DAY_MS,
  workspace_found: 7 * DAY_MS,
  plugin_repaired: Number.POSITIVE_INFINITY,
  setup_complete: Number.POSITIVE_INFINITY,
  native_memory_drift: DAY_MS,
  note_refused: Number.POSITIVE_INFINITY,
};

export type NoticeKind = keyof typeof MIN_INTERVAL_MS;

export interface Notice {
  kind: NoticeKind;
  /** Tells notices of one kind apart, so that two workspaces or findings are limited separately. */
  signature?: string;
  title: string;
  body: string;
}

export type NoticeSink = (notice: Notice) => void | Promise<void>;

/** Shows desktop notices without nagging: the same one comes again only after its kind's interval, or a restart. */
export class Notifier {
  readonly #log: Logger;
  readonly #sink: NoticeSink;
  readonly #lastSentAt = new Map<string, number>();

  constructor(log: Logger, sink: NoticeSink = showDesktopNotice) {
    this.#log = log;
    this.#sink = sink;
  }

  /** Whether the notice was shown. One that the sink failed to show still starts the interval. */
  async notify(notice: Notice): Promise<boolean> {
    const key = notice.signature ? `${notice.kind}:${notice.signature}` : notice.kind;
    const lastSentAt = this.#lastSentAt.get(key);
    if (lastSentAt !== undefined && Date.now() - lastSentAt < MIN_INTERVAL_MS[notice.kind]) {
      this.#log.debug(`notify suppressed (rate limit): ${key}`);
      return false;
    }
    this.#lastSentAt.set(key, Date.now());
    this.#log.info(`notify [${notice.kind}] ${notice.title}: ${notice.body}`);
    try {
      await this.#sink(notice);
      return true;
    } catch (error) {
      this.#log.warn(`notify sink failed: ${errorMessage(error)}`);
      return false;
    }
  }
}
