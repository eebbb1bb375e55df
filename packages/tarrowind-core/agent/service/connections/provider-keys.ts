/** A provider's key lies in the vault alone, under a name that only the approved destination leads to. */
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import type { ModelEndpoint, ProviderKeyStatus } from '@tarrowind/shared/agent/views/models.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { FolderIdentity } from '../../../engine/identity/folder-identity.ts';
import { endpointFingerprint } from '../../connections/approval.ts';
import { isKeyText, isProviderKey } from '../../providers/provider-key.ts';
import type { Folder, Folders } from '../access/folders.ts';
import type { LocalApprovals } from '../access/local-approvals.ts';
import type { Endpoints } from './endpoints.ts';

/** All that the store keeps of a key. */
interface KeyStatus {
  updated_at: string;
}

/** Of a key that has just been stored. */
export type StoredKeyStatus = ProviderKeyStatus & KeyStatus & { configured: true };

export class ProviderKeys {
  readonly #folders: Folders;
  readonly #endpoints: Endpoints;
  readonly #approvals: LocalApprovals;

  constructor(folders: Folders, endpoints: Endpoints, approvals: LocalApprovals) {
    this.#folders = folders;
    this.#endpoints = endpoints;
    this.#approvals = approvals;
  }

  /** Null when none is stored, or the endpoint uses none. */
  async read(identity: FolderIdentity, endpoint: ModelEndpoint): Promise<string | null> {
    // The name in the vault is derived from the endpoint passed in, so a caller should pass one
    // that it has just looked up as approved.
    return endpoint.auth === 'none' ? null : this.#folders.vault().get(keyId(identity, endpoint));
  }

  /** Checks the destination again first: the key was given for the one that was looked up. */
  async write(folder: Folder, endpoint: ModelEndpoint, key: unknown): Promise<StoredKeyStatus> {
    if (endpoint.auth === 'none') throw new Error('This endpoint does not use authentication');
    // Two refusals for two cases: a value that is no key text gives a plain error, while text that
    // cannot serve as a key gives a refusal with its own code. Both come before anything is
    // stored.
    if (!isKeyText(key)) throw new Error('Invalid provider credential');
    if (!isProviderKey(key)) throw new AgentRefusal('NATIVE_KEY_INVALID');
    await this.#endpoints.recheck(folder, endpoint);
    // The vault comes first, so a failure there leaves no new date behind. If only the status
    // write fails, the key is in place and `status` reports it with the old date, or with null.
    await this.#folders.vault().set(keyId(folder.identity, endpoint), key);
    const status: KeyStatus = { updated_at: new Date().toISOString() };
    await folder.store.write(statusKey(endpoint), status);
    return { configured: true, provider: endpoint.protocol, ...status };
  }

  async set(request: unknown): Promise<ProviderKeyStatus> {
    const [folder, { localIntentId, endpointId, key }] = await this.#endpoints.open(request);
    // When this throws, the endpoint is not looked up and the key is not written.
    this.#approvals.consumeLocalIntent(localIntentId, folder);
    const { endpoint } = await this.#endpoints.endpoint(folder.identity, endpointId);
    return this.write(folder, endpoint, key);
  }

  async status(request: unknown): Promise<ProviderKeyStatus> {
    const [{ identity, store }, { endpointId }] = await this.#endpoints.open(request);
    const { endpoint } = await this.#endpoints.endpoint(identity, endpointId);
    // The vault decides whether a key is configured; the stored status only supplies the date. An
    // endpoint without authentication thus reports false.
    const configured = Boolean(await this.read(identity, endpoint));
    const status = await store.read<KeyStatus>(statusKey(endpoint));
    return { configured, provider: endpoint.protocol, updated_at: status?.updated_at ?? null };
  }
}

/**
 * The fingerprint is part of the name, so a key stored for one destination is not found once the
 * fingerprint changes, and has to be given again. Hashing the subject gives that part a fixed
 * length and keeps separators out of it.
 */
function keyId({ accountId, subject }: FolderIdentity, endpoint: ModelEndpoint): string {
  return `native-agent:provider:${accountId}:${sha256Hex(subject)}:${endpoint.id}:${endpointFingerprint(endpoint)}`;
}

/**
 * Named by the endpoint's id alone, unlike the key. After a change of destination `status` can
 * therefore give `configured: false` along with the date of the earlier key.
 */
function statusKey({ id }: ModelEndpoint): string {
  return `key-status:${id}`;
}
