/*
 * Stores what a parent remembers of its granted children: requests, refusals and uncompleted
 * statuses, each under a key that begins with its kind and the stage's prefix. A request is
 * written once under a lock and afterwards only compared. Refusals are written beside an index of
 * their ids, through which they are listed. Failing to save a refusal or a status is ignored,
 * while failing to save a request reaches the caller.
 */
import { sameRecord } from '../../../agent/records/digests.ts';
import type { Persistence } from '../../../devices/sealed/crypto-context.ts';
import type { ParentStage } from '../parent-stage.ts';
import { type LocalRequest, needsAttention } from './endpoint.ts';
import type { RefusedReply } from './replies.ts';

type Uncompleted = 'unable' | 'interrupted';

/** What only this device knows of one parent's granted children. With it, each step can be repeated under the same id. */
export class GrantedRecords {
  readonly #store: Persistence;
  readonly #prefix: string;

  constructor({ crypto, prefix }: ParentStage) {
    this.#store = crypto.persistence;
    this.#prefix = prefix;
  }

  request(id: string): Promise<LocalRequest | null> {
    return this.#store.read(this.#key('request', id));
  }

  /** An id names one task for good. */
  keepRequest(request: LocalRequest): Promise<void> {
    const key = this.#key('request', request.requestId);
    return this.#store.exclusive(key, async () => {
      const stored = await this.#store.read(key);
      if (stored) needsAttention.need(sameRecord(stored, request));
      else await this.#store.write(key, request);
    });
  }

  refusal(id: string): Promise<RefusedReply | null> {
    return this.#store.read(this.#key('refused', id));
  }

  async refusals(): Promise<RefusedReply[]> {
    // One failed read empties the whole list rather than failing the caller. An indexed id without
    // a record is merely left out.
    const read = async () => Promise.all((await this.#refusedIds()).map((id) => this.refusal(id)));
    return read().then(
      (all) => all.filter((refusal) => refusal !== null),
      () => [],
    );
  }

  /** The refusal stands even when it cannot be written down. */
  async keepRefusal(refusal: RefusedReply): Promise<RefusedReply> {
    const index = this.#key('refused-index');
    // The record goes in before its id, so the index does not name a refusal that was never
    // written. The lock is on the index, since two unguarded writers could each read the old list
    // and lose the other's id.
    const write = async () => {
      await this.#store.write(this.#key('refused', refusal.requestId), refusal);
      await this.#store.write(index, [...new Set([...(await this.#refusedIds()), refusal.requestId])]);
    };
    await this.#store.exclusive(index, write).catch(() => {});
    return refusal;
  }

  async uncompletedStatus(id: string): Promise<Uncompleted | undefined> {
    return (await this.#store.read<{ status: Uncompleted }>(this.#key('uncompleted', id)))?.status;
  }

  keepUncompleted(id: string, status: Uncompleted): Promise<void> {
    return this.#store.write(this.#key('uncompleted', id), { status }).catch(() => {});
  }

  async #refusedIds(): Promise<string[]> {
    return (await this.#store.read<string[]>(this.#key('refused-index'))) ?? [];
  }

  #key(what: string, ...id: string[]): string {
    return [`native-granted-${what}`, this.#prefix, ...id].join(':');
  }
}
