import type { MethodFamily, SocketHandlers } from '../control-socket/server.ts';

/** The local agent. */
export interface AgentServices {
  /** The "agent." methods of the control socket. */
  methods: SocketHandlers;
  family: MethodFamily;
  /** The user signed out: no run may go on. */
  invalidateLocalSession(): void;
  suspendForPrivateMode(accountId: string): void;
  suspendForLoginPrivateMode(accountId: string): void;
  stop(): Promise<void>;
}
