import { realpath } from 'node:fs/promises';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { isAbsolutePath } from '@tarrowind/shared/files/paths.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { realFolder } from '@tarrowind/shared/workspace/chosen-folder.ts';
import type { FolderIdentity, IdentifyFolder } from '../../../engine/identity/folder-identity.ts';
import { AgentStore } from '../../store/agent-store.ts';
import { isSameOwner, type Owner } from '../run/run.ts';

/** A folder as one request found it. */
export interface Folder {
  /** A real path. */
  readonly cwd: string;
  readonly identity: FolderIdentity;
  readonly store: AgentStore;
  /** The store key of the folder's saved agents, which also marks their runs, consents and drafts. */
  readonly scope: string;
  /** The identity as it is now, its capture mode too. Fails when it is another one, or the folder has moved. */
  check(): Promise<FolderIdentity>;
}

/** Who works in a folder, and where their records lie. */
export class Folders {
  readonly #directory: string;
  readonly #vault: SecretVault | undefined;
  readonly #identity: IdentifyFolder;
  readonly #stores = new Map<string, AgentStore>();

  constructor(directory: string, vault: SecretVault | undefined, identity: IdentifyFolder) {
    this.#directory = directory;
    this.#vault = vault;
    this.#identity = identity;
  }

  async open(path: unknown): Promise<Folder> {
    const cwd = await realFolder(checkedPath(path));
    const identity = await this.identity(cwd);
    const storeOf = () => this.store(identity);
    return {
      cwd,
      identity,
      // Only when it is wanted: readiness and the catalogues work without a vault.
      get store() {
        return storeOf();
      },
      scope: localScope(identity, cwd),
      check: () => this.sameIdentity(identity, cwd),
    };
  }

  async identity(cwd: unknown): Promise<FolderIdentity> {
    const identity = await this.#identity(checkedPath(cwd));
    const { accountId, loginAccountId, projectId, subject } = identity;
    if (![accountId, loginAccountId, projectId].every(isUuid) || !subject || subject.length > 500) {
      throw new Error('A signed-in account and bound project are required');
    }
    return identity;
  }

  async sameIdentity(before: Owner, cwd: string): Promise<FolderIdentity> {
    const now = await this.identity(cwd);
    if (!isSameOwner(now, before) || !(await isItsOwnRealPath(cwd)))
      throw new Error('Local agent identity or workspace changed');
    return now;
  }

  store({ accountId, subject }: Pick<Owner, 'accountId' | 'subject'>): AgentStore {
    return this.storeOfScope(`${accountId}:${subject}`);
  }

  /** For what belongs to the device rather than to an identity. */
  storeOfScope(scope: string): AgentStore {
    const store = this.#stores.get(scope) ?? new AgentStore(this.#directory, this.vault(), scope);
    this.#stores.set(scope, store);
    return store;
  }

  vault(): SecretVault {
    if (!this.#vault) throw new Error('Native agents require the Tarrowind protected key store');
    return this.#vault;
  }
}

export function localScope({ projectId }: Pick<Owner, 'projectId'>, cwd: string): string {
  return `local-agents:${projectId}:${sha256Hex(cwd)}`;
}

/** False too when the folder is gone. */
export async function isItsOwnRealPath(cwd: string): Promise<boolean> {
  return (await realpath(cwd).catch(() => undefined)) === cwd;
}

/** Before the path is resolved, which would make a relative one absolute. */
export function checkedPath(cwd: unknown): string {
  if (!isAbsolutePath(cwd)) throw new Error('Invalid workspace');
  return cwd;
}
