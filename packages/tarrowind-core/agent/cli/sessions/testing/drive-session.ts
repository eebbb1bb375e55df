/** A session as its owner drives it, with all that it reported. */
import { spawn } from 'node:child_process';
import { processStart } from '@tarrowind/shared/processes/process-start.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { expect, onTestFinished } from 'vitest';
import { startTaskMemoryBridge } from '../../task-memory/bridge.ts';
import { ClaudeCodeSession } from '../claude/session.ts';
import { CodexSession } from '../codex/session.ts';
import type { ApprovalDecision, CliSession, CliSessionOptions, SessionEvent, SessionSnapshot } from '../contract.ts';
import { CursorSession } from '../cursor/session.ts';

const SESSIONS = { Codex: CodexSession, Claude: ClaudeCodeSession, Cursor: CursorSession };

export type AgentName = keyof typeof SESSIONS;
export const AGENTS = Object.keys(SESSIONS) as AgentName[];

export function standIn(name: AgentName) {
  const { codex, claude, cursorAgent } = standInAgents();
  return { Codex: codex, Claude: claude, Cursor: cursorAgent }[name];
}

/** With the stand-in unless an executable is given, and with approvals in the app's window unless they are changed. */
export function driveSession(name: AgentName, changes: Partial<CliSessionOptions> = {}, { onPhone = false } = {}) {
  const events: (SessionEvent & SessionSnapshot)[] = [];
  const threads: string[] = [];
  const pids: number[] = [];
  const cwd = changes.cwd ?? temporaryFolder();
  const session: CliSession = new SESSIONS[name]({
    executable: changes.executable ?? standIn(name).program,
    cwd,
    approvals: true,
    ...(!onPhone && { approvalSurface: 'tarrowind' }),
    // Cursor never ends by itself; the others are given time to.
    ...(name === 'Cursor' && { closeGraceMs: 50 }),
    onThread: async (id) => void threads.push(id),
    onEvent: (event, snapshot) => events.push({ ...event, ...snapshot }),
    spawnProcess(program, args, options) {
      const child = spawn(program, args, options);
      if (child.pid) pids.push(child.pid);
      return child;
    },
    ...changes,
  });
  onTestFinished(() => session.close());

  const texts = (kind?: SessionEvent['kind']) => events.flatMap((one) => (!kind || one.kind === kind ? one.text : []));
  const turnEnd = async () => {
    await expect.poll(() => session.snapshot().turn_id).toBeNull();
    return session.snapshot().status;
  };
  const asked = async () => {
    await expect.poll(() => session.pendingApproval()).not.toBeNull();
    return session.pendingApproval()!;
  };
  return {
    session,
    cwd,
    events,
    threads,
    pids,
    texts,
    turnEnd,
    asked,
    reported: (text: string) => expect.poll(texts).toContain(text),
    /** Sends the steps as one message, and gives the status in which its turn ends. */
    async turn(...steps: string[]) {
      await session.send(steps.join('\n'));
      return turnEnd();
    },
    async answer(decision: ApprovalDecision) {
      const view = await asked();
      await session.approve(view.id, decision, session.snapshot().turn_id!);
      return view;
    },
  };
}

/** The step by which a stand-in prints this message. */
export const print = (message: object) => `print: ${JSON.stringify(message)}`;

export async function expectGone(pids: number[]): Promise<void> {
  expect(pids).not.toEqual([]);
  for (const pid of pids) await expect.poll(() => processStart(pid)).toBeUndefined();
}

/** A real tool server whose one tool finds what it is asked for. */
export async function startSearchTool() {
  const bridge = await startTaskMemoryBridge({
    runId: 'run',
    signal: new AbortController().signal,
    authorize: async () => {},
    log: { debug() {} },
    tools: [
      {
        name: 'vextal_search',
        description: 'Searches the memories.',
        inputSchema: { type: 'object', properties: { query: { type: 'string' } } },
        validate: (data) => ({ success: true, data }),
        execute: (data) => ({ found: data }),
      },
    ],
  });
  onTestFinished(() => bridge.close());
  return bridge.connection;
}
