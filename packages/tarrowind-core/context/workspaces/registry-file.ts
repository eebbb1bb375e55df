/** `workspaces.json`, the mirror of the registry's records. */
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { driveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { isRecord, textOrNull } from '@tarrowind/shared/json.ts';

export function workspacesFilePath(): string {
  return process.env.VEXTAL_WORKSPACES_FILE || userConfigPath('workspaces.json');
}

export class RegistryFile {
  readonly #path = workspacesFilePath();
  readonly #writes = new SerialQueue();
  #waitingWrite: Promise<void> | undefined;

  /**
   * One record for each canonical root, or undefined when the file is missing or malformed. `outdated` says that the
   * file spells a path otherwise than the records do. Those of the `silent` roots are as they are stored.
   */
  async read(): Promise<{ records: WorkspaceRecord[]; silent: Set<string>; outdated: boolean } | undefined> {
    const file = await readJsonFile(this.#path);
    if (!isRecord(file) || !isRecord(file.workspaces)) return undefined;
    const records = new Map<string, WorkspaceRecord>();
    const silent = new Set<string>();
    let outdated = false;
    // All at once, or the start would wait for one silent drive after the other.
    const entries = Object.entries(file.workspaces).map(async ([key, stored]) => ({
      key,
      stored,
      root: await canonicalPath(key),
    }));
    for (const { key, stored, root } of await Promise.all(entries)) {
      if (!isRecord(stored)) continue;
      if (root === undefined) silent.add(key);
      const record = await canonicalRecord(key, stored, root ?? key);
      const twin = records.get(record.root);
      outdated ||= key !== record.root || stored.root !== record.root || stored.binding_root !== record.binding_root;
      if (!twin || Date.parse(record.last_seen_at) >= Date.parse(twin.last_seen_at)) records.set(record.root, record);
    }
    return { records: [...records.values()], silent, outdated };
  }

  /** Writes the records as they are when its turn comes, so that one write serves all who wait for it. */
  write(records: ReadonlyMap<string, WorkspaceRecord>): Promise<void> {
    this.#waitingWrite ??= this.#writes.run(() => {
      this.#waitingWrite = undefined;
      const text = JSON.stringify({ version: 1, workspaces: Object.fromEntries(records) }, null, 2);
      return replaceFile(this.#path, text, { mode: 0o666 });
    });
    return this.#waitingWrite;
  }

  settled(): Promise<void> {
    return this.#writes.settled();
  }
}

async function canonicalRecord(key: string, stored: Record<string, unknown>, root: string): Promise<WorkspaceRecord> {
  const holder = textOrNull(stored.binding_root);
  const binding_root = holder === key ? root : holder && ((await canonicalPath(holder)) ?? holder);
  return {
    ...stored,
    root,
    explicitly_bound: stored.explicitly_bound === true,
    binding_root,
    // Plan sync makes keys of them. Earlier versions stored whatever the link of a clone named.
    account_id: textOrNull(stored.account_id),
    project_id: textOrNull(stored.project_id),
  } as WorkspaceRecord;
}

/** Undefined on a silent drive. */
async function canonicalPath(path: string): Promise<string | undefined> {
  return (await driveAnswers(path)) ? realpathOrResolved(path) : undefined;
}
