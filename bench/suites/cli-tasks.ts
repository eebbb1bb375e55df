/** What the app adds between a request to start a task and the coding CLI's first word. */
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { AgentCliLocator } from '@tarrowind/core/agent/cli/locator/locator.ts';
import { startTaskMemoryBridge } from '@tarrowind/core/agent/cli/task-memory/bridge.ts';
import { isUnderWay } from '@tarrowind/core/agent/service/run/run.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import type { Figure } from '../figure.ts';
import { median, mediansInTurns, repeat, timed } from '../measuring/samples.ts';
import { type AgentScene, withAgent } from '../with-agent.ts';
import { withStandIn } from '../with-stand-in.ts';

/**
 * Passed to mediansInTurns as the number of turns for each side.
 */
const ROUNDS = 7;
/**
 * Both sides are given this same text: the app as the task of its agent, the CLI alone as its
 * first message.
 */
const TASK = 'say: Begun.\nwait: 600';

export function measure(): Promise<Figure[]> {
  return withStandIn((standIn) =>
    withAgent(standIn, async (scene) => [await firstWord(scene, 'codex'), await firstWord(scene, 'claude-code')]),
  );
}

/**
 * The measured side starts a run through the engine's handlers. The reference opens a session
 * directly in this process and adds the price of as many plain requests as the app's road made.
 */
async function firstWord({ engine, service, standIn, cwd }: AgentScene, provider: CodingCliId): Promise<Figure> {
  const { handlers, approvals } = service;
  const agent = {
    id: randomUUID(),
    name: provider,
    paused: false,
    maxConcurrentRuns: 1,
    execution: { kind: 'cli', provider },
  };
  await handlers['agent.local.save']({ cwd, agent, intentId: await approvals.createLocalIntent(cwd) });
  const { api } = await engine.nativeAgent.nativeIdentity(cwd);
  // Written by each round of throughTheApp and read by bare and by the reference's name. A bare
  // round before any round of the app would multiply by 0 and leave the requests out.
  let requests = 0;

  const throughTheApp = async () => {
    const runId = randomUUID();
    // Asks every 5 ms, so a state is noticed up to one pause and one status call late. A throw
    // from isReached ends the wait.
    const until = async (isReached: (status: RunStatus) => unknown) => {
      while (!isReached(await handlers['agent.status']({ cwd, runId }))) await sleep(5);
    };
    await standIn.clearRequests();
    const ms = await timed(async () => {
      await handlers['agent.local.start']({ cwd, agentId: agent.id, task: TASK, clientRequestId: runId });
      // A run that ended before its first word would leave this waiting for ever, so it throws
      // instead. An empty text is falsy and keeps the wait going.
      await until((status) => {
        if (!isUnderWay(status)) throw new Error(`The task ended: ${status.error}`);
        return status.text;
      });
    });
    // Read before the cancel, so that nothing the cancel may ask of the service is counted.
    requests = (await standIn.requests()).length;
    await handlers['agent.cancel']({ runId });
    // The agent allows one run at a time, so the next round must not start while this one is still
    // under way.
    await until((status) => !isUnderWay(status));
    return ms;
  };
  // With 400 ms for the CLI alone, 6 requests and a median of 5 ms for one of them, the reference
  // is 400 + 6 * 5 = 430 ms.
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
  // Started before the clock, so the bridge's own start is not in the time, while the CLI's
  // connecting to it is.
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
  // A rejected send ends the wait at once, where the promise of the first word alone would stay
  // pending. The clock stops at the later of the two.
  await Promise.all([session.send(TASK), spoke.promise]);
  const ms = performance.now() - began;
  // Closing comes after the time was taken and is no part of it.
  await Promise.all([session.close(), tools.close()]);
  return ms;
}
