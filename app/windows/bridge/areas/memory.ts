import type {
  FerylSyncReport,
  FerylView,
  ForgetRequest,
  ItemPick,
  MemoryHost,
  PreviewHost,
  SuggestionAction,
  SyncKind,
  WebTab,
} from '@tarrowind/shared/app-records/memory-sync.ts';
import type {
  MemoryReport,
  MemorySwitchResult,
  NativeMemoryState,
  RestoreResult,
  TakeoverResult,
} from '@tarrowind/shared/app-records/native-memory.ts';
import { area, ask, asRecord, type Done, push } from '../define.ts';

export const nativeMemory = area('memory', {
  getMemoryState: ask<[], NativeMemoryState>(),
  getMemoryReport: ask<[], MemoryReport | null>(),
  restoreMemory: ask<[directory: string], RestoreResult>(),
  takeoverMemory: ask<[], TakeoverResult>(),
  disableMemoryOnly: ask<[], MemorySwitchResult>(),
  enableMemoryOnly: ask<[], MemorySwitchResult>(),
  onMemoryState: push<[state: NativeMemoryState]>(),
});

export const memorySync = area('feryl', {
  view: ask<[], FerylView>(),
  /** A pass that changes nothing. */
  refresh: ask<[], FerylSyncReport | null>(),
  previewHost: ask<[host: PreviewHost], unknown>({ shape: asRecord('host') }),
  listPlans: ask<[], unknown>(),
  listSkills: ask<[], unknown>(),
  listSuppressions: ask<[], unknown>(),
  listAgents: ask<[], unknown>(),
  listSuggestions: ask<[], unknown>(),
  syncNow: ask<[], FerylSyncReport | null>(),
  setHostIncluded: ask<[{ host: PreviewHost; included: boolean; includeGlobal?: boolean }], unknown>(),
  setItemPick: ask<[{ itemKey: string; pick: ItemPick } | { itemKeys: string[]; pick: ItemPick }], unknown>(),
  resolveSuggestion: ask<[{ action: SuggestionAction; suggestion: unknown }], unknown>(),
  openWeb: ask<[tab: WebTab], Done>({ shape: asRecord('tab') }),
  setKinds: ask<[{ plans?: boolean; skills?: boolean }], unknown>(),
  addNote: ask<[{ title: string; body: string; host?: MemoryHost | null }], unknown>(),
  forget: ask<[ForgetRequest], unknown>(),
  removeSuppression: ask<[id: string], unknown>({ shape: asRecord('id') }),
  resume: ask<[{ kind?: SyncKind; key: string }], unknown>(),
  /** Null takes the consent back. */
  setAgentsMdDelivery: ask<[enabled: boolean | null], unknown>({ shape: asRecord('enabled') }),
  /** The shell shows the file picker; null when the user cancelled. */
  importCursorExport: ask<[], FerylSyncReport | null>(),
  onReport: push<[report: FerylSyncReport]>(),
});
