import type { codingAgentNames, codingCliIds } from '../coding-agents.ts';
import type { PluginRuntimeStatus } from '../control-socket/status.ts';
import type { Sentence } from '../failures/sentence.ts';

/** A coding agent that the app installs the plugin in. */
export type IntegrationHostId = keyof typeof codingAgentNames;

/** An agent whose command line can run a task. */
export type CodingCliId = (typeof codingCliIds)[number];

/** The programs that the user chose in place of those that a search finds. */
export type IntegrationLocations = Readonly<Partial<Record<IntegrationHostId, string>>>;

export type IntegrationAction = 'install' | 'update' | 'repair' | 'uninstall';

export interface IntegrationRuntime {
  hostId: IntegrationHostId;
  vextalVersion: string | null;
  runtime: PluginRuntimeStatus;
}

/** What was found of one agent and its plugin on this computer. Null stands for "could not be proven". */
export interface IntegrationInspection {
  hostId: IntegrationHostId;
  displayName: string;
  executable: string;
  detected: boolean;
  /** The agent's desktop application, which may be there without its command line. */
  applicationPath?: string;
  detectionKind?: 'cli' | 'application';
  cliAvailable: boolean;
  authentication: 'unknown';
  hostVersion: string | null;
  vextalInstalled: boolean | null;
  vextalVersion: string | null;
  vextalEnabled: boolean | null;
  marketplaceConfigured: boolean | null;
  marketplaceSource: string | null;
  nativeMarketplaceMigrationAvailable?: true;
  codexLegacyMigrationAvailable?: boolean;
  codexLegacyInspectionPending?: boolean;
  cursorOwnershipConflict?: true;
  cursorDuplicateRecoveryAvailable?: true;
  cursorBackendImportActive?: true;
  cursorBackendOverlayStale?: true;
  cursorCacheResiduePending?: true;
  cursorLegacyVsixMigrationAvailable?: true;
  cursorBackendImportRevision?: string;
  inspectionWarning?: string;
  /** For the log and for programs, as are a plan’s `blockedReason` and a result’s `error`. */
  inspectionError?: string;
  /** The same for a person, also of what stops every plan. */
  sentence?: Sentence;
  /** The file or folder that keeps the agent blocked, where the app itself writes into the agent's folders. */
  attentionPath?: string;
  /** The location that the user saved for the agent's program. */
  configuredExecutable?: string;
  configuredExecutableActive?: boolean;
  configuredExecutableError?: string;
  runtime?: PluginRuntimeStatus;
  /** Known only after the published versions were looked up. */
  publishedVersion?: string;
  updateAvailable?: boolean;
}

export interface IntegrationPlanStep {
  /** Absent for a command of the agent itself. */
  kind?: 'managed-copy' | 'managed-launcher' | 'managed-legacy-cleanup' | 'managed-uninstall';
  executable: string;
  args: readonly string[];
  description: string;
}

export interface NodePrerequisite {
  id: 'node';
  state: 'missing-or-incompatible';
  minimumMajor: number;
  installerUrl: string;
}

/** A change to an agent's plugin, prepared for the user to review. */
export interface IntegrationPlan {
  id: string;
  hostId: IntegrationHostId;
  action: IntegrationAction;
  status: 'ready' | 'blocked';
  steps: readonly IntegrationPlanStep[];
  restartRequired: boolean;
  activationInstruction?: string;
  blockedReason?: string;
  /** Why it is blocked, for a person. */
  sentence?: Sentence;
  /** The file or folder that blocks it, where one does. */
  attentionPath?: string;
  blockedCode?: 'INSPECTION_REQUIRED' | 'NODE_REQUIRED' | 'RUNTIME_REPAIR_REQUIRED' | 'RELEASE_UNAVAILABLE';
  prerequisite?: NodePrerequisite;
  targetVersion?: string;
  delivery?: 'verified-local-marketplace';
  verifiedTargetArtifactSha256?: string;
  verifiedTargetTreeFingerprint?: string;
  installedArtifactMatchesTarget?: boolean;
}

/** A plan as a window gets it; `planId` repeats its `id`. */
export interface IntegrationPlanPreview extends IntegrationPlan {
  planId: string;
}

export interface StepResult {
  step: IntegrationPlanStep;
  success: boolean;
  exitCode: number;
  stdout: string;
  stderr: string;
  errorCode?: string;
}

export interface IntegrationApplyResult {
  planId: string;
  hostId: IntegrationHostId;
  action: IntegrationAction;
  ok: boolean;
  status: 'succeeded' | 'failed' | 'blocked';
  /** The steps that ran, up to and including a failed one. */
  stepResults: StepResult[];
  error?: string;
  /** Why it failed, for a person. */
  sentence?: Sentence;
}

/** Whether Cursor has the plugin from an earlier way of installing it, which the app leaves alone. */
export function isEarlierCursorInstall(agent: IntegrationInspection): boolean {
  const { hostId, marketplaceConfigured, marketplaceSource: source } = agent;
  if (hostId !== 'cursor' || !marketplaceConfigured) return false;
  return source === 'Legacy Cursor copy' || source === 'Retired Cursor plugin import';
}
