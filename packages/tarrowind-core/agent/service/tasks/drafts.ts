/*
 * Keeps the task composer's view in the folder's store, one record for each agent and one for the
 * folder itself. Reads and writes both pass through #withView, which opens the folder, applies the
 * capture policy and holds the record's key exclusively while the work runs. A write must name the
 * scope key and revision that a read gave out, and stores the next revision. A read leaves out a
 * draft that has become a task and references to tasks that are gone, but does not write the
 * result back.
 */
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { parseOrRefuse } from '@tarrowind/shared/agent/fields.ts';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { LocalViewState, SavedView } from '@tarrowind/shared/agent/views/drafts.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { z } from 'zod';
import { stableJson } from '../../records/digests.ts';
import { parseSavedView } from '../../records/local-agent.ts';
import type { AgentStore } from '../../store/agent-store.ts';
import type { Folder } from '../access/folders.ts';
import type { Ground } from '../access/ground.ts';
import { localDefinitions } from '../agents/saved-agents.ts';
import type { ModelConnections } from '../connections/model-connections.ts';
import { readRetiredIds } from '../records/run-index.ts';
import type { TaskSummaries } from '../records/task-summaries.ts';
import { agentTable, anyFolder } from '../requests/table.ts';
import { isSameOwner, runKey } from '../run/run.ts';

const ReadRequest = agentTable.getLocalView.takes.extend(anyFolder);
const WriteRequest = agentTable.saveLocalView.takes.extend(anyFolder);

/**
 * Earlier versions refuse a state with a member that they do not know, and people go back to them. So what has been added
 * since stands beside it.
 */
interface StoredView {
  state: Omit<LocalViewState, 'runtime' | 'taskId'>;
  since?: { runtime: string | undefined; taskId: string | undefined };
  /**
   * At least 1 once stored; 0 stands for no record at all.
   */
  revision: number;
}

/**
 * A malformed request, an unknown agent, a changed scope and another owner's task share this
 * refusal, so the caller cannot tell them apart.
 */
const unavailable = () =>
  new AgentRefusal('NATIVE_VIEW_UNAVAILABLE', 'Saved view unavailable in this project and account.');

interface OpenView {
  folder: Folder;
  /** Undefined for the folder's own view. */
  agentId: string | undefined;
  agents: LocalAgentDefinition[];
  key: string;
  scopeKey: string;
  saved: StoredView | null;
  check(): Promise<void>;
}

function stateOf({ state, since }: StoredView, { agents, agentId }: OpenView): LocalViewState {
  // Earlier versions did not note it, but forgot what was picked for a CLI once the agent ran on another.
  const runtime = state.cli && agents.find(({ id }) => id === agentId)?.execution?.provider;
  // A runtime noted in since is spread last and so wins over the derived one.
  return parseSavedView({ ...state, runtime, ...since });
}

/** What the task composer keeps, for each agent and for the folder. A write names the revision that it replaces. */
export class Drafts {
  readonly #ground: Ground;
  readonly #summaries: TaskSummaries;
  readonly #connections: ModelConnections;

  constructor(ground: Ground, summaries: TaskSummaries, connections: ModelConnections) {
    this.#ground = ground;
    this.#summaries = summaries;
    this.#connections = connections;
  }

  async read(request: unknown): Promise<SavedView> {
    return this.#withView(parseOrRefuse(ReadRequest, request, unavailable), async (view) => {
      const { folder, saved, scopeKey, check } = view;
      // The order matters. If the sent task T has been retired, the first step empties the draft
      // and selects T, and the second then turns that selection into null.
      const started = saved && (await this.#withoutStarted(stateOf(saved, view), view));
      const state = started && (await this.#withoutGoneTasks(started, folder));
      await check();
      return { state, revision: saved?.revision ?? 0, scopeKey };
    });
  }

  async write(given: unknown): Promise<{ saved: true; revision: number }> {
    const request = parseOrRefuse(WriteRequest, given, unavailable);
    return this.#withView(request, async (view) => {
      const { folder, saved, check } = view;
      // Gone tasks are dropped before the ownership test, which finds no summary for them and
      // would refuse the whole write.
      const state = await this.#withoutGoneTasks(parseSavedView(request.state), folder);
      if (request.expectedScopeKey !== view.scopeKey) throw unavailable();
      // With nothing saved, two windows may both expect 0. The first stores revision 1, and the
      // second is then refused instead of overwriting it.
      if (request.expectedRevision !== (saved?.revision ?? 0)) {
        throw new AgentRefusal('NATIVE_VIEW_CONFLICT', 'A newer draft is saved. Reload it before saving again.');
      }
      if (!(await this.#namesOnlyItsOwn(state, view))) throw unavailable();
      // The result is not used, but a rejection here stops the write before anything is stored.
      if (state.model) await this.#connections.savedPreference(folder.identity, state.model);

      const revision = request.expectedRevision + 1;
      await check();
      const { runtime, taskId, ...earlier } = state;
      const stored: StoredView = { state: earlier, since: { runtime, taskId }, revision };
      await folder.store.write(view.key, stored, check);
      // A rejection at this point comes after the write, so it does not mean that nothing was
      // stored.
      await check();
      return { saved: true, revision };
    });
  }

  async #withView<T>({ cwd, agentId }: z.output<typeof ReadRequest>, work: (view: OpenView) => Promise<T>): Promise<T> {
    const { folders, policy } = this.#ground;
    const folder = await folders.open(cwd);
    const { accountId, subject, loginAccountId, projectId } = folder.identity;
    policy.assertCapturePolicy(folder.identity);
    const agents = await localDefinitions(folder);
    if (agentId && !agents.some(({ id }) => id === agentId)) throw unavailable();

    const key = `view:${loginAccountId}:${folder.scope}:${agentId ?? 'project'}`;
    // Binds the view to the account, path and agent it was read for. The client sends it back with
    // a write, which is refused if any of these has changed since.
    const scopeKey = sha256Hex(
      stableJson([accountId, subject, loginAccountId, projectId, folder.cwd, agentId ?? null]),
    );
    const check = async () => policy.assertCapturePolicy(await folder.check());
    // The read, the comparison of revisions and the write share one hold of the key. Otherwise two
    // writes that expect the same revision could both pass.
    return folder.store.exclusive(key, async () => {
      const saved = await folder.store.read<StoredView>(key);
      // A damaged revision is refused, not taken for 0, which would let a first write replace the
      // record.
      if (saved && !(Number.isSafeInteger(saved.revision) && saved.revision >= 1)) throw unavailable();
      return work({ folder, agentId, agents, key, scopeKey, saved, check });
    });
  }

  /** The window that sent a text may have closed before the answer. Once there is a task of it, it is no draft. */
  async #withoutStarted({ taskId, ...state }: LocalViewState, view: OpenView): Promise<LocalViewState> {
    // Without a task id nothing was sent, so the draft stands.
    if (!taskId) return state;
    const hasStarted = (await this.#isOwnTask(taskId, view)) || (await this.#isGone(view.folder.store, taskId));
    return hasStarted ? { ...asNew(state), draft: '', selectedRunId: taskId } : { ...state, taskId };
  }

  async #withoutGoneTasks(state: LocalViewState, { store }: Folder): Promise<LocalViewState> {
    const { selectedRunId, continueFromRunId } = state;
    const isSelectedGone = selectedRunId && (await this.#isGone(store, selectedRunId));
    const isContinuedGone = continueFromRunId && (await this.#isGone(store, continueFromRunId));
    return {
      ...(isContinuedGone ? asNew(state) : state),
      ...(selectedRunId !== undefined && { selectedRunId: isSelectedGone ? null : selectedRunId }),
    };
  }

  /** Whether a task has made room for newer ones, or its record is damaged. */
  async #isGone(store: AgentStore, runId: string): Promise<boolean> {
    if (await this.#summaries.of(store, runId)) return false;
    // A record without a summary counts as damaged, a listed id as retired. An id that is in
    // neither place is not gone, so a write that names it fails the ownership test.
    return (await store.has(runKey(runId))) || (await readRetiredIds(store)).includes(runId);
  }

  /** The folder's own view keeps only which agent is selected. */
  async #namesOnlyItsOwn(state: LocalViewState, view: OpenView): Promise<boolean> {
    const { agents, agentId } = view;
    const { selectedAgentId, selectedRunId, continueFromRunId } = state;
    if (!agentId && (state.draft !== '' || state.draftMode !== 'new')) return false;
    // In an agent's view only that agent may be selected; in the folder's view, any agent saved
    // there.
    if (selectedAgentId && !agents.some(({ id }) => id === selectedAgentId && id === (agentId ?? id))) return false;
    for (const runId of [selectedRunId, continueFromRunId]) {
      // Without an agent id #isOwnTask is false for every run, so the folder's view cannot name a
      // task.
      if (runId && !(await this.#isOwnTask(runId, view))) return false;
    }
    return true;
  }

  async #isOwnTask(runId: string, { folder, agentId }: OpenView): Promise<boolean> {
    const run = await this.#summaries.of(folder.store, runId);
    return (
      agentId !== undefined &&
      run?.agentId === agentId &&
      run.scope === folder.scope &&
      isSameOwner(run, folder.identity)
    );
  }
}

/** The draft without the conversation that it was to continue, whose model was not picked for other tasks. */
function asNew({ continueFromRunId, model, ...state }: LocalViewState): LocalViewState {
  // A draft that continued a task loses its model along with the reference; a new draft keeps the
  // model picked for it.
  return { ...state, draftMode: 'new', ...(model && !continueFromRunId && { model }) };
}
