import type { AgentReadiness } from '@tarrowind/shared/agent/views/readiness.ts';
import type { CliProvider } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import type { MethodFamily, SocketHandlers } from '../control-socket/server.ts';

/** The local agent. */
export interface AgentServices {
  /** The "agent." requests, for the windows and paired devices. */
  requests: SocketHandlers;
  /** The same as methods of the control socket, whose callers may be the very agents that wait for an approval. */
  methods: SocketHandlers;
  family: MethodFamily;
  readiness(folder: string): Promise<AgentReadiness>;
  activitySummary(): AgentActivity;
  /** The id of a one-time token for the confirmation that the user is about to be asked for. */
  createLocalIntent(folder: string): Promise<string>;
  prepareCliLogin(folder: string, provider: CliProvider, intentId: string): Promise<CliLoginPlan>;
  /** The user signed out: no run may go on. */
  invalidateLocalSession(): void;
  suspendForPrivateMode(accountId: string): void;
  suspendForLoginPrivateMode(accountId: string): void;
  stop(): Promise<void>;
}

export type SuspendsRuns = Pick<AgentServices, 'suspendForPrivateMode' | 'suspendForLoginPrivateMode'>;

export interface AgentActivity {
  running: number;
  /** Tasks whose coding CLI waits for an approval. */
  waiting: number;
}

/** How a coding CLI's own interactive sign-in is started. */
export interface CliLoginPlan {
  executable: string;
  args: string[];
  env: Record<string, string>;
  cwd: string;
}
