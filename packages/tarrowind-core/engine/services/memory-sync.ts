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
import type { PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import type { PreviewHost } from '@tarrowind/shared/memory-agents.ts';
import type { ApiClient } from '../api/client.ts';
import type { BackgroundService } from './background-service.ts';

/** Where memory sync works, and for whom. */
export interface FerylContext {
  api: ApiClient;
  accountId: string;
  /** Of the enrolled project. */
  projectId: string;
  /** Where an agent last worked on the project, or the person linked it. */
  ferylRoot: string;
  webBaseUrl: string | undefined;
  /** The mode that is on now. This client does not refuse writes by itself. */
  pausedBy(): Promise<PrivateModeLevel | undefined>;
}

export type FindFerylContext = () => Promise<FerylContext | undefined>;

/** Of the pass that follows an action; null when none could run. */
type Report = FerylSyncReport | null;

/** The sync of the agents' memories, plans and skills, and all that the user can decide about it. */
export interface MemorySync extends BackgroundService {
  /** Memory sync works in this checkout from now on. */
  noteCheckout(ferylRoot: string): void;
  getView(): Promise<FerylView>;
  traySummary(): string | null;
  webUrl(tab: WebTab): Promise<string>;
  listPlans(): PlanList;
  listSkills(): SkillList;
  listSuggestions(): Promise<MemorySyncSuggestion[]>;
  listSuppressions(): Promise<SuppressionRow[]>;
  listAgents(): Promise<unknown[]>;
  previewHost(host: PreviewHost): Promise<HostPreview>;

  syncNow(): Promise<Report>;
  /** A pass that changes nothing. */
  refresh(): Promise<Report>;
  setHostIncluded(host: PreviewHost, included: boolean, includeGlobal?: boolean): Promise<Report>;
  setItemPick(itemKeys: string | string[], pick: ItemPick): Promise<Report>;
  setKindsEnabled(kinds: { plans?: boolean; skills?: boolean }): Promise<Report>;
  setAgentsMdDelivery(consent: boolean | null): Promise<Report>;
  resume(frozen: { kind?: SyncKind; key: string }): Promise<Report>;
  importCursorExport(file: string): Promise<Report>;
  addNote(note: NewNote): Promise<AddedNote>;
  forget(request: ForgetRequest): Promise<ForgetResult & { report: Report }>;
  removeSuppression(id: string): Promise<{ removed: boolean }>;
  resolveSuggestion(answer: {
    action: SuggestionAction;
    suggestion: MemorySyncSuggestion;
  }): Promise<{ server: boolean; report: Report }>;
}
