/** A run of 20 turns with 1 MB of context: the loop with its journal, beside the least that does the same. */
import { randomUUID } from 'node:crypto';
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import { mkdir, open, rename } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createProviderAdapter } from '@tarrowind/core/agent/providers/adapter.ts';
import { runAgentLoop } from '@tarrowind/core/agent/run-loop/run-agent-loop.ts';
import { CONTEXT, MODEL } from '@tarrowind/core/agent/run-loop/testing/scripted-run.ts';
import { AgentStore } from '@tarrowind/core/agent/store/agent-store.ts';
import { OperationJournal } from '@tarrowind/core/agent/store/operation-journal.ts';
import { memoryVault } from '@tarrowind/core/agent/testing/memory-vault.ts';
import { closeIdleConnections, serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import type { Figure } from '../figure.ts';
import { fiveRuns, median, mediansInTurns, timed } from '../measuring/samples.ts';
import { longestStall } from '../measuring/stalls.ts';

const TURNS = 20;
const PLAY = 'follows-the-task';
/**
 * One tool call for each turn but the last, which has to answer without one for the run to
 * complete at exactly `TURNS`.
 */
const TASK = Array.from({ length: TURNS - 1 }, (_, turn) => `tool: look {"at":${turn}}`).join('\n');
/**
 * 61 bytes a line, 1,037,000 in all. The two quotes and the line break each need a backslash in
 * JSON, so every request carries 64 bytes a line, or 1,088,000.
 */
const RULES = 'A rule of the project, in "quotes" and on a line of its own.\n'.repeat(17_000);
const LOOK = { name: 'look', description: 'Looks.', inputSchema: { type: 'object' } };

export async function twentyTurns(baseUrl: string): Promise<Figure[]> {
  const store = new AgentStore(join(homedir(), 'store'), memoryVault(), 'bench');
  await mkdir(join(homedir(), 'bare'));
  const [ours, bare] = [() => ourLoop(baseUrl, store), () => bareLoop(baseUrl, join(homedir(), 'bare'))];
  // Each side gives seven samples, taken alternately, and the fourth smallest is its value.
  // Connections and stalls are measured in later runs, so watching for them adds nothing to these
  // times.
  const [value, bareMs] = await mediansInTurns(
    7,
    () => timed(ours),
    () => timed(bare),
  );
  const name = 'the same requests and flushed writes';
  return [
    { name: '20 turns with 1 MB', unit: 'ms', value, reference: { name, value: bareMs }, aim: { times: 1.5 } },
    {
      name: 'its new connections',
      unit: 'requests',
      value: await connectionsOf(ours),
      reference: { name: 'one that is kept', value: 1 },
      aim: { times: 2 },
    },
    {
      name: 'its longest stall',
      runsMs: await fiveRuns(() => longestStall(ours)),
      reference: { name, value: median(await fiveRuns(() => longestStall(bare))) },
      aim: { ms: 25 },
    },
  ];
}

/**
 * Context, rules and permission are answered by stubs at once, which leaves the loop, the provider
 * adapter and the journal as the work being timed. Every run has its own id in the shared store.
 */
async function ourLoop(baseUrl: string, store: AgentStore): Promise<void> {
  const runId = randomUUID();
  const { status, turns, reason } = await runAgentLoop({
    runId,
    task: TASK,
    model: { ...MODEL, model: PLAY },
    budget: { maxTurns: TURNS, maxTokens: 100_000_000, maxCostUsd: 100 },
    provider: createProviderAdapter({ protocol: MODEL.protocol, endpoint: baseUrl, apiKey: '' }),
    tools: [{ ...LOOK, validate: (data) => ({ success: true, data }), execute: (data) => data }],
    resolve: async () => CONTEXT,
    render: () => RULES,
    permission: async () => true,
    journal: new OperationJournal(store, runId),
    report: async () => {},
    guard: async () => {},
  });
  // A run that stopped early would look fast, so anything but a full 20 turns is an error and not
  // a sample.
  if (status !== 'completed' || turns !== TURNS) throw new Error(`The run ended after ${turns} turns: ${reason}`);
}

/**
 * Does by hand what a turn needs: mark the call as pending, send it, store the reply, then do the
 * same for the tool. Turns 1 to 19 flush four writes and the last one two, 78 in all.
 */
async function bareLoop(baseUrl: string, folder: string): Promise<void> {
  const messages: object[] = [
    { role: 'system', content: RULES },
    { role: 'user', content: TASK },
  ];
  const tools = [{ type: 'function', function: { name: LOOK.name, parameters: LOOK.inputSchema } }];
  // Holds the `messages` array itself, so what a turn pushes is in the next request. The whole
  // history is serialised again on every turn.
  const request = {
    model: PLAY,
    messages,
    tools,
    max_tokens: 1000,
    stream: true,
    stream_options: { include_usage: true },
  };
  for (let turn = 1; turn <= TURNS; turn++) {
    const [callFile, toolFile] = [randomUUID(), randomUUID()];
    await writeFlushed(folder, callFile, 'pending');
    const reply = await serviceFetch(`${baseUrl}/chat/completions`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(request),
    });
    // Only data lines that open with a brace are parsed, which passes over the closing `[DONE]`.
    const events = [...(await reply.text()).matchAll(/^data: (\{.*)/gm)].map(([, json]) => JSON.parse(json!));
    // The event that reports usage has an empty `choices`, hence the fallback to an empty delta.
    const deltas = events.map((event) => event.choices[0]?.delta ?? {});
    const content = deltas.map((delta) => delta.content ?? '').join('');
    const pieces = deltas.flatMap((delta) => delta.tool_calls ?? []);
    await writeFlushed(folder, callFile, JSON.stringify({ content, pieces }));
    if (turn === TURNS) break;

    // The first piece has the call's id, and the arguments may be spread over several: `{"at"` and
    // `:0}` join to `{"at":0}`. All pieces are taken as one call, so a turn must not ask for two.
    const { id } = pieces[0];
    const input = pieces.map((piece) => piece.function.arguments ?? '').join('');
    await writeFlushed(folder, toolFile, 'pending');
    await writeFlushed(folder, toolFile, input);
    const call = { id, type: 'function', function: { name: LOOK.name, arguments: input } };
    messages.push(
      { role: 'assistant', content, tool_calls: [call] },
      { role: 'tool', content: input, tool_call_id: id },
    );
  }
}

/**
 * The text is synced before the rename, so the final name never points to half-written content.
 * The temporary name is fixed, so calls for one folder must follow one another, as `bareLoop`
 * awaits them.
 */
async function writeFlushed(folder: string, name: string, text: string): Promise<void> {
  const file = await open(join(folder, 'temporary'), 'w');
  await file.writeFile(text);
  await file.sync();
  await file.close();
  await rename(join(folder, 'temporary'), join(folder, name));
  // Syncing the folder makes the rename itself durable. `await using` closes the handle when the
  // function ends.
  await using entries = await open(folder, 'r');
  await entries.sync();
}

async function connectionsOf(work: () => Promise<void>): Promise<number> {
  let opened = 0;
  const count = () => void opened++;
  // A connection left open by an earlier run would be reused without being counted, so the count
  // starts from none.
  closeIdleConnections();
  subscribe('net.client.socket', count);
  await work();
  unsubscribe('net.client.socket', count);
  // Even a loop that keeps its connection has to open one, so zero means that the channel reported
  // nothing.
  if (opened === 0) throw new Error('No connection was seen, so they are not being counted.');
  return opened;
}
