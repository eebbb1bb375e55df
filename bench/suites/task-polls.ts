/** What the Agents screen costs: its first request, its list every other second, and its polls of a running task. */
import { AsyncLocalStorage, createHook } from 'node:async_hooks';
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { MAX_INDEXED_RUNS, RUN_INDEX } from '@tarrowind/core/agent/service/records/run-index.ts';
import { isUnderWay, runKey, type SavedRun } from '@tarrowind/core/agent/service/run/run.ts';
import { AgentStore } from '@tarrowind/core/agent/store/agent-store.ts';
import { spawnEngine } from '@tarrowind/core/agent/testing/spawn-engine.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import type { Figure } from '../figure.ts';
import { fiveRuns, median, mediansInTurns, repeat, timed } from '../measuring/samples.ts';
import { idleStatusTimes, statusTimesDuring } from '../measuring/status-latency.ts';
import { type AgentScene, withAgent } from '../with-agent.ts';
import { withModelServer } from '../with-model-server.ts';
import { withStandIn } from '../with-stand-in.ts';

const POLLS = 100;
const RUN_BYTES = 200_000;
/**
 * The closing wait keeps the task under way while it is polled. The two searches come first, so
 * that there are recorded turns to wait for.
 */
const TASK = 'tool: vextal_search {"query":"a"}\ntool: vextal_search {"query":"b"}\nsay: Begun.\nwait: 600';

export function measure(): Promise<Figure[]> {
  // The parts are awaited in order, so the engines started for the first request are gone before
  // the agent's scene opens.
  return withStandIn(async (standIn) => [
    await firstRequest(),
    ...(await withAgent(standIn, async (scene) => {
      const cliAgent = await saveAgent(scene, { execution: { kind: 'cli', provider: 'claude-code' } });
      return [
        ...(await listing(scene, cliAgent)),
        await polling(scene, cliAgent, 'a CLI’s', ({ text }) => text),
        await withModelServer(async (url) =>
          polling(
            scene,
            await saveModelAgent(scene, `${url}/v1`),
            'a model’s',
            (status) => status.budgetProgress?.recordedTurns === 2,
          ),
        ),
      ];
    })),
  ]);
}

async function firstRequest(): Promise<Figure> {
  // Filled, as the app's is after its first use. Node writes it at a process's orderly end.
  process.env.NODE_COMPILE_CACHE = join(homedir(), 'compile-cache');
  execFileSync(process.execPath, [
    fileURLToPath(import.meta.resolve('@tarrowind/core/agent/service/on-the-engine.ts')),
  ]);
  // Gathers one value from each of the five engines. It is complete when the reference below reads
  // it, because runsMs is evaluated before it.
  const idle: number[] = [];
  const slowest = async () => {
    // Each run needs a new engine, as the agent is loaded only once in the life of a process.
    const engine = await spawnEngine({ secrets: [] });
    try {
      idle.push(Math.max(...(await idleStatusTimes())));
      // It is refused, but only once the service is there to do so.
      const request = () => engine.request('agent.cancel', {}).catch(() => {});
      return Math.max(...(await statusTimesDuring(request)));
    } finally {
      await engine.kill();
    }
  };
  return {
    name: 'slowest status.get while the first request loads the agent',
    runsMs: await fiveRuns(slowest),
    reference: { name: 'at rest', value: median(idle) },
    aim: { ms: 50 },
  };
}

async function listing(scene: AgentScene, agentId: string): Promise<Figure[]> {
  const { engine, service, vault, cwd } = scene;
  const { accountId, subject } = await engine.nativeAgent.nativeIdentity(cwd);
  // Opens the agent's records directly, under the identity that the engine reports, so a hundred
  // runs need not be played. The check in lists proves that the service sees what is written here.
  const store = new AgentStore(userConfigPath('native-agent'), vault, `${accountId}:${subject}`);
  // One real run is played to its end and serves as the pattern for the saved ones, which differ
  // in their id and their long text.
  const { id } = await startUntil(scene, agentId, 'say: Done.', (status) => !isUnderWay(status));
  const run = (await store.read<SavedRun>(runKey(id)))!;
  const ids = Array.from({ length: MAX_INDEXED_RUNS }, () => randomUUID());
  for (const id of ids)
    await store.write(runKey(id), { ...run, snapshot: { ...run.snapshot, id, text: 'a'.repeat(RUN_BYTES) } });

  const lists = async (index: string[], times: number) => {
    // Only the index changes between the two cases, while the saved runs stay on disk. It is
    // written before the timing starts, so its cost is not counted.
    await store.write(RUN_INDEX, index);
    return repeat(times, () =>
      timed(async () => {
        const { agents } = await service.handlers['agent.local.list']({ cwd });
        // At most five recent tasks are expected: a full index gives 5 and an empty one 0. A list
        // that left the runs out would be fast for the wrong reason.
        if (agents[0]?.recentTasks.length !== Math.min(index.length, 5)) throw new Error('The runs are not listed.');
      }),
    );
  };
  // An empty list goes first and is thrown away, so that the next figure shows the first reading
  // of the runs and not the general start-up of the handler.
  await lists([], 1);
  const first = median(await lists(ids, 1));
  // Each of the nine turns takes nine lists with the full index and nine with the empty one.
  const [value, withNone] = await mediansInTurns(
    9,
    () => lists(ids, 9),
    () => lists([], 9),
  );
  const reference = { name: 'with none', value: withNone };
  return [
    { name: 'list of agents with 100 saved runs of 200 KB', unit: 'ms', value, reference, aim: { times: 2 } },
    { name: 'the first such list after a start', unit: 'ms', value: first, reference },
  ];
}

async function polling(
  scene: AgentScene,
  agentId: string,
  whose: string,
  isAtWork: (status: RunStatus) => unknown,
): Promise<Figure> {
  const {
    service: { handlers },
    cwd,
  } = scene;
  const { id: runId } = await startUntil(scene, agentId, TASK, isAtWork);
  const poll = () => handlers['agent.status']({ cwd, runId });
  // The sum over all the polls, not a mean, so even a single file access in one of them misses the
  // aim of zero.
  const value = await effectsOf(() => repeat(POLLS, poll));
  // If the task is still under way now, it was so during all the counted polls.
  if (!isUnderWay(await poll())) throw new Error('The task ended too early.');
  await handlers['agent.cancel']({ runId });
  // Cancelling does not end the task at once. The reference, taken below, is meant for an ended
  // task, and the agent must be free for whatever follows.
  while (isUnderWay(await poll())) await sleep(20);
  return {
    name: `file accesses and processes of ${POLLS} polls of ${whose} running task`,
    unit: 'requests',
    value,
    reference: { name: 'of one, once it has ended', value: await effectsOf(poll) },
    aim: { times: 0 },
  };
}

/** Counts only what the work itself sets off, and not what the task does meanwhile. */
async function effectsOf(work: () => Promise<unknown>): Promise<number> {
  // The mark travels with the asynchronous calls that start inside the work. Those of the running
  // task began elsewhere and do not carry it.
  const inside = new AsyncLocalStorage<true>();
  let count = 0;
  const hook = createHook({
    init(_, type) {
      // The prefix takes in both kinds of file request in Node, FSREQCALLBACK and FSREQPROMISE,
      // and PROCESSWRAP stands for a child process.
      if (inside.getStore() && /^(FSREQ|PROCESSWRAP)/.test(type)) count += 1;
    },
  }).enable();
  // The hook watches the whole process, so it is switched off even when the work fails.
  await inside.run(true, work).finally(() => hook.disable());
  return count;
}

async function startUntil(
  { service: { handlers }, cwd }: AgentScene,
  agentId: string,
  task: string,
  isReached: (status: RunStatus) => unknown,
): Promise<RunStatus> {
  const { runId } = await handlers['agent.local.start']({ cwd, agentId, task, clientRequestId: randomUUID() });
  for (;;) {
    const status = await handlers['agent.status']({ cwd, runId });
    // Asked before the check for an ended task, because the end may be the very state awaited, as
    // in listing. The other way round, that call would throw.
    if (isReached(status)) return status;
    if (!isUnderWay(status)) throw new Error(`The task ended: ${status.error}`);
    await sleep(20);
  }
}

async function saveAgent({ service, cwd }: AgentScene, runsOn: object): Promise<string> {
  // The given fields are spread last: they say what the agent runs on and would win over a default
  // of the same name.
  const agent = { id: randomUUID(), name: 'Helper', paused: false, maxConcurrentRuns: 1, ...runsOn };
  await service.handlers['agent.local.save']({ cwd, agent, intentId: await service.approvals.createLocalIntent(cwd) });
  return agent.id;
}

async function saveModelAgent(scene: AgentScene, baseUrl: string): Promise<string> {
  const {
    service: { handlers, approvals },
    cwd,
  } = scene;
  // One id ties together the approved endpoint, the preferred model and the agent saved at the
  // end.
  const defaultModel = { endpointId: randomUUID(), model: 'follows-the-task' };
  const { endpointId } = defaultModel;
  const protocol = 'openai-chat';
  const endpoint = {
    id: endpointId,
    name: 'Plays',
    baseUrl,
    protocol,
    kind: 'openai-compatible',
    auth: 'none',
    privateNetwork: true,
  };
  // The endpoint is approved before the preference and the agent refer to its id.
  await handlers['agent.endpoint.approve']({ cwd, endpoint, localIntentId: await approvals.createLocalIntent(cwd) });
  // With prices of zero the task costs nothing, so it stays within a budget whose highest cost is
  // zero.
  const prices = { inputUsdPerMillion: 0, outputUsdPerMillion: 0 };
  const model = { provider: 'endpoint', protocol, ...defaultModel, maxOutputTokens: 1000, ...prices };
  const budget = { maxTurns: 20, maxTokens: 1_000_000, maxCostUsd: 0 };
  await handlers['agent.preferences.set']({ cwd, preference: { endpointId, model, budget, localOnly: false } });
  return saveAgent(scene, { defaultModel });
}
