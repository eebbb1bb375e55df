/** The lease on one file for one approved edit. Any receipt keeps the operation from being tried again. */
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { CodingClaim } from './coding-claim.ts';
import type { LeaseHost } from './command-lease.ts';
import { type CodingIdentity, EditBroker, type EditIntent, type LeasedFolder, onceFree } from './edit-broker.ts';

export interface FileEdit {
  path: string;
  /** The SHA-256 of what is replaced; null for a new file. */
  expectedHash: string | null;
  content: string;
}

export interface EditLeaseOrder {
  host: LeaseHost;
  edit: FileEdit;
  folder: LeasedFolder;
  operationId: string;
  signal: AbortSignal;
  current(): Promise<CodingIdentity>;
  /** Before each request for the lease: the operation is still admitted, and the folder as it was. */
  checkFolder(): Promise<void>;
  /** After each: no other agent has claimed the file meanwhile. */
  checkClaims(): Promise<void>;
}

/**
 * Unlike a command's lease, this one has no timer: it is taken here and renewed once in
 * `beforeWrite`, right before the edit.
 */
export async function acquireEditOwnership(order: EditLeaseOrder): Promise<CodingClaim> {
  const { host, operationId, signal } = order;
  // Shared by the functions below and replaced at each check, so later requests go out under the
  // identity last confirmed.
  let identity = await order.current();
  signal.throwIfAborted();
  const key = `coding-edit:${sha256Hex(operationId)}`;
  if (await host.store.read(key)) throw new Error('Review the previous edit receipt before retrying.');
  const intent = intentOf(order.edit);
  const broker = new EditBroker(identity.projectId, host.runId, operationId, order.folder);
  const writeReceipt = (state: string, more?: object) =>
    host.store.write(key, { state, scope: broker.scope, intent, ...more });

  function assertCurrent(): void {
    signal.throwIfAborted();
    if (!broker.isFresh) throw new Error('File ownership expired before the edit.');
  }

  // The folder is checked before the request and the claims of other agents after it, so a claim
  // made while the broker was answering is still seen. Freshness counts from the sending of the
  // request, so slow checks can use it up, and the last line catches that.
  async function confirm(): Promise<void> {
    await order.checkFolder();
    identity = await order.current();
    signal.throwIfAborted();
    await broker.prepareFile(identity, intent);
    identity = await order.current();
    await order.checkClaims();
    assertCurrent();
  }

  await writeReceipt('preparing');
  await onceFree(confirm, signal);
  await writeReceipt('acquired', { intentId: broker.intentId });
  return {
    assertCurrent,
    async beforeWrite() {
      // A lease older than 100 seconds is refused here, not renewed: the edit must then begin anew
      // as another operation.
      assertCurrent();
      await confirm();
    },
    async complete(result) {
      identity = await order.current();
      assertCurrent();
      // The hash reported for the file must be that of the approved content. Any other hash, or
      // none for this path, leaves the receipt short of 'completed'.
      if (result.operationId !== operationId || result.hashes?.[intent.path] !== intent.proposed_hash) {
        throw new Error('Edit receipt does not match current ownership.');
      }
      if (!(await broker.completeFile(identity, intent))) throw new Error('Edit receipt is unconfirmed.');
      await writeReceipt('completed', { result });
    },
    async release() {
      // A reply that nothing was released also counts as success here, whereas the release of a
      // project lease must report exactly one.
      if (!(await broker.releaseFile(identity, intent.path))) throw new Error('Edit release is unconfirmed.');
    },
  };
}

/**
 * The fields to be hashed are listed in a fixed order, so equal edits give equal hashes however
 * the caller built the object. `expectedHash` goes in as it is, which keeps null apart from any
 * hash.
 */
function intentOf({ content, expectedHash, path }: FileEdit): EditIntent {
  return {
    path,
    intent_kind: 'whole_file',
    base_hash: expectedHash ?? sha256Hex(''),
    proposed_hash: sha256Hex(content),
    intent_hash: sha256Hex(JSON.stringify({ content, expectedHash, path })),
    ranges: [],
  };
}
