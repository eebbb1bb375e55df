import type { FerylSyncReport, ForgetRequest, RowState } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { HostItem } from '../host-files/host-items.ts';

/** What a later pass can still upload, if only after the user's "resume". */
const HELD_BACK: RowState[] = ['waiting', 'quota_writes', 'quota_files', 'error', 'conflict', 'frozen'];

/** Memories of Cursor exports. No file of an agent holds them, so every pass is given them until one has uploaded them. */
export class ImportedMemories {
  /** By item key. */
  readonly #waiting = new Map<string, { projectId: string; item: HostItem }>();

  add(projectId: string, items: HostItem[]): void {
    for (const item of items) this.#waiting.set(item.item_key, { projectId, item });
  }

  /** After a change of account, those of the earlier one must not be uploaded. */
  of(projectId: string): HostItem[] {
    return [...this.#waiting.values()].flatMap((one) => (one.projectId === projectId ? one.item : []));
  }

  /** @param given what the pass of this report was given */
  settle(given: HostItem[], { blocked, dryRun, notes, suggestions }: FerylSyncReport): void {
    if (blocked || dryRun) return;
    const askedAbout = new Set(suggestions.map(({ content_hash }) => content_hash));
    const heldBack = new Set(notes.flatMap(({ state, item_keys }) => (HELD_BACK.includes(state) ? item_keys : [])));
    for (const { item_key, content_hash } of given) {
      if (!heldBack.has(item_key) && !askedAbout.has(content_hash)) this.#waiting.delete(item_key);
    }
  }

  /** @param shown the report that the user is looking at */
  forget({ kind = 'memory', key, items = [] }: ForgetRequest, shown: FerylSyncReport | null): void {
    const row = kind === 'memory' ? shown?.notes.find((note) => note.key === key) : undefined;
    for (const itemKey of [...(row?.item_keys ?? []), ...items.map(({ item_key }) => item_key)]) {
      this.#waiting.delete(itemKey);
    }
  }
}
