/** A request is noted before its action runs and its reply after, so that none runs twice. */
import type {
  AgentControlRequest,
  AgentControlResult,
} from '@tarrowind/shared/contracts/workflows/roles/agent-control.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { RemoteProject } from '../device-service/remote-projects.ts';
import type { PeerAccess } from './peer-access.ts';
import { remoteRefusal } from './remote-refusal.ts';

const RECEIPTS = 'remote-receipts';
const MAX_RECEIPTS = 512;

/** Slots are used again, so that the store holds at most 512 replies however many requests come. */
interface Receipt {
  key: string;
  slot: number;
  expiresAt: number;
}

interface RequestRecord {
  digest: string;
  /** Of the project's access when the request came. */
  scope: string;
  reply?: AgentControlResult;
}

export type Noted = { earlierReply: AgentControlResult } | { keep(reply: AgentControlResult): Promise<void> };

/** Refuses a request that came before but has no reply, or that is no longer the same. */
export async function noteRequest(
  { session, sender }: PeerAccess,
  request: AgentControlRequest,
  { id, revision }: RemoteProject,
  now: number,
): Promise<Noted> {
  const { store } = session;
  const key = digestOf([sender, request.id]);
  const record = { digest: digestOf(request), scope: digestOf([{ id, revision }]) };
  const receipts = ((await store.read<Receipt[]>(RECEIPTS)) ?? []).filter(({ expiresAt }) => expiresAt > now);

  const receipt = receipts.find((other) => other.key === key);
  if (receipt) {
    const earlier = await store.read<RequestRecord>(recordKey(receipt.slot));
    if (earlier?.digest !== record.digest || earlier.scope !== record.scope) {
      throw remoteRefusal('This request changed or its outcome is uncertain. Refresh the task before retrying.');
    }
    if (!earlier.reply)
      throw remoteRefusal('The previous request outcome is uncertain. Refresh this task; it was not run again.');
    return { earlierReply: earlier.reply };
  }

  if (receipts.length >= MAX_RECEIPTS)
    throw remoteRefusal('Too many remote requests are pending. Wait briefly and refresh.');
  const used = new Set(receipts.map(({ slot }) => slot));
  let slot = 0;
  while (used.has(slot)) slot += 1;
  await store.write(RECEIPTS, [...receipts, { key, slot, expiresAt: request.expiresAt }]);
  await store.write(recordKey(slot), record);
  return { keep: (reply) => store.write(recordKey(slot), { ...record, reply }) };
}

function recordKey(slot: number): string {
  return `remote-request:${slot}`;
}

function digestOf(value: unknown): string {
  return sha256Hex(JSON.stringify(value));
}
