/** What the client keeps: whom the user trusts, and what is on its way in and out. */
import { jsonBytes } from '@tarrowind/shared/json.ts';
import type { DeviceEnvelope, RelayMessage } from '../sealed/envelope.ts';
import type { DeviceIdentity } from '../sealed/identity.ts';
import { type OwnDevice, refused, stateId } from './own-device.ts';

/** Of each list. */
export const MAX_ENTRIES = 1000;
export const MAX_STATE_BYTES = 8 * 1024 * 1024;
export const CURSOR = /^(?:0|[1-9]\d{0,29})$/;

export interface OutboxEntry {
  /** The peer and the message's id. */
  id: string;
  digest: string;
  envelope: DeviceEnvelope;
  /** It lives minutes, and is forgotten then. */
  transient?: true;
}

export interface DeviceClientState {
  version: 1;
  peers: DeviceIdentity[];
  cursor: string;
  /** The replay keys of messages that were opened. */
  seen: { key: string; expiresAt: number }[];
  /** Until a consumer acknowledges them, or they expire. */
  inbox: RelayMessage[];
  outbox: OutboxEntry[];
}

/** Runs work on the state in its section, and stores what the work changed of it, if anything and if it succeeds. */
export function withState<T>(device: OwnDevice, work: (state: DeviceClientState) => Promise<T> | T): Promise<T> {
  return device.store.exclusive(stateId(device), async () => {
    const stored = await readState(device);
    const now = device.now();
    // Claims that have ended harm nobody, and wait for the next write.
    const before = { ...stored, seen: stored.seen.filter(({ expiresAt }) => expiresAt > now) };
    const state = {
      ...stored,
      peers: [...stored.peers],
      seen: [...before.seen],
      // Some hold a provider's key.
      inbox: stored.inbox.filter(({ expiresAt }) => expiresAt > now),
      outbox: stored.outbox.filter(({ transient, envelope }) => !transient || envelope.expiresAt > now),
    };
    const answer = await work(state);
    if (hasChanged(before, state)) await device.store.write(stateId(device), withinLimits(state));
    return answer;
  });
}

/** For those who only look. A write replaces the state whole, so they need no turn in its section. */
export async function readState(device: OwnDevice): Promise<DeviceClientState> {
  const state = await device.store.read<DeviceClientState>(stateId(device));
  if (!state) return { version: 1, peers: [], cursor: '0', seen: [], inbox: [], outbox: [] };
  refused.need(state.version === 1 && CURSOR.test(state.cursor));
  refused.need(listsOf(state).every((entries) => Array.isArray(entries) && entries.length <= MAX_ENTRIES));
  return state;
}

/** Old replies make room, or a few megabytes of files read from afar would keep even "stop" from being answered. */
function withinLimits(state: DeviceClientState): DeviceClientState {
  const { outbox } = state;
  let excess = jsonBytes(state) - MAX_STATE_BYTES;
  while (excess > 0 || outbox.length > MAX_ENTRIES) {
    const oldest = outbox.findIndex(({ transient }) => transient);
    refused.need(oldest >= 0);
    excess -= jsonBytes(outbox.splice(oldest, 1)[0]);
  }
  refused.need(state.peers.length <= MAX_ENTRIES);
  return state;
}

/** Entries are added and dropped, never changed in place. */
function hasChanged(before: DeviceClientState, after: DeviceClientState): boolean {
  const earlier = listsOf(before);
  const differs = (entries: unknown[], which: number) =>
    entries.length !== earlier[which]?.length || entries.some((entry, at) => entry !== earlier[which]?.[at]);
  return before.cursor !== after.cursor || listsOf(after).some(differs);
}

function listsOf({ peers, seen, inbox, outbox }: DeviceClientState): unknown[][] {
  return [peers, seen, inbox, outbox];
}
