import type {
  FerylView,
  ForgetRequest,
  ItemPick,
  MemorySyncSuggestion,
  SuggestionAction,
  SyncKind,
  WebTab,
} from '@tarrowind/shared/app-records/memory-sync.ts';
import type { NewNote, PlanList, SkillList } from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures, modeRefusals } from '@tarrowind/shared/failures/memory.ts';
import type { PreviewHost } from '@tarrowind/shared/memory-agents.ts';
import { assertCheckoutAnswers, checkoutAnswers } from '@tarrowind/shared/workspace/git-identity.ts';
import type { FerylContext } from '../../engine/core.ts';
import { storeAgentsMdConsent, storeHostInclusion, storeResume, storeSyncedKinds } from '../actions/choices.ts';
import { explained } from '../store/service-refusals.ts';
import { readMemorySyncState } from '../store/state-file.ts';
import { type CoordinatorOptions, Passes } from './passes.ts';
import { memorySyncTrayLine } from './tray-line.ts';
import { preferencesOf } from './view.ts';
import { memorySyncWebLink } from './web-link.ts';

type Context = FerylContext & { home: string };

/**
 * Keeps memory sync going, and is what its screen and the tray talk to. An action and the pass that shows its result
 * take one turn in the queue together. The actions that read the agents' files load at their first use.
 */
export class MemorySyncCoordinator {
  readonly #options: CoordinatorOptions;
  readonly #passes: Passes;

  constructor(options: CoordinatorOptions) {
    this.#options = options;
    this.#passes = new Passes(options);
  }

  start(): void {
    this.#passes.start();
  }

  stop(): Promise<void> {
    return this.#passes.stop();
  }

  /** An agent in this checkout is to find there what is shared by now. */
  noteCheckout(ferylRoot: string): void {
    this.#passes.noteCheckout(ferylRoot);
  }

  async getView(): Promise<FerylView> {
    const passes = this.#passes;
    const { lastReport: shown, shownCheckout } = passes;
    const context = await this.#requireContext().catch(() => undefined);
    if (!context) {
      return { mode: 'not_configured', ferylRoot: null, running: passes.running, lastReport: null, prefs: null };
    }
    passes.noteContext();
    const state = await readMemorySyncState(context);
    // After a change of account, or once the checkout is gone, the earlier notes must not show. A silent one is not gone.
    const { ferylRoot, projectId } = context;
    const isThere = shownCheckout && (ferylRoot === shownCheckout || !(await checkoutAnswers(shownCheckout)));
    // A pass has ended meanwhile, perhaps in another checkout.
    if (passes.lastReport !== shown) return this.getView();
    const lastReport = [isThere ? shown : null, state.lastReport].find((report) => report?.project_id === projectId);
    passes.lastReport = lastReport ?? null;
    if (!isThere) passes.shownCheckout = ferylRoot;
    return {
      mode: lastReport && lastReport.mode !== 'none' ? lastReport.mode : 'unknown',
      ferylRoot: context.ferylRoot,
      running: passes.running,
      lastReport: passes.lastReport,
      failure: passes.failure,
      prefs: preferencesOf(state),
    };
  }

  traySummary(now = Date.now()): string | null {
    return memorySyncTrayLine(this.#passes.lastReport, now);
  }

  async webUrl(tab: WebTab): Promise<string> {
    const { webBaseUrl, accountId } = await this.#requireContext();
    const link = memorySyncWebLink(webBaseUrl, accountId, tab);
    if (!link) throw new Failure(memoryFailures.signInForWeb);
    return link;
  }

  listPlans(): PlanList {
    const { plans = [], planItems = [], suggestions = [] } = this.#passes.lastReport ?? {};
    return { plans, items: planItems, suggestions: suggestions.filter(({ kind }) => kind === 'plan') };
  }

  listSkills(): SkillList {
    const { skills = [], skillLocations = [] } = this.#passes.lastReport ?? {};
    return { skills, locations: skillLocations };
  }

  async listSuggestions() {
    return (await readMemorySyncState(await this.#requireContext())).suggestions;
  }

  listSuppressions() {
    return this.#act(({ api }) => api.listFerylSuppressions());
  }

  listAgents() {
    return this.#act(({ api }) => api.listFerylAgents());
  }

  removeSuppression(id: string) {
    return this.#act(async ({ api }) => {
      const { shareForgottenAgain } = await import('../actions/answer-suggestion.ts');
      return shareForgottenAgain(api, id);
    });
  }

  syncNow() {
    return this.#passes.inTurn(() => this.#passes.runOnce('manual', 'sync-now', { syncNow: true }));
  }

  /** A pass that changes nothing. */
  refresh() {
    return this.#passes.inTurn(() => this.#passes.runOnce('manual', 'refresh', { dryRun: true }));
  }

  previewHost(host: PreviewHost) {
    return this.#inTurn(async (context) => {
      const { previewMemoryHost } = await import('../actions/preview-host.ts');
      return previewMemoryHost(context, host);
    });
  }

  setHostIncluded(host: PreviewHost, included: boolean, includeGlobal?: boolean) {
    return this.#choose('include', (context) => storeHostInclusion(context, host, included, includeGlobal));
  }

  setItemPick(itemKeys: string | string[], pick: ItemPick) {
    return this.#choose('pick', async (context) => {
      const { storeItemPicks } = await import('../actions/pick-items.ts');
      return storeItemPicks(context, [itemKeys].flat(), pick);
    });
  }

  setKindsEnabled(kinds: { plans?: boolean; skills?: boolean }) {
    return this.#choose('kinds', (context) => storeSyncedKinds(context, kinds));
  }

  resume({ kind, key }: { kind?: SyncKind; key: string }) {
    return this.#choose('resume', (context) => storeResume(context, kind, key));
  }

  setAgentsMdDelivery(consent: boolean | null) {
    return this.#choose('agents-md', (context) => storeAgentsMdConsent(context, consent));
  }

  forget(request: ForgetRequest) {
    const shown = this.#passes.lastReport;
    return this.#breakingOff(async (context) => {
      // The service would refuse it halfway, and in private mode it must not learn even the item's name.
      await refuseWhilePaused(context);
      const { forgetSyncedItem } = await import('../actions/forget.ts');
      this.#passes.imported.forget(request, shown);
      const result = await forgetSyncedItem(context, request, shown);
      const checkout = context.ferylRoot;
      return { ...result, report: await this.#passes.runOnce('manual', 'forget', { checkout }) };
    });
  }

  importCursorExport(file: string) {
    return this.#inTurn(async (context) => {
      // What was imported while private mode is on must not be uploaded once it ends.
      await refuseWhilePaused(context);
      const { importCursorMemories } = await import('../actions/import-cursor-memories.ts');
      this.#passes.imported.add(context.projectId, await importCursorMemories(context, file));
      return this.#passes.runOnce('manual', 'cursor-import');
    });
  }

  resolveSuggestion({ action, suggestion }: { action: SuggestionAction; suggestion: MemorySyncSuggestion }) {
    return this.#inTurn(async (context) => {
      const passes = this.#passes;
      const { resolveMemorySuggestion, withoutSuggestion } = await import('../actions/answer-suggestion.ts');
      const { server } = await resolveMemorySuggestion(context, action, suggestion);
      const kept = passes.lastReport;
      if (kept) passes.lastReport = { ...kept, suggestions: withoutSuggestion(kept.suggestions, suggestion) };
      if (action === 'dismiss') return { server, report: null };
      const checkout = context.ferylRoot;
      return { server, report: await passes.runOnce('manual', `suggestion-${action}`, { checkout }) };
    });
  }

  /** The note does not wait for a pass that is under way, nor for the one that delivers it. */
  async addNote(note: NewNote) {
    const added = await this.#act(async (context) => {
      await refuseWhilePaused(context);
      const { addMemoryNote } = await import('../actions/add-note.ts');
      return addMemoryNote(context.api, note);
    });
    void this.#passes.inTurn(() => this.#passes.runOnce('manual', 'note'));
    return added;
  }

  #choose(reason: string, store: (context: Context) => Promise<void>) {
    return this.#breakingOff(async (context) => {
      await store(context);
      return this.#passes.runOnce('manual', reason, { checkout: context.ferylRoot });
    });
  }

  /** For what may keep a text back and ends with a pass of its own. */
  #breakingOff<Result>(action: (context: Context) => Promise<Result>): Promise<Result> {
    // By its turn, another may show.
    const { shownCheckout } = this.#passes;
    return this.#passes.breakingOff(() => this.#act(action, shownCheckout));
  }

  /** The context is asked for in turn, so that actions keep the order in which they were called. */
  #inTurn<Result>(action: (context: Context) => Promise<Result>): Promise<Result> {
    const { shownCheckout } = this.#passes;
    return this.#passes.inTurn(() => this.#act(action, shownCheckout));
  }

  /** Whatever the user asks for: of the service's refusals, they hear in our words. */
  async #act<Result>(action: (context: Context) => Promise<Result>, checkout?: string): Promise<Result> {
    const context = await this.#requireContext(checkout);
    // On a drive that is silent just now it is not gone, and what was chosen there is about no other.
    if (checkout && context.ferylRoot !== checkout) await assertCheckoutAnswers(checkout);
    return action(context).catch((failure) => {
      throw explained(failure);
    });
  }

  async #requireContext(checkout = this.#passes.shownCheckout): Promise<Context> {
    const context = await this.#options.context(checkout);
    if (!context) throw new Failure(memoryFailures.notSetUp);
    return { ...context, home: this.#options.home };
  }
}

async function refuseWhilePaused(context: FerylContext): Promise<void> {
  const level = await context.pausedBy();
  if (level) throw new Failure(modeRefusals[`${level}_mode`]);
}
