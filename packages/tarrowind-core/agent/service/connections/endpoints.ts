/** The model connections of an identity, of which only the approved ones can be had. */

import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import type { FolderIdentity } from '../../../engine/identity/folder-identity.ts';
import { endpointFingerprint, requireEndpointApproval } from '../../connections/approval.ts';
import { checkEndpointAuth } from '../../connections/endpoint.ts';
import type { EndpointEntry } from '../../connections/registry.ts';
import { creditEndpointId } from '../../credit/texts.ts';
import type { Folder, Folders } from '../access/folders.ts';
import { isSameOwner } from '../run/run.ts';
import type { CreditFunding } from './credit-funding.ts';

const KEY = 'endpoints';

export class Endpoints {
  readonly #folders: Folders;
  readonly #credit: CreditFunding;

  constructor(folders: Folders, credit: CreditFunding) {
    this.#folders = folders;
    this.#credit = credit;
  }

  /** The folder that a request names, and the request's other members, still unchecked. */
  async open(request: unknown): Promise<[Folder, Record<string, unknown>]> {
    const members = fieldsOf(request);
    return [await this.#folders.open(members.cwd), members];
  }

  isReserved(endpointId: unknown): boolean {
    return this.#credit.enabled && endpointId === creditEndpointId;
  }

  async entries(identity: FolderIdentity): Promise<EndpointEntry[]> {
    return (await this.#folders.store(identity).read<EndpointEntry[]>(KEY)) ?? [];
  }

  /** Fails unless this account approved the destination as it is now. */
  async endpoint(identity: FolderIdentity, endpointId: unknown): Promise<EndpointEntry> {
    if (this.isReserved(endpointId)) return this.#credit.creditRoute(identity);
    const entry = (await this.entries(identity)).find(({ endpoint }) => endpoint.id === endpointId);
    if (!entry) throw new Error('Endpoint is not configured on this device');
    checkEndpointAuth(entry.endpoint.protocol, entry.endpoint.auth);
    requireEndpointApproval(identity.accountId, entry.endpoint, entry.approval);
    return entry;
  }

  /** Fails when, since the endpoint was looked up, somebody else has signed in or it has come to lead elsewhere. */
  async recheck(
    folder: Folder,
    before: ModelEndpoint,
    refusal = 'Endpoint approval or identity changed',
  ): Promise<void> {
    const { endpoint } = await this.endpoint(await this.#sameOwner(folder, refusal), before.id);
    if (endpointFingerprint(endpoint) !== endpointFingerprint(before)) throw new Error(refusal);
  }

  /**
   * One change at a time, so that a sync, an approval and a probe lose none of each other's.
   *
   * @param refusal for when the folder's identity is no longer the one that asked
   */
  change(
    folder: Folder,
    refusal: string,
    edit: (entries: EndpointEntry[]) => EndpointEntry[] | Promise<EndpointEntry[]>,
  ): Promise<EndpointEntry[]> {
    return folder.store.exclusive(KEY, async () => {
      const entries = await this.entries(await this.#sameOwner(folder, refusal));
      const changed = await edit(entries);
      if (changed !== entries) await folder.store.write(KEY, changed);
      return changed;
    });
  }

  async #sameOwner({ cwd, identity }: Folder, refusal: string): Promise<FolderIdentity> {
    const now = await this.#folders.identity(cwd);
    if (!isSameOwner(now, identity)) throw new Error(refusal);
    return now;
  }
}
