/** A host with agents and a store of drafts that checks revisions as the real one does. */
import type { ListedAgent } from '@tarrowind/shared/agent/views/agents.ts';
import type { LocalViewState } from '@tarrowind/shared/agent/views/drafts.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import type { PageOptions } from '../../../windows/testing/show-page.ts';
import { agentHost, openPanels } from '../../testing/open-panels.ts';
import { localServer, provider, SHOP, savedOn } from '../../testing/records.ts';
import { builder, clis, idle, idOf, reader, statusOf } from './records.ts';

/** Every folder has the same agents. */
export function workspaceHost(first: ListedAgent[] = [builder, reader]) {
  // A map keeps the order of insertion, so an agent that is saved again stays in its place and a
  // new one comes last.
  const agents = new Map(first.map((agent) => [agent.id, agent]));
  const statuses = new Map<string, RunStatus>();
  const views = new Map<string, { state: LocalViewState; revision: number }>();
  // Without an agent the key ends in the space after the folder, which keeps the folder's own view
  // apart from those of its agents.
  const keyOf = (cwd: string, agentId = '') => `${cwd} ${agentId}`;
  const store = (key: string, state: LocalViewState) => {
    // Revisions count up separately for each key. The first store gives 1, as 0 means that nothing
    // was stored yet.
    const revision = (views.get(key)?.revision ?? 0) + 1;
    views.set(key, { state, revision });
    return revision;
  };

  const saved = [savedOn(provider, 'large'), savedOn(provider, 'small'), savedOn(localServer, 'heron-8b')];
  const host = agentHost({ endpoints: [provider, localServer], preferences: saved });
  // Assigned onto the same object, so that a test which later replaces a method of `host` changes
  // what the page is answered.
  Object.assign(host, {
    localAgents: () => ({ agents: [...agents.values()], deviceConcurrency: { active: 0, limit: 3 } }),
    localRuntimes: () => ({ runtimes: clis }),
    localFeatures: () => ({ features: [{ id: idOf(90), title: 'Gift cards' }] }),
    localModels: (_, cli) => ({ models: [{ id: `${cli}-max`, label: `Max of ${cli}`, efforts: ['low', 'high'] }] }),
    localHistory: () => ({ tasks: [], nextCursor: null }),
    saveLocalAgent({ agent }) {
      // `idle` fills in what the saved definition leaves out. For an agent that was there before,
      // it also empties the task lists unless the definition brings its own.
      agents.set(agent.id, { ...idle, ...agent });
      return { saved: true, agent };
    },
    getLocalView({ cwd, agentId }) {
      const scopeKey = keyOf(cwd, agentId);
      // Spreading a missing view adds nothing, so an unknown key gives a null state at revision 0.
      // The scope key goes along because a save has to send it back.
      return { state: null, revision: 0, ...views.get(scopeKey), scopeKey };
    },
    saveLocalView({ cwd, agentId, state, expectedRevision, expectedScopeKey }) {
      const key = keyOf(cwd, agentId);
      // A save must name the key and the revision it started from. If the page read revision 1 and
      // `storeView` then wrote revision 2, a save that expects 1 is refused and the stored view
      // stays as it was.
      if (expectedScopeKey !== key || expectedRevision !== (views.get(key)?.revision ?? 0)) {
        throw new Error('Refused. [NATIVE_VIEW_CONFLICT]');
      }
      return { saved: true, revision: store(key, state) };
    },
    // The request id of the client becomes the run id, so a start repeated with the same id sets
    // the same run again and adds no second one.
    startLocalAgent({ clientRequestId: runId }) {
      statuses.set(runId, statusOf(runId, { state: 'running', text: '' }));
      return { runId };
    },
    // A run that no test has given a status counts as completed, with the defaults of `statusOf`.
    status: (runId) => statuses.get(runId) ?? statusOf(runId),
    // Only confirms the request: the status stays as it is until the test changes it.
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
  // The options come last, so a test can set a clock of its own.
  const shown = await openPanels(world.host, { clock: new Date('2026-03-02T09:00:00Z'), ...options });
  const { page, view, button, callsOf, push } = shown;
  await shown.show('nativeAgents');
  await page.getByText('tasks at once on this computer').waitFor();
  const taskBox = page.locator('#task-text');
  // Two round trips over the bridge, one after the other, give answers under way, and what follows
  // from them, time to arrive.
  const settled = () => page.evaluate('tarrowind.getAutostart().then(() => tarrowind.getAutostart())');
  let flushes = 0;
  return {
    ...shown,
    ...world,
    taskBox,
    settled,
    async pass(ms: number) {
      await page.clock.runFor(ms);
      await settled();
    },
    async openTasks({ name }: ListedAgent) {
      // The way to another agent's tasks leads through the roster. On the roster itself this
      // button is not visible, and the step is skipped.
      if (await button('← Agents').isVisible()) await button('← Agents').click();
      await button(`Open ${name} tasks`).click();
      // Tasks are usable only once this element has lost its `aria-disabled`. It need not be
      // visible, hence `attached`.
      await view.locator('[aria-label="Saved agent and runtime"]:not([aria-disabled])').waitFor({ state: 'attached' });
    },
    /** The texts that were sent to be saved as some agent's draft. */
    draftsSent: () =>
      (callsOf('nativeAgent.saveLocalView') as [{ agentId?: string; state: LocalViewState }][])
        .filter(([change]) => change.agentId)
        .map(([change]) => change.state.draft),
    /** Asks the page to save as before closing, and gives the way to its answer. */
    async askToFlush() {
      // Each request takes the next number, by which its answer is found: the first sends
      // `idOf(500)` and reads call 0, the second `idOf(501)` and call 1. This relies on one answer
      // for each request, in order. Until it comes, the returned function gives undefined.
      const before = flushes++;
      await push('nativeAgent.onFlushLocalView', idOf(500 + before));
      return () => callsOf('nativeAgent.onFlushLocalView')[before]?.[1];
    },
  };
}
