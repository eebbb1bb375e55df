/*
 * Keeps, for each account and project, which document version and text hash were last synced, in a
 * JSON file of the user's config. The first load filters the file into memory, and later loads and
 * saves start from that copy. A save replaces the file first and the copy after it.
 */
import { randomBytes } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';

/** What was last synced of a project's contract. */
export interface ContractBaseline {
  document_id: string;
  version_number: number;
  /** The SHA-256 of the redacted text. */
  content_hash: string;
}

export interface ContractSyncState {
  version: 1;
  /** By "<account id>:<project id>". */
  baselines: Record<string, ContractBaseline>;
}

const statePath = () => process.env.VEXTAL_CONTRACT_SYNC_STATE_FILE || userConfigPath('contract-sync.json');

/** `contract-sync.json`, which is read once and from then on only written. */
export class ContractBaselines {
  #state: ContractSyncState | undefined;

  async loadState(): Promise<ContractSyncState> {
    this.#state ??= soundState(await readJsonFile(statePath()));
    return this.#state;
  }

  /** Most checks only confirm the baseline, and then nothing is written. */
  async saveBaseline(groupKey: string, baseline: ContractBaseline): Promise<void> {
    // The file is replaced whole, so the other projects' entries must be loaded and carried over,
    // or this save would drop them.
    const { baselines } = await this.loadState();
    if (isDeepStrictEqual(baselines[groupKey], baseline)) return;
    const state: ContractSyncState = { version: 1, baselines: { ...baselines, [groupKey]: baseline } };
    const temporary = `${statePath()}.${process.pid}.${randomBytes(8).toString('hex')}.tmp`;
    await replaceFile(statePath(), `${JSON.stringify(state, null, 2)}\n`, { flush: false, temporary });
    // Set only after the write has succeeded. Otherwise a failed write would leave a baseline in
    // memory that makes the next equal save return early.
    this.#state = state;
  }
}

/**
 * Any version but 1 gives an empty state. Within version 1 a broken entry costs only itself.
 */
function soundState(stored: unknown): ContractSyncState {
  const { version, baselines } = fieldsOf(stored);
  const entries = version === 1 ? Object.entries(fieldsOf(baselines)) : [];
  const sound = entries.filter((entry): entry is [string, ContractBaseline] => isBaseline(entry[1]));
  return { version: 1, baselines: Object.fromEntries(sound) };
}

/**
 * A version of 0, 1.5 or "2" fails, and so does a hash with capital letters.
 */
function isBaseline(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { document_id, version_number, content_hash } = value;
  return (
    typeof document_id === 'string' &&
    document_id !== '' &&
    Number.isInteger(version_number) &&
    Number(version_number) > 0 &&
    typeof content_hash === 'string' &&
    /^[0-9a-f]{64}$/.test(content_hash)
  );
}
