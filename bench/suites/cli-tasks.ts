/** What the app adds between a request to start a task and the coding CLI's first word. */
import { randomUUID } from 'node:crypto';
import { mkdir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { AgentCliLocator } from '@tarrowind/core/agent/cli/locator/locator.ts';
import { startTaskMemoryBridge } from '@tarrowind/core/agent/cli/task-memory/bridge.ts';
import { isUnderWay } from '@tarrowind/core/agent/service/run/run.ts';
import { buildAgentServices, type LocalAgentServices } from '@tarrowind/core/agent/service/services.ts';
import { memoryVault } from '@tarrowind/core/agent/testing/memory-vault.ts';
import { buildWorkspaceServices } from '@tarrowind/core/context/services.ts';
import { Engine } from '@tarrowind/core/engine/engine.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import type { RunStatus } from '@tarrowind/shared/native/views/run-status.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { withStandInAgents } from '@tarrowind/stand-ins/agents/search-path.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { Figure } from '../figure.ts';
import { median, mediansInTurns, repeat, timed } from '../measuring/samples.ts';
import { withStandIn } from '../with-stand-in.ts';

const ROUNDS = 7;
const TASK = 'say: Begun.\nwait: 600';

export async function measure(): Promise<Figure[]> {
  process.env.PATH = withStandInAgents(process.env.PATH);
  delete process.env.CODEX_HOME;
  delete process.env.CLAUDE_CONFIG_DIR;
  return withStandIn(async (standIn) => {
    await mkdir(join(homedir(), 'shop'));
    const cwd = await realpath(join(homedir(), 'shop'));
    const project = await standIn.seed('projects', { name: 'shop', local_paths: [cwd] });
    await writeWorkspaceBinding(cwd, { account_id: standIn.demo.accountId, project_id: project.id });
    const started = await Engine.start(
      { notifySink: () => {}, enableNativeAgent: true, remoteControlSecrets: memoryVault() },
      { workspaces: buildWorkspaceServices, agent: buildAgentServices },
    );
    if (started.kind !== 'running') throw new Error('Another engine runs in this home.');
    try {
      const scene = { engine: started.engine, standIn, cwd };
      return [await firstWord(scene, 'codex'), await firstWord(scene, 'claude-code')];
    } finally {
      await started.engine.stop();
    }
  });
}

async function firstWord(
  { engine, standIn, cwd }: { engine: Engine; standIn: StandInControl; cwd: string },
  provider: CodingCliId,
): Promise<Figure> {
  const { handlers, approvals } = await (engine.services.agent as LocalAgentServices).load();
  const agent = {
    id: randomUUID(),
    name: provider,
    paused: false,
    maxConcurrentRuns: 1,
    execution: { kind: 'cli', provider },
  };
  await handlers['agent.local.save']({ cwd, agent, intentId: await approvals.createLocalIntent(cwd) });
  const { api } = await engine.nativeAgent.nativeIdentity(cwd);
  let requests = 0;

  const throughTheApp = async () => {
    const runId = randomUUID();
    const until = async (isReached: (status: RunStatus) => unknown) => {
      while (!isReached(await handlers['agent.status']({ cwd, runId }))) await sleep(5);
    };
    await standIn.clearRequests();
    const ms = await timed(async () => {
      await handlers['agent.local.start']({ cwd, agentId: agent.id, task: TASK, clientRequestId: runId });
      await until((status) => {
        if (!isUnderWay(status)) throw new Error(`The task ended: ${status.error}`);
        return status.text;
      });
    });
    requests = (await standIn.requests()).length;
    await handlers['agent.cancel']({ runId });
    await until((status) => !isUnderWay(status));
    return ms;
  };
  const bare = async () =>
    (await cliAlone(provider, cwd)) + requests * median(await repeat(9, () => timed(() => api.me())));

  const [value, reference] = await mediansInTurns(ROUNDS, throughTheApp, bare);
  return {
    name: `start of a ${provider} task, to its first word`,
    unit: 'ms',
    value,
    reference: { name: `the CLI's sign-in check and start, and ${requests} plain requests`, value: reference },
    aim: { times: 1.3 },
  };
}

/** With a tool server, since connecting to it belongs to the CLI's start. */
async function cliAlone(provider: CodingCliId, cwd: string): Promise<number> {
  const tools = await startTaskMemoryBridge({
    runId: 'alone',
    signal: new AbortController().signal,
    authorize: async () => {},
    log: console,
    tools: [
      {
        name: 'get_document',
        description: '',
        inputSchema: {},
        validate: (data) => ({ success: true, data }),
        execute: () => null,
      },
    ],
  });
  const spoke = Promise.withResolvers<void>();
  const began = performance.now();
  const session = await new AgentCliLocator().create({
    provider,
    cwd,
    selection: {},
    memoryServer: tools.connection,
    onThread: async () => {},
    onEvent: ({ kind }) => kind === 'assistant' && spoke.resolve(),
  });
  await Promise.all([session.send(TASK), spoke.promise]);
  const ms = performance.now() - began;
  await Promise.all([session.close(), tools.close()]);
  return ms;
}
