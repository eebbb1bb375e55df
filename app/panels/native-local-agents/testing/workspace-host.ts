/** A host with agents and a store of drafts that checks revisions as the real one does. */
import type { CliRuntime, ListedAgent } from '@tarrowind/shared/native/views/agents.ts';
import type { LocalViewState } from '@tarrowind/shared/native/views/drafts.ts';
import type { RunStatus } from '@tarrowind/shared/native/views/run-status.ts';
import type { PageOptions } from '../../../windows/testing/show-page.ts';
import { agentHost, openPanels } from '../../testing/open-panels.ts';
import { localServer, provider, SHOP, savedOn } from '../../testing/records.ts';

/**
 * Pads the number to twelve digits, so that the result has the shape of a UUID: 90 gives an id
 * ending in 000000000090.
 */
export const idOf = (number: number) => `0a1b2c3d-0000-4000-8000-${String(number).padStart(12, '0')}`;

/**
 * Spread first into each agent, so fields named after it win. The spread is shallow: the agents
 * share these two arrays, which must be replaced and not changed in place.
 */
const idle = { paused: false, maxConcurrentRuns: 1, availability: 'ready' as const, activeTasks: [], recentTasks: [] };

export const builder: ListedAgent = {
  ...idle,
  id: idOf(1),
  name: 'Builder',
  execution: { kind: 'cli', provider: 'codex' },
};

export const reader: ListedAgent = {
  ...idle,
  id: idOf(2),
  name: 'Reader',
  defaultModel: { endpointId: provider.id, model: 'large' },
};

/**
 * One CLI for each of three states. `builder` runs on the one that is ready.
 */
export const clis: CliRuntime[] = [
  { provider: 'codex', state: 'ready', support: 'supported', message: 'Codex is ready.' },
  { provider: 'claude-code', state: 'sign-in-required', support: 'supported', message: 'Sign in to Claude Code.' },
  { provider: 'cursor', state: 'missing', support: 'supported', message: 'Cursor was not found.' },
];

/** The status of a task of `builder`. */
export function statusOf(id: string, changes: Partial<RunStatus> = {}): RunStatus {
  const task = 'Tidy the checkout';
  const localTask = {
    ...{ agentId: builder.id, agentName: builder.name, execution: builder.execution!, executionDevice: 'Desk' },
    ...{ task, label: task, displayTask: task, conversationRootId: id, canContinue: true },
    ...{ cwd: SHOP, projectId: 'shop', projectName: 'Storefront' },
  };
  // `changes` comes last and replaces whole fields: a test that passes `localTask` must give all
  // of it, as it is not merged with the one above.
  return { id, state: 'completed', text: 'Done.', results: [], localTask, ...changes };
}

/** Every folder has the same agents. */
export function workspaceHost(first: ListedAgent[] = [builder, reader]) {
  // Made anew at each call, so that tests do not see each other's agents, runs or drafts.
  const agents = new Map(first.map((agent) => [agent.id, agent]));
  const statuses = new Map<string, RunStatus>();
  const views = new Map<string, { state: LocalViewState; revision: number }>();
  // The folder's own view has no agent id, so its key is the folder, a space and nothing more.
  const keyOf = (cwd: string, agentId = '') => `${cwd} ${agentId}`;
  // Writes without comparing revisions. `saveLocalView` checks before it calls this, while
  // `storeView` calls it directly and so makes the revision that the page knows out of date.
  const store = (key: string, state: LocalViewState) => {
    // A missing view counts as revision 0, the number that `getLocalView` reports for it, so the
    // first save gives 1.
    const revision = (views.get(key)?.revision ?? 0) + 1;
    views.set(key, { state, revision });
    return revision;
  };

  const saved = [savedOn(provider, 'large'), savedOn(provider, 'small'), savedOn(localServer, 'heron-8b')];
  const host = agentHost({ endpoints: [provider, localServer], preferences: saved });
  Object.assign(host, {
    localAgents: () => ({ agents: [...agents.values()], deviceConcurrency: { active: 0, limit: 3 } }),
    localRuntimes: () => ({ runtimes: clis }),
    localFeatures: () => ({ features: [{ id: idOf(90), title: 'Gift cards' }] }),
    localModels: (_, cli) => ({ models: [{ id: `${cli}-max`, label: `Max of ${cli}`, efforts: ['low', 'high'] }] }),
    localHistory: () => ({ tasks: [], nextCursor: null }),
    saveLocalAgent({ agent }) {
      agents.set(agent.id, { ...idle, ...agent });
      return { saved: true, agent };
    },
    getLocalView({ cwd, agentId }) {
      const scopeKey = keyOf(cwd, agentId);
      // Spreading undefined adds nothing, so a view never saved keeps the null state and revision
      // 0. The caller has to send `scopeKey` back when it saves.
      return { state: null, revision: 0, ...views.get(scopeKey), scopeKey };
    },
    saveLocalView({ cwd, agentId, state, expectedRevision, expectedScopeKey }) {
      const key = keyOf(cwd, agentId);
      // After one save the stored revision is 1: a second save that still expects 0 is refused,
      // and one that expects 1 is stored as 2. The check comes before the write, so a refused save
      // leaves the stored view as it was.
      if (expectedScopeKey !== key || expectedRevision !== (views.get(key)?.revision ?? 0)) {
        throw new Error('Refused. [NATIVE_VIEW_CONFLICT]');
      }
      return { saved: true, revision: store(key, state) };
    },
    startLocalAgent({ clientRequestId: runId }) {
      // The run takes the id of the client's request. It stays running until a test changes
      // `statuses`; `cancel` does not touch it.
      statuses.set(runId, statusOf(runId, { state: 'running', text: '' }));
      return { runId };
    },
    // A run that was never started here reads as completed.
    status: (runId) => statuses.get(runId) ?? statusOf(runId),
    cancel: () => ({ cancelled: true }),
  } satisfies typeof host);

  return {
    host,
    agents,
    statuses,
    storedView: (agent?: ListedAgent, cwd = SHOP) => views.get(keyOf(cwd, agent?.id))?.state,
    /** As another window would. Without an agent it is the folder's own view. */
    storeView: (agent: ListedAgent | undefined, state: Partial<LocalViewState>) =>
      store(keyOf(SHOP, agent?.id), { draft: '', draftMode: 'new', ...state }),
  };
}

/** The manager page on the Agents screen, with the roster read. Its clock stands still until the test moves it. */
export async function openAgents(world = workspaceHost(), options: PageOptions = {}) {
  // `options` comes after the clock, so a test can set a different start time.
  const shown = await openPanels(world.host, { clock: new Date('2026-03-02T09:00:00Z'), ...options });
  const { page, view, button, callsOf, push } = shown;
  await shown.show('nativeAgents');
  await page.getByText('tasks at once on this computer').waitFor();
  const taskBox = page.locator('#task-text');
  // Two calls to the host, the second made only after the first is answered, give replies already
  // under way time to arrive.
  const settled = () => page.evaluate('tarrowind.getAutostart().then(() => tarrowind.getAutostart())');
  let flushes = 0;
  return {
    ...shown,
    ...world,
    taskBox,
    settled,
    async pass(ms: number) {
      // Fires the timers that fall due within `ms`; the wait after it is for the calls that they
      // start.
      await page.clock.runFor(ms);
      await settled();
    },
    async openTasks({ name }: ListedAgent) {
      // The agents' open buttons are on the roster, so a task screen that is still open has to be
      // left first.
      if (await button('← Agents').isVisible()) await button('← Agents').click();
      await button(`Open ${name} tasks`).click();
      // Waits until the chooser is no longer marked disabled. It only has to be in the document,
      // not visible.
      await view.locator('[aria-label="Saved agent and runtime"]:not([aria-disabled])').waitFor({ state: 'attached' });
    },
    /** The texts that were sent to be saved as some agent's draft. */
    draftsSent: () =>
      (callsOf('nativeAgent.saveLocalView') as [{ agentId?: string; state: LocalViewState }][])
        .filter(([change]) => change.agentId)
        .map(([change]) => change.state.draft),
    /** Asks the page to save as before closing, and gives the way to its answer. */
    async askToFlush() {
      // The number of earlier requests is also the index of this one's answer: the first sends
      // `idOf(500)` and reads entry 0.
      const before = flushes++;
      await push('nativeAgent.onFlushLocalView', idOf(500 + before));
      // Looks the answer up at each call, so a test can poll it; it is undefined until the page
      // has replied.
      return () => callsOf('nativeAgent.onFlushLocalView')[before]?.[1];
    },
  };
}
