/** Reads the folder's agents from the host, one reading at a time. */
import { batch } from '@preact/signals';
import { ageOf } from '@tarrowind/shared/age.ts';
import type { ListedAgent, LocalAgentList } from '@tarrowind/shared/agent/views/agents.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { agentFolder, ready, root } from '../../models/folder/folder-state.ts';
import { rosterStatus } from '../../models/folder/status-lines.ts';
import { agents, capacity, cliRuntimes, features } from './workspace-state.ts';

/** Reading the runtimes starts programs and reading the features asks the service, so a poll does it only this often. */
const WHOLE_READING_MS = 60_000;

/** Called after each reading, which waits for it. `whole` tells that runtimes and features were read too. */
type Follower = (whole: boolean) => unknown;

const reading = agentFolder.state<{ whole: boolean; done: Promise<void> } | null>(() => null);
const lastWholeReading = agentFolder.state(() => 0);
const failed = agentFolder.state(() => false);
const followers: Follower[] = [];

export function followRoster(follower: Follower): void {
  followers.push(follower);
}

/** After an action, or when the user comes back: agents, runtimes and features. Never rejects. */
export async function refreshRoster(): Promise<void> {
  if (reading.peek()?.whole === false) await rosterSettled();
  await read(true);
}

/** For a tick of the poll: mostly only the agents. Never rejects. */
export function pollRoster(): Promise<void> {
  return read(ageOf(lastWholeReading.peek()) >= WHOLE_READING_MS);
}

/** Only the agents, for who is told of their tasks elsewhere. Never rejects. */
export function readAgents(): Promise<void> {
  return read(false);
}

/** Waits for the reading under way, if there is one. */
export async function rosterSettled(): Promise<void> {
  await reading.peek()?.done;
}

async function read(whole: boolean): Promise<void> {
  if (!ready.peek()) return;
  if (!reading.peek()) reading.value = { whole, done: readAndFollow(whole) };
  await rosterSettled();
}

async function readAndFollow(whole: boolean): Promise<void> {
  const isCurrent = agentFolder.ask();
  const cwd = root.peek();
  try {
    const [list, found, listed] = await Promise.all([
      bridge.nativeAgent.localAgents(cwd),
      whole ? bridge.nativeAgent.localRuntimes(cwd).catch(() => null) : null,
      whole ? bridge.nativeAgent.localFeatures(cwd).catch(() => null) : null,
    ]);
    if (!isCurrent()) return;
    batch(() => {
      keepAgents(list);
      if (!whole) return;
      lastWholeReading.value = Date.now();
      cliRuntimes.value = found?.runtimes ?? [];
      features.value = listed?.features ?? null;
    });
    await Promise.all(followers.map((follow) => follow(whole)));
  } catch (failure) {
    if (!isCurrent()) return;
    failed.value = true;
    rosterStatus.fail(failure, 'Couldn’t load your agents. Try again shortly.');
  } finally {
    if (isCurrent()) reading.value = null;
  }
}

function keepAgents(list: LocalAgentList): void {
  // Most polls bring nothing new, and then nothing is drawn.
  if (JSON.stringify(list.agents) !== JSON.stringify(agents.value)) {
    // An agent's form tells of the same from the runtimes, so the next tick reads them too.
    if (readinessOf(list.agents) !== readinessOf(agents.value)) lastWholeReading.value = 0;
    agents.value = list.agents;
  }
  if (JSON.stringify(list.deviceConcurrency) !== JSON.stringify(capacity.value))
    capacity.value = list.deviceConcurrency;
  // Only its own failure: what others have said in that line would be gone before it was read.
  if (failed.value) rosterStatus.clear();
  failed.value = false;
}

function readinessOf(listed: readonly ListedAgent[]): string {
  return JSON.stringify(listed.map(({ readinessMessage }) => readinessMessage));
}
