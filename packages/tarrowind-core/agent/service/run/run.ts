/** A run is two things: what lies on disk, and the attempt that executes it now or did so last. */

import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { ModelPreference, ModelSpec, RunBudget } from '@tarrowind/shared/agent/views/models.ts';
import type { RunSnapshot, RunStopCause, WaitingApproval } from '@tarrowind/shared/agent/views/run-status.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { type FolderIdentity, sameLoginAccount } from '../../../engine/identity/folder-identity.ts';
import type { CliSession } from '../../cli/sessions/contract.ts';
import type { CodingWorkspaceRecord } from '../../coding/isolated-worktree.ts';
import type { CreditStop } from '../../credit/notices.ts';
import type { ObservationCheckpoint } from '../../run-loop/delegated-checkpoint.ts';
import type { ModelTool } from '../../run-loop/tool.ts';
import type { AgentStore } from '../../store/agent-store.ts';
import type { JournalOperation } from '../../store/operation-journal.ts';

export interface NativeRunRequest {
  cwd: string;
  task: string;
  /** One to four; none for a coding CLI. */
  models: { endpointId: string; model: ModelSpec }[];
  routingMode?: 'compare' | 'fallback';
  budget: RunBudget;
  featureId?: string;
  /** Becomes the run's id. */
  clientRequestId?: string;
  localOnly?: boolean;
  allowMemoryWrites?: boolean;
}

/** Whose a run, a slot or an approval is. */
export type Owner = Pick<FolderIdentity, 'accountId' | 'loginAccountId' | 'projectId' | 'subject'>;

export interface ConversationTurn {
  runId: string;
  task: string;
  text: string;
}

export interface ContinuedConversation {
  parentRunId: string;
  rootRunId: string;
  /** A coding agent's own id of it. */
  sessionId?: string;
  codingWorkspace?: CodingWorkspaceRecord;
  turns: ConversationTurn[];
}

/** The saved agent as it was when its task started. */
export interface LocalAgentRecord {
  /** A CLI agent's `execution` is this run's own selection. */
  definition: LocalAgentDefinition;
  scope: string;
  startHash: string;
  preference?: ModelPreference;
  createdAt: string;
  displayContext: { projectName: string; projectAccountName: string };
  conversation?: ContinuedConversation;
}

export interface CliRun {
  provider: CodingCliId;
  workspaceRoot: string;
  /** The turn was registered with the service. */
  launchAttempted: boolean;
  /** The session exists. */
  dispatched: boolean;
  /** The CLI's own id of the conversation, once it has taken the task: before, it could not open that again. */
  sessionId?: string | undefined;
  reservationHeld?: boolean;
  /** Before it was given the task, or after it told of the task's end. Absent while that is open, and if it was cut off. */
  leftAs?: 'unasked' | 'ended';
}

export interface PendingMemory {
  operationId: string;
  title: string;
  content: string;
  state: 'queued' | 'saving' | 'held' | 'settling' | 'saved';
  documentId?: string;
  version?: number;
}

/** The holder of a slot may add members of its own; they are saved and compared too. */
export interface WorkflowBinding extends Record<string, unknown> {
  version: 1;
  handoffId: string;
  leaseId: string;
  workflowRunId: string;
  deviceId: string;
  approvalId: string;
}

/** Fails when the workflow's stage may no longer run. */
export type WorkflowGuard = () => Promise<void>;

export interface SavedRun extends Owner {
  snapshot: RunSnapshot & { codingWorkspace?: CodingWorkspaceRecord };
  /** A real path. */
  cwd: string;
  request: NativeRunRequest;
  /** For each of the request's models: the id of its run, and its endpoint's fingerprint at admission. */
  childIds: string[];
  destinations: string[];
  /** The store keys of the run's other records, each listed before it is first written. */
  artifacts: string[];
  cli?: CliRun;
  localAgent?: LocalAgentRecord;
  /** The run was stopped, but by no loss of access: what it used until then is still reported. */
  usageStopRequested?: boolean;
  pendingMemories?: PendingMemory[];
  selectedRoute?: number | null;
  creditStop?: CreditStop;
  workflowBinding?: WorkflowBinding;
  workflowControlled?: boolean;
  workflowWait?: ObservationCheckpoint;
  workflowInterrupted?: boolean;
}

/** One execution. Resuming makes a new one, so nothing need be reset, and late callbacks of the old one change nothing. */
export interface RunAttempt {
  readonly controller: AbortController;
  /** Present while it runs. Never fails. */
  execution?: Promise<void> | undefined;
  authorizeLiveStop?: (() => Promise<boolean>) | undefined;
  /** Private mode came on: nothing more of the run may be written. */
  captureSuspended?: boolean;
  guardStop?: RunStopCause;
  /** Why a live check last failed for lack of access. */
  accessCause?: RunStopCause | undefined;
  cliSession?: CliSession | undefined;
  /** Resolves when the text holds all that the session has said by now. */
  sessionHeard?(): Promise<void>;
  /** The coding action of a model that waits for the user. */
  approval?: { view: WaitingApproval; answer(allowed: boolean): void } | undefined;
  /** Its agent or its first call to a model has begun: from then on an outage is waited out. */
  isAtWork?: boolean;
  /** A workflow's: no person waits in front of it. */
  isStage?: boolean;
  workflowTools?: readonly ModelTool[] | undefined;
  workflowGuard?: WorkflowGuard | undefined;
  workflowRestoreOperation?: JournalOperation | undefined;
}

export interface NativeRun extends SavedRun {
  readonly store: AgentStore;
  attempt: RunAttempt;
  /** The save under way, or the last one. */
  persistence?: Promise<void>;
}

export function newAttempt(members: Omit<RunAttempt, 'controller'> = {}): RunAttempt {
  return { controller: new AbortController(), ...members };
}

export function runKey(runId: string): string {
  return `run:${runId}`;
}

export function isSameOwner(a: Owner, b: Owner): boolean {
  return (
    sameLoginAccount(a, b) && a.accountId === b.accountId && a.subject === b.subject && a.projectId === b.projectId
  );
}

export function ownerOf({ accountId, loginAccountId, projectId, subject }: Owner): Owner {
  return { accountId, loginAccountId, projectId, subject };
}

export function isStopped(run: NativeRun): boolean {
  return run.attempt.controller.signal.aborted;
}

/** As the state says. Whether it really executes, only its attempt knows. */
export function isUnderWay({ state }: Pick<RunSnapshot, 'state'>): boolean {
  return state === 'starting' || state === 'running';
}

/** Whether a workflow's run waits for a delegated child, or did so when the app ended. */
export function isParked({ workflowWait, workflowInterrupted, snapshot }: SavedRun): boolean {
  return (
    workflowWait !== undefined &&
    (isUnderWay(snapshot) || (snapshot.state === 'needs_attention' && workflowInterrupted === true))
  );
}

export function artifactsNamed(run: Pick<SavedRun, 'artifacts'>, prefix: string): string[] {
  return run.artifacts.filter((key) => key.startsWith(prefix));
}

/** Aborts the controller when the signal fires, or at once if it has. Gives the function that undoes this. */
export function abortWith(signal: AbortSignal | undefined, controller: AbortController): () => void {
  const abort = () => controller.abort();
  if (signal?.aborted) abort();
  signal?.addEventListener('abort', abort);
  return () => signal?.removeEventListener('abort', abort);
}
