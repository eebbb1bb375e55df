/*
 * Checks the edges of what a session reports: where text is cut, when words repeat, how lines are
 * split and which token counts can be told. Progress events land in an array in the order they are
 * reported, and the usage tests turn raw agent reports into receipts. One test starts real
 * processes to see which of them outlive a turn.
 */
import { spawn } from 'node:child_process';
import { Readable } from 'node:stream';
import { finished } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { FAMILY_VARIABLE } from '@tarrowind/shared/processes/process-family.ts';
import { stillRunning, uniqueSleep } from '@tarrowind/shared/testing/running-sleeps.ts';
import { expect, onTestFinished, test } from 'vitest';
import { AgentPrograms } from '../agent-programs.ts';
import { actionText } from '../approval-queue.ts';
import type { SessionEvent } from '../contract.ts';
import { SessionProgress } from '../events.ts';
import { readLines } from '../lines.ts';
import { addReportedModel, CodexUsageTracker, claudeTurnUsage, emptyUsageReceipt } from '../usage.ts';

function recording(maxEventChars?: number) {
  const events: SessionEvent[] = [];
  const onEvent = (event: SessionEvent) => void events.push(event);
  return { events, progress: new SessionProgress({ onEvent, ...(maxEventChars !== undefined && { maxEventChars }) }) };
}

// A cut must not split a character: 7,999 letters and an emoji of two UTF-16 units make 8,001, so
// a cut at 8,000 would leave half the emoji. NaN falls back to 8,000, zero is raised to 1, and a
// huge limit is lowered to 512,000.
test.each([
  [undefined, 'x'.repeat(8000), 8000, undefined],
  [undefined, `${'x'.repeat(7999)}😀`, 7999, true],
  [Number.NaN, 'x'.repeat(9000), 8000, true],
  [0, 'xy', 1, true],
  [10_000_000, 'x'.repeat(512_001), 512_000, true],
])('with a limit of %s, event %# is cut as it should be', (limit, text, length, truncated) => {
  const { events, progress } = recording(limit);
  progress.reportStatus(text);
  expect([events[0]!.text.length, events[0]!.truncated]).toEqual([length, truncated]);
});

test('the same words are reported once in a turn, unless they were cut', () => {
  const { events, progress } = recording();
  progress.beginTurn();
  // The second report is dropped as a repeat and the third is kept because it was cut, so three
  // reports give two events.
  for (const wasCut of [false, false, true]) progress.reportAssistant('Done.', { wasCut });
  progress.beginTurn();
  progress.reportAssistant('Done.');
  expect(events.map(({ truncated }) => truncated)).toEqual([undefined, true, undefined]);
});

test('what runs when a message goes out does not end with it, unless a failed turn has left it', async () => {
  const programs = new AgentPrograms();
  const progress = new SessionProgress({ onEvent() {}, programs });
  const [server, own] = [uniqueSleep(), uniqueSleep()];
  // With `exec` the command takes the shell's place, so killing the child reaches the command
  // itself.
  const start = async (command: string) => {
    const env = { ...process.env, [FAMILY_VARIABLE]: programs.family };
    const child = spawn('sh', ['-c', `exec ${command}`], { env });
    onTestFinished(() => void child.kill());
    await sleep(50);
  };
  progress.beginTurn();
  progress.endTurn('idle');
  // As if started in the very moment in which the turn ended.
  await start(server);
  progress.beginTurn();
  // This one starts inside the turn that fails, so it must still be ended after a further turn has
  // begun and failed.
  await start(own);
  progress.endTurn('error');
  progress.beginTurn();
  progress.endTurn('error');
  await programs.endUnfinished();
  expect(stillRunning(server, own)).toEqual([server]);
});

test('lines are whole however they arrive, and one that is too long costs only itself', async () => {
  // The first word takes seven bytes, and chunks of one byte split its ö and ß. The third line
  // fills the limit of ten bytes exactly, and the fourth has eleven.
  const bytes = Buffer.from('größe\r\n\n1234567890\n12345678901\nlast');
  for (const size of [1, 3, bytes.length]) {
    const chunks = Array.from({ length: Math.ceil(bytes.length / size) }, (_, n) =>
      bytes.subarray(n * size, n * size + size),
    );
    const stream = Readable.from(chunks);
    const lines: string[] = [];
    readLines(stream, { maxLineBytes: 10, onLine: (line) => lines.push(line), onLongLine: () => lines.push('(long)') });
    await finished(stream);
    expect(lines).toEqual(['größe', '', '1234567890', '(long)', 'last']);
  }
});

test('an action that is too long or too deep to show has no text', () => {
  expect(actionText('x'.repeat(63_998))).toHaveLength(64_000);
  expect(actionText('x'.repeat(63_999))).toBeUndefined();
  // These are only 40,000 brackets, so in compact form the length alone would not rule them out.
  expect(actionText(JSON.parse('['.repeat(20_000) + ']'.repeat(20_000)))).toBeUndefined();
});

test("a Codex turn's usage is the thread's growth since the turn's first call began", () => {
  const tracker = new CodexUsageTracker();
  const side = (inputTokens: number, outputTokens: number, cachedInputTokens?: number) => ({
    inputTokens,
    outputTokens,
    cachedInputTokens,
    reasoningOutputTokens: 1,
  });
  // The first call sets the baseline: 1100 - 100 = 1000 input and 110 - 10 = 100 output. Its
  // cached count would be 5 - 6, below zero, so it is null and stays unknown for the whole turn.
  tracker.update(side(1100, 110, 5), side(100, 10, 6));
  // A last call without output tokens empties the receipt but leaves the baseline, so the next
  // update still gives 1600 - 1000 = 600.
  tracker.update(side(1300, 130, 50), { inputTokens: 200 });
  expect(tracker.receipt()).toEqual(emptyUsageReceipt());
  tracker.update(side(1600, 160, 90), side(300, 30, 40));
  expect(tracker.receipt()).toMatchObject({
    source: 'codex-thread-delta',
    inputTokens: 600,
    outputTokens: 60,
    cachedInputTokens: null,
    cacheWriteInputTokens: null,
    reasoningTokens: 1,
  });
});

// The three tokens written to the cache count too: 100 + 20 + 3 = 123. One part that is missing,
// or a sum beyond the largest count, makes the input null but leaves the other counts.
test.each([
  [100, 20, 123],
  [2_147_483_647, 20, null],
  [100, undefined, null],
  [1.5, 20, null],
])("Claude Code's input of %s fresh and %s cached tokens counts as %s", (fresh, read, inputTokens) => {
  const usage = {
    input_tokens: fresh,
    cache_read_input_tokens: read,
    cache_creation_input_tokens: 3,
    output_tokens: 9,
  };
  expect(claudeTurnUsage(usage)).toMatchObject({ inputTokens, outputTokens: 9, cacheWriteInputTokens: 3 });
});

test('at most twenty models are listed, and only by plain names', () => {
  const models = new Set<string>();
  const names = Array.from({ length: 21 }, (_, n) => `model-${n}[1m]`);
  // The first four are refused, the long one for exceeding 200 characters, and take up none of the
  // twenty places.
  for (const name of ['<synthetic>', 'a b', 'x'.repeat(201), 7, ...names]) addReportedModel(models, name);
  expect([...models]).toEqual(names.slice(0, 20));
});
