/** What a session with a coding agent's command line promises, whichever agent it is, and the records that it reports. */
import type { ChildProcess, SpawnOptions } from 'node:child_process';
import type { UsageReceipt } from '@tarrowind/shared/agent/views/run-status.ts';
import type { TaskMemoryConnection } from '../task-memory/connection.ts';
import type { AgentPrograms } from './agent-programs.ts';

/** The code of a failure that says: the provider refused the sign-in that the command line had saved. */
export const NATIVE_CLI_SIGN_IN = 'NATIVE_CLI_SIGN_IN';

/** The code of a failure that says: the agent no longer has the conversation that was to be continued. */
export const CONVERSATION_GONE = 'NATIVE_CONTINUATION_UNAVAILABLE';

/** It may replace the environment, and passes every other option on. */
export type SpawnProcess = (program: string, args: string[], options: SpawnOptions) => ChildProcess;

export interface CliSessionOptions {
  executable: string;
  cwd: string;
  /** Cursor takes no effort. */
  selection?: { model?: string | undefined; effort?: string | undefined } | undefined;
  /** The conversation to continue. */
  ownedThreadId?: string | undefined;
  /** The task began outside the app; it changes only the wording of the instructions. */
  continuingExisting?: boolean;
  /** Asked before the process starts. What it throws is passed on unchanged. */
  signedIn?: () => Promise<boolean>;
  /** Told the conversation's id before the session is ready: by Claude Code before its process starts, else after. */
  onThread(threadId: string): Promise<void>;
  /** The snapshot is taken after the change that the event reports. */
  onEvent(event: SessionEvent, snapshot: SessionSnapshot): void;
  memoryServer?: TaskMemoryConnection | undefined;
  /** Whether permission requests are put to the owner; else they are declined. */
  approvals?: boolean;
  /** The owner answers in the app's own window; without it, on a paired phone or in the web client. */
  approvalSurface?: 'tarrowind';
  approvalTimeoutMs?: number;
  maxInputChars?: number;
  maxEventChars?: number;
  requestTimeoutMs?: number;
  closeGraceMs?: number;
  /** How long Claude Code's start waits for early output. */
  sessionGraceMs?: number;
  spawnProcess?: SpawnProcess | undefined;
  /** For a conversation in which one turn may need what another has started. */
  programs?: AgentPrograms | undefined;
}

export type SessionStatus = 'idle' | 'running' | 'needs_attention' | 'interrupted' | 'error';

export interface SessionSnapshot {
  status: SessionStatus;
  turn_id: string | null;
}

export interface SessionEvent {
  id: string;
  kind: 'status' | 'assistant' | 'error';
  text: string;
  truncated?: true;
  cause?: 'sign-in';
}

/** What the owner is shown of a permission request that waits. */
export interface ApprovalView {
  id: string;
  tool: string;
  summary: string;
  detail: string | null;
  /** The proposed action as indented JSON. Cursor and Claude Code give it only to the app's own window. */
  action?: string;
}

export type ApprovalDecision = 'allow' | 'deny';

export type CompletionOutcome = 'completed' | 'limited' | 'unknown';

/**
 * One conversation in one child process. A session never starts a second one: when it has failed, the caller closes it
 * and continues the conversation in a new session, through `ownedThreadId`.
 */
export interface CliSession {
  initialize(): Promise<void>;
  /** Starts a turn, or adds the message to the active one. */
  send(text: string, clientMessageId?: string, expectedTurnId?: string): Promise<SessionSnapshot>;
  /** Asks for a stop, which the turn's end confirms later. */
  interrupt(expectedTurnId?: string): Promise<SessionSnapshot>;
  /** Answers the first waiting approval. Codex refuses an answer without the turn's id. */
  approve(approvalId: string, decision: ApprovalDecision, expectedTurnId?: string): Promise<SessionSnapshot>;
  pendingApproval(): ApprovalView | null;
  snapshot(): SessionSnapshot;
  completionOutcome(): CompletionOutcome;
  usage(): UsageReceipt;
  usable(): boolean;
  /** While the process lives. Codex sessions don't tell it. */
  pid?(): number | undefined;
  /** Completes when the process has exited. Later calls share the first. */
  close(): Promise<void>;
}
