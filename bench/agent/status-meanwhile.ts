/** How long the control socket waits while the engine, in a process of its own, runs a task with 1 MB of context. */
import { randomUUID } from 'node:crypto';
import { mkdir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isUnderWay } from '@tarrowind/core/agent/service/run/run.ts';
import { type SpawnedEngine, spawnEngine } from '@tarrowind/core/agent/testing/spawn-engine.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { Figure } from '../figure.ts';
import { fiveRuns, median } from '../measuring/samples.ts';
import { idleStatusTimes, statusTimesDuring } from '../measuring/status-latency.ts';

const POLL_MS = 200;
/**
 * Nineteen lines with queries 0 to 18. With a closing turn that calls no tool, they fill the
 * `maxTurns` of 20 set in `runTask`.
 */
const SEARCHES = Array.from({ length: 19 }, (_, turn) => `tool: vextal_search {"query":"${turn}"}`).join('\n');

/**
 * Measures the engine at rest first, then under two loads, one after the other, since the array
 * awaits its entries in order. Each figure takes five whole tasks, so one call runs ten.
 */
export async function statusMeanwhile(standIn: StandInControl, baseUrl: string): Promise<Figure[]> {
  const cwd = await folderWithRules(standIn);
  const engine = await spawnEngine({ secrets: [] });
  try {
    // The same id is approved here and named in the models of `runTask`, which ties each run to
    // this endpoint.
    const endpointId = randomUUID();
    const endpoint = { id: endpointId, name: 'Plays', baseUrl, protocol: 'openai-chat', kind: 'openai-compatible' };
    const approval = { cwd, endpoint: { ...endpoint, auth: 'none', privateNetwork: true } };
    await engine.request('agent.endpoint.approve', approval, 'localIntentId');

    // Each run counts by its slowest answer, and the median is taken of those five. Slowest
    // answers of 3, 9, 4, 5 and 4 ms give 4, so one outlier does not set the reference.
    const idle = median(await fiveRuns(async () => Math.max(...(await idleStatusTimes()))));
    const slowestDuring = async (name: string, play: string, task: string): Promise<Figure> => ({
      name: `slowest status.get beside ${name}`,
      runsMs: await fiveRuns(async () =>
        Math.max(...(await statusTimesDuring(() => runTask(engine, { cwd, task, endpointId, play })))),
      ),
      reference: { name: 'at rest', value: idle },
      aim: { ms: 50 },
    });
    return [
      await slowestDuring('a task’s 20,000 pieces', 'writes-a-book', 'Write.'),
      await slowestDuring('a task’s 20 turns', 'follows-the-task', SEARCHES),
    ];
  } finally {
    await engine.kill();
  }
}

/**
 * Must run once per home: `mkdir` without `recursive` fails if the folder exists.
 */
async function folderWithRules(standIn: StandInControl): Promise<string> {
  await mkdir(join(homedir(), 'shop'));
  // The project, the binding and the tasks all use this one resolved path, so a symbolic link in
  // the home's path cannot make them differ.
  const cwd = await realpath(join(homedir(), 'shop'));
  const { id: project_id, account_id } = await standIn.seed('projects', { name: 'shop', local_paths: [cwd] });
  await writeWorkspaceBinding(cwd, { account_id, project_id });
  for (let rule = 0; rule < 20; rule++) {
    // A line is 51 bytes for rules 0 to 9 and 52 for 10 to 19, so the twenty bodies come to
    // 1,030,000 bytes. At four bytes a token that is 257,500, just above the 250,000 that
    // `runTask` demands: shorter or fewer rules would make it throw.
    const body = `Rule ${rule} holds for all that is written here, always.\n`.repeat(1000);
    await standIn.seed('documents', { project_id, kind: 'decision', title: `Rule ${rule}`, body, required: true });
  }
  return cwd;
}

async function runTask(
  engine: SpawnedEngine,
  { cwd, task, endpointId, play }: Record<'cwd' | 'task' | 'endpointId' | 'play', string>,
): Promise<void> {
  const prices = { inputUsdPerMillion: 0, outputUsdPerMillion: 0 };
  const model = { provider: 'endpoint', protocol: 'openai-chat', model: play, maxOutputTokens: 65_536, ...prices };
  // With both prices at 0 the cost stays 0 whatever the token count.
  const budget = { maxTurns: 20, maxTokens: 100_000_000, maxCostUsd: 0 };
  const run = await engine.request<object>('agent.start', { cwd, task, models: [{ endpointId, model }], budget });
  for (;;) {
    await sleep(POLL_MS);
    const status = await engine.request<RunStatus>('agent.status', { cwd, ...run });
    if (isUnderWay(status)) continue;
    // The stand-in counts a token for four bytes.
    if (status.state === 'completed' && status.results[0]!.inputTokens! > 250_000) return;
    // Also reached by a completed run whose first result had too few input tokens, since a light
    // task would make the status times look better than they are.
    throw new Error(`The task was no full load: it ended ${status.state}. ${status.error ?? ''}`);
  }
}
