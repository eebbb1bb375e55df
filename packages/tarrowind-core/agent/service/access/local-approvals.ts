/*
 * Keeps short-lived approval tokens in memory, each bound to a folder path and to the owner taken
 * from the folder's identity. `createLocalIntent` makes one, and `consumeLocalIntent` spends it,
 * throwing unless it is unexpired and matches the folder it is used for. `approveLocalIntent`
 * opens the folder itself and checks it again once the token is spent.
 */
import { randomUUID } from 'node:crypto';
import { isSameOwner, type Owner, ownerOf } from '../run/run.ts';
import type { Folder, Folders } from './folders.ts';

const INTENT_LIFE_MS = 300_000;
const MAX_PENDING = 64;

interface LocalApprovalIntent extends Owner {
  cwd: string;
  expiresAt: number;
}

/** One-time tokens for what the user confirmed on this computer. Only the main process can have one made. */
export class LocalApprovals {
  readonly #folders: Folders;
  /**
   * Keyed by `unknown` so that an id can be looked up just as a caller sent it; one of another
   * type finds nothing.
   */
  readonly #localIntents = new Map<unknown, LocalApprovalIntent>();

  constructor(folders: Folders) {
    this.#folders = folders;
  }

  async createLocalIntent(path: string): Promise<string> {
    const { cwd, identity } = await this.#folders.open(path);
    // Sweeping before the size test keeps forgotten tokens from filling the 64 places: one made at
    // 0 ms is swept by a creation at 300,000 ms or later.
    for (const [id, { expiresAt }] of this.#localIntents) if (expiresAt <= Date.now()) this.#localIntents.delete(id);
    if (this.#localIntents.size >= MAX_PENDING) throw new Error('Too many pending local approval intents');
    const id = randomUUID();
    this.#localIntents.set(id, { ...ownerOf(identity), cwd, expiresAt: Date.now() + INTENT_LIFE_MS });
    return id;
  }

  /** The intent is gone afterwards, also when it does not fit. */
  consumeLocalIntent(intentId: unknown, { cwd, identity }: Pick<Folder, 'cwd' | 'identity'>): void {
    if (!intentId) throw new Error('A captured local approval is required');
    const intent = this.#localIntents.get(intentId);
    this.#localIntents.delete(intentId);
    if (!intent || intent.expiresAt <= Date.now() || intent.cwd !== cwd || !isSameOwner(intent, identity)) {
      throw new Error('Local approval intent or identity changed');
    }
  }

  async approveLocalIntent(path: string, intentId: unknown): Promise<void> {
    const folder = await this.#folders.open(path);
    this.consumeLocalIntent(intentId, folder);
    await folder.check();
  }
}
