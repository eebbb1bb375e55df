import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { endFamily } from '@tarrowind/shared/processes/process-family.ts';
import type { CachedCliStatus } from '../../../agent/cli/probes/status-cache.ts';
import type { AgentPrograms } from '../../../agent/cli/sessions/agent-programs.ts';
import { ClaudeCodeSession } from '../../../agent/cli/sessions/claude/session.ts';
import { CodexSession } from '../../../agent/cli/sessions/codex/session.ts';
import type { ApprovalView, CliSession } from '../../../agent/cli/sessions/contract.ts';
import { CursorSession } from '../../../agent/cli/sessions/cursor/session.ts';
import type { AllowedWorkspace } from '../allowed-workspaces.ts';
import type { Journal } from '../journal/journal.ts';
import { addEvent, breakOff, hasActiveTurn, type RemoteSession, withoutId } from '../journal/records.ts';
import { NotedPrograms } from './noted-programs.ts';
import { TEXTS } from './texts.ts';

const MAX_UNDELIVERED_EVENTS = 2000;
const TURN_END_WAIT_MS = 3000;

const SESSIONS = { codex: CodexSession, 'claude-code': ClaudeCodeSession, cursor: CursorSession };

export interface CliSessionsOptions {
  log: Logger;
  journal: Journal;
  claude(): Promise<CachedCliStatus>;
  cursor(): Promise<CachedCliStatus>;
  takesApprovals(): boolean;
  /** However it ended. */
  onTurnEnd(session: RemoteSession): void;
}

export function isSessionOf(session: RemoteSession, { id, root, projectId }: AllowedWorkspace): boolean {
  return session.workspace_id === id && session.root === root && session.project_id === projectId;
}

/** The agents that run for a journal's sessions, one for each at most. What they report goes into the journal. */
export class CliSessions {
  readonly #options: CliSessionsOptions;
  readonly #live = new Map<string, { cli: CliSession; session: RemoteSession; programs: AgentPrograms }>();
  /** Since their last message, in this run of the app. */
  readonly #stopped = new Set<string>();

  constructor(options: CliSessionsOptions) {
    this.#options = options;
  }

  get(id: string): CliSession | undefined {
    return this.#live.get(id)?.cli;
  }

  /** Takes over how the agent stands. Of one that was closed meanwhile, what we said then holds. */
  noteSnapshot(id: string): void {
    const live = this.#live.get(id);
    if (live) live.session.snapshot = live.cli.snapshot();
  }

  /** As the service may see it. */
  waitingApproval(id: string): ApprovalView | null {
    const live = this.#live.get(id);
    const approval = live?.cli.pendingApproval();
    if (!live || !approval) return null;
    const { summary, detail } = approval;
    return {
      ...approval,
      summary: withoutId(live.session, summary),
      detail: detail && withoutId(live.session, detail),
    };
  }

  pids(): number[] {
    return [...this.#live.values()].flatMap(({ cli }) => cli.pid?.() ?? []);
  }

  /** Its process starts with the first message. */
  open(id: string, session: RemoteSession, executable: string): CliSession {
    const { journal, claude, cursor, takesApprovals, onTurnEnd } = this.#options;
    const { provider } = session;
    const programs = new NotedPrograms(id);
    const cli: CliSession = new SESSIONS[provider]({
      executable,
      cwd: session.cwd ?? session.root,
      ownedThreadId: session.thread_id,
      continuingExisting: session.adopted === true,
      spawnProcess: programs.spawn,
      programs,
      ...(provider !== 'codex' && {
        signedIn: async () => (await { 'claude-code': claude, cursor }[provider]()).signedIn,
        approvals: takesApprovals(),
      }),
      async onThread(threadId) {
        if (session.adopted && threadId !== session.thread_id) throw new Error(TEXTS.otherConversation(provider));
        session.thread_id = threadId;
        await journal.save();
      },
      onEvent: (event, snapshot) => {
        // The last words of one that we close must not undo what we say of it.
        if (this.get(id) !== cli) return;
        const hasEnded = snapshot.status === 'idle' || (hasActiveTurn(session) && snapshot.turn_id === null);
        session.snapshot = snapshot;
        if (hasEnded) onTurnEnd(session);
        if (session.events.length < MAX_UNDELIVERED_EVENTS) addEvent(session, event);
        journal.saveSoon();
      },
    });
    this.#live.set(id, { cli, session, programs });
    this.#stopped.delete(id);
    return cli;
  }

  wasStopped(id: string): boolean {
    return this.#stopped.has(id);
  }

  /** Ends the turn and then the agent, which may have commands that outlive a turn. The next message starts it anew. */
  async stop(id: string, expectedTurn: string | undefined): Promise<void> {
    const live = this.#live.get(id);
    if (!live) return;
    const { log, onTurnEnd } = this.#options;
    const { cli, session } = live;
    const { turn_id } = cli.snapshot();
    await cli.interrupt(expectedTurn);
    const deadline = performance.now() + TURN_END_WAIT_MS;
    while (cli.snapshot().turn_id === turn_id && performance.now() < deadline) await sleep(20);
    await this.close(id);
    // Also what earlier turns have left running.
    await endFamily(id).catch((error) => log.warn(`remote control: a command did not end: ${errorMessage(error)}`));
    this.#stopped.add(id);
    // Of an agent that did not confirm the turn's end.
    if (!hasActiveTurn(session)) return;
    session.snapshot = { status: 'interrupted', turn_id: null };
    onTurnEnd(session);
  }

  /**
   * An agent whose turn has failed makes way for a new one, which reads its sign-in anew. But what finished turns have
   * left running would mostly go with it. Then it stays, and only what the failed turn has started ends.
   */
  async outlivesFailure(id: string): Promise<boolean> {
    const programs = this.#live.get(id)?.programs;
    if (!(await programs?.leftRunning())) return false;
    await programs?.endUnfinished();
    return true;
  }

  /** Completes when the process has exited, and never fails. */
  async close(id: string): Promise<void> {
    const cli = this.get(id);
    this.#live.delete(id);
    await cli
      ?.close()
      .catch((error) => this.#options.log.warn(`remote control: an agent did not close: ${errorMessage(error)}`));
  }

  closeOutside(workspaces: AllowedWorkspace[]): Promise<void> {
    const outside = [...this.#live].filter(([, { session }]) => !workspaces.some((one) => isSessionOf(session, one)));
    for (const [, { session }] of outside) breakOff(session, TEXTS.folderRemoved(session.provider));
    return this.#closeAndSave(outside.map(([id]) => id));
  }

  closeAll(): Promise<void> {
    for (const { session } of this.#live.values()) {
      if (hasActiveTurn(session)) breakOff(session, TEXTS.closed(session.provider));
    }
    return this.#closeAndSave([...this.#live.keys()]);
  }

  async #closeAndSave(ids: string[]): Promise<void> {
    if (ids.length === 0) return;
    await Promise.all(ids.map((id) => this.close(id)));
    await this.#options.journal.save();
  }
}
