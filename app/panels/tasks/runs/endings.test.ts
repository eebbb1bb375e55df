import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { startModelAgent } from '@tarrowind/core/agent/service/testing/start-model-agent.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { contextFailures } from '@tarrowind/shared/failures/task-context.ts';
import { nativeCodeMessages, taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { expect, test } from 'vitest';
import { openTasks } from '../testing/open-tasks.ts';
import { builder, idOf, statusOf } from '../testing/records.ts';
import { workspaceHost } from '../testing/workspace-host.ts';

const NOTE = 'tool: write_memory {"title":"Tides","content":"They turn twice a day."}';

test('the screen tells why a task ended, whatever the words in the names of its folders', async () => {
  // The folder name holds words that also occur in failure messages. Code that guessed a cause by
  // searching an error's text, paths included, could be misled by them. It is set before the
  // agents start, so that they run with it.
  process.env.HOME = join(temporaryFolder(), 'network lock catalog');
  mkdirSync(process.env.HOME);
  const { claude } = standInAgents();
  const agent = await startModelAgent({ settings: { checkFreshMs: 0 } });
  const { standIn, models, request, intent, handlers, saveCliAgent, startTask, startRun, ended } = agent;
  const helper = await agent.agentPlaying('follows-the-task', { agent: { memoryMode: 'read-write' } });
  const coder = await saveCliAgent('claude-code');

  async function withoutKey() {
    // Connects an endpoint that wants a bearer key without giving one here, which is what the run
    // then fails on.
    const endpointId = await agent.connect(models.endpoint('openai-chat', { auth: 'bearer' }));
    return startRun({ models: [{ endpointId, model: models.model('says-hello', 'openai-chat', { endpointId }) }] });
  }
  async function withAnotherConnection() {
    agent.commit({ 'tides.md': 'They turn twice a day.' });
    const runId = await startTask(helper, 'run: true');
    // The connection may change only once the run is under way, and a waiting approval holds it
    // still at a known point.
    await agent.statusWhen(runId, ({ approval }) => approval);
    // Keeps the endpoint's id, so that the approval below changes the connection in use instead of
    // adding another.
    const { models: _, ...endpoint } = models.endpoint('openai-chat', { id: helper.defaultModel!.endpointId });
    const elsewhere = { ...endpoint, baseUrl: 'http://127.0.0.1:9/v1' };
    await request('agent.endpoint.approve', { endpoint: elsewhere, localIntentId: await intent() });
    // Answering lets the held run go on and meet the changed connection. Denying is enough, as the
    // command itself does not matter.
    await agent.answer(runId, 'deny');
    return runId;
  }
  async function withRefusedUsage() {
    // The context's receipt and the turn pass.
    await standIn.fault({ path: '/agent/native/sessions/*', delayMs: 0, times: 2 });
    // The fault before this one delays by nothing and uses up two matching requests, so the
    // refusal falls on the third. In the other order the first request would be refused.
    await standIn.fault({ path: '/agent/native/sessions/*', status: 422, times: 1 });
    return startTask(helper, 'say: Done.');
  }
  async function withLostNote() {
    await standIn.fault({ method: 'POST', path: '/documents', status: 500 });
    const runId = await startTask(helper, NOTE);
    // The fault has no limit on its uses. It must hold until the run has ended, or the note could
    // still be saved, and be cleared before the next run starts.
    await ended(runId);
    await standIn.clearFaults();
    return runId;
  }
  async function withoutStart() {
    claude.fault('-p', { stdout: 'Segmentation fault', exitCode: 139 });
    return startTask(coder, 'say: Done.');
  }
  async function stopped() {
    const runId = await startTask(helper, 'say: Begun.\nwait: 600');
    // Waits for the first text, so that the cancel hits a turn that is under way and not one still
    // starting.
    await agent.statusWhen(runId, ({ text }) => text);
    await handlers['agent.cancel']({ runId });
    return runId;
  }

  // withoutStart stands in it twice on purpose: with a turn after it the card advises continuing
  // the conversation, and as the last turn it advises a new task.
  const ends: [() => Promise<string>, Sentence | undefined][] = [
    [withoutKey, nativeCodeMessages.NATIVE_KEY_MISSING],
    [withRefusedUsage, contextFailures.usageUnconfirmed.of({ details: ' (HTTP 422)' })],
    [withLostNote, taskFailures.notesUnsaved],
    [withoutStart, nativeCodeMessages.NATIVE_CLI_FAILED],
    [stopped, undefined],
    [withAnotherConnection, nativeCodeMessages.NATIVE_CONNECTION_CHANGED],
    [withoutStart, nativeCodeMessages.NATIVE_CLI_FAILED],
  ];
  // As the turns of one conversation, all are on the screen at once.
  const world = workspaceHost();
  for (const [place, [end]] of ends.entries()) {
    // Awaited within the loop, so that one run has ended before the next sets its faults.
    const { state, error, stopCause, recovery, localTask } = await ended(await end());
    const status = statusOf(idOf(place), {
      state,
      ...(error && { error }),
      ...(stopCause && { stopCause }),
      ...(recovery && { recovery }),
    });
    status.localTask!.canContinue = localTask?.canContinue === true;
    // Links each turn to the one before it; the first has none.
    if (place > 0) status.localTask!.continueFromRunId = idOf(place - 1);
    world.statuses.set(status.id, status);
  }
  world.storeView(builder, { selectedRunId: idOf(ends.length - 1) });
  const { card } = await openTasks(world);
  // Gives one entry for each card, undefined where there is no alert, so a missing sentence cannot
  // shift the others. The stopped run is expected to give undefined.
  const alerts = () =>
    card.evaluateAll((cards) => cards.map((one) => one.querySelector('[role=alert]')?.textContent ?? undefined));
  await expect.poll(alerts).toEqual(ends.map(([, sentence]) => sentence));
  // Cards without a recovery have no such line, so these three come from only some of the turns,
  // in their order.
  const furtherNotes = await card.locator('p.muted.selectable').allTextContents();
  expect(furtherNotes).toEqual([
    expect.stringMatching(/^Resume checks/),
    expect.stringMatching(/was not started.* continue the conversation/),
    expect.stringMatching(/was not started.* start a new task/),
  ]);
});
