/*
 * Declares two groups of memory requests for the manager window, one about taking over native
 * memory and one about syncing. A page's call goes to the shell on the channel that `area`
 * assigns, with the arguments as passed unless a `shape` rebuilds them. Each group also has one
 * push, by which the shell reports a new state or a finished report unasked.
 */
import type {
  FerylSyncReport,
  FerylView,
  ForgetRequest,
  ItemPick,
  MemorySyncSuggestion,
  SuggestionAction,
  SyncKind,
  WebTab,
} from '@tarrowind/shared/app-records/memory-sync.ts';
import type {
  AddedNote,
  ForgetResult,
  HostPreview,
  NewNote,
  PlanList,
  SkillList,
  SuppressionRow,
} from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import type {
  MemoryReport,
  MemorySwitchResult,
  NativeMemoryState,
  RestoreResult,
  TakeoverResult,
} from '@tarrowind/shared/app-records/memory-takeover.ts';
import type { PreviewHost } from '@tarrowind/shared/memory-agents.ts';
import { area, ask, asRecord, type Done, push } from '../define.ts';

/**
 * The manager's contract spreads these members at its top level, so a name used here must not
 * recur in another spread area: the later one would replace the earlier.
 */
export const memoryTakeover = area('memory', {
  getMemoryState: ask<[], NativeMemoryState>(),
  getMemoryReport: ask<[], MemoryReport | null>(),
  restoreMemory: ask<[directory: string], RestoreResult>(),
  takeoverMemory: ask<[], TakeoverResult>(),
  disableMemoryOnly: ask<[], MemorySwitchResult>(),
  enableMemoryOnly: ask<[], MemorySwitchResult>(),
  onMemoryState: push<[state: NativeMemoryState]>(),
});

/** Of the pass that a request started; null when none could run. */
type Report = FerylSyncReport | null;

/**
 * Stays nested under `feryl` in the manager's bridge, so short names such as `view` cannot clash
 * with other areas. Where `asRecord` is given, the page passes a bare value and the shell receives
 * a record: `openWeb('plans')` sends `[{ tab: 'plans' }]`. Requests typed with a record already
 * need no shape.
 */
export const memorySync = area('feryl', {
  view: ask<[], FerylView>(),
  /** A pass that changes nothing. */
  refresh: ask<[], Report>(),
  previewHost: ask<[host: PreviewHost], HostPreview>({ shape: asRecord('host') }),
  listPlans: ask<[], PlanList>(),
  listSkills: ask<[], SkillList>(),
  listSuppressions: ask<[], SuppressionRow[]>(),
  listAgents: ask<[], unknown[]>(),
  listSuggestions: ask<[], MemorySyncSuggestion[]>(),
  syncNow: ask<[], Report>(),
  setHostIncluded: ask<[{ host: PreviewHost; included: boolean; includeGlobal?: boolean }], Report>(),
  setItemPick: ask<[{ itemKey: string; pick: ItemPick } | { itemKeys: string[]; pick: ItemPick }], Report>(),
  resolveSuggestion: ask<
    [{ action: SuggestionAction; suggestion: MemorySyncSuggestion }],
    { server: boolean; report: Report }
  >(),
  openWeb: ask<[tab: WebTab], Done>({ shape: asRecord('tab') }),
  setKinds: ask<[{ plans?: boolean; skills?: boolean }], Report>(),
  addNote: ask<[NewNote], AddedNote>(),
  forget: ask<[ForgetRequest], ForgetResult & { report: Report }>(),
  removeSuppression: ask<[id: string], { removed: boolean }>({ shape: asRecord('id') }),
  resume: ask<[{ kind?: SyncKind; key: string }], Report>(),
  /** Null takes the consent back. */
  setAgentsMdDelivery: ask<[enabled: boolean | null], Report>({ shape: asRecord('enabled') }),
  /** The shell shows the file picker; null when the user cancelled. */
  importCursorExport: ask<[], Report>(),
  onReport: push<[report: FerylSyncReport]>(),
});
