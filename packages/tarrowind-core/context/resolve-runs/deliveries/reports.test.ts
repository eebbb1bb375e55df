/*
 * Checks how delivery reports are made, sent, retried and dropped. The first tests go through the
 * coordinator of scripted runs, from a hook's words to the body that the service receives. The
 * others give DeliveryReports hand-made runs under a fake clock, where the run's own API function
 * decides whether a send succeeds. Those runs have their reports pending from the start, so one
 * call of queueDeliveryFlush sets off the whole chain of sends and retries.
 */
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { expect, test, vi } from 'vitest';
import type { ApiClient } from '../../../engine/api/client.ts';
import { VextalApiError } from '../../../engine/api/errors.ts';
import { reply } from '../../../engine/api/testing/recording-service.ts';
import { makeRun } from '../run.ts';
import type { RunStorage } from '../storage/run-storage.ts';
import { scriptedRuns } from '../testing/scripted-runs.ts';
import { parseDeliveryReports } from './records.ts';
import { DeliveryReports } from './reports.ts';

test('a report says what the hook said, once for each claim', async () => {
  const runs = await scriptedRuns();
  const { ref } = await runs.finished();
  const report = (members: object) => runs.coordinator.reportDelivery({ ...ref, ...members });
  const said = {
    hook_trusted: true,
    canary_cohort: '',
    fallback_path: 'direct',
    output_bytes: 9.9,
    hook_latency_ms: 5.5,
  };
  // Sizes and times are rounded down, so 9.9 bytes become 9 and 5.5 ms become 5. The phase decides
  // that the bytes are filed as full_output_bytes.
  expect(await report({ ...said, phase: 'full', outcome: 'inline_full', visible_document_ids: ['a', 'a'] })).toBe(true);
  expect(await report({ phase: 'hot', outcome: 'inline_hot' })).toBe(false);
  expect(await report({ outcome: 'delivered' })).toBe(false);
  // Without a phase this is a claim of its own, so it is accepted after the full one, and its byte
  // count has no field to go to. The negative latency becomes 0.
  expect(await report({ outcome: 'pending', output_bytes: 3, hook_latency_ms: -1, output_capped: true })).toBe(true);
  expect(await report({ outcome: 'pending' })).toBe(false);

  const turn = { turn_id: 't1', session_id: 's1' };
  const flags = { hook_trusted: false, tarrowind_used: false };
  await expect.poll(runs.reports).toEqual([
    {
      ...turn,
      outcome: 'inline_full',
      latency_ms: 5,
      visible_document_ids: ['a'],
      detail: { ...flags, hook_trusted: true, fallback_path: 'direct', full_output_bytes: 9, client_elapsed_ms: 5 },
    },
    {
      ...turn,
      outcome: 'pending',
      latency_ms: 0,
      visible_document_ids: [],
      detail: { ...flags, client_elapsed_ms: 0, output_capped: true },
    },
  ]);
});

// The 503 leaves the report pending with a wait of one second. Moving the clock on by a minute
// makes it due when the run is loaded again.
test('a report that the stop left unsent goes out when its run comes back', async () => {
  const runs = await scriptedRuns();
  const { ref } = await runs.finished();
  runs.answers.report = reply(503);
  await runs.deliver(ref, 'hot');
  await runs.restart();
  runs.answers.report = reply(200);
  // Counted after the failed sends, so that the slice below shows only what goes out after the
  // restart.
  const sent = runs.reports().length;
  vi.setSystemTime(Date.now() + 60_000);
  await runs.start();
  await expect.poll(() => runs.reports().slice(sent)).toMatchObject([{ outcome: 'inline_hot' }]);
});

type Send = (resolveId: string, report: { outcome: string }) => Promise<void>;

/**
 * Reading the reports with parseDeliveryReports fills in 0 for the attempts and the next attempt,
 * so the first is due at once. The id matters too: only 'phase:hot' can have a conflict treated as
 * too early.
 */
function pendingRun(resolve_id: string, phases: string[], reportResolveV2Delivery: Send) {
  const pending_delivery_reports = parseDeliveryReports(
    phases.map((phase) => ({ id: `phase:${phase}`, outcome: `inline_${phase}`, latency_ms: 1 })),
  );
  return makeRun(
    {
      identity: { resolve_id, turn_id: 't', host: 'h' },
      request_hash: '',
      expires_at: 1,
      pending_delivery_reports,
    },
    { task: 'task' },
    { accountId: 'own', projectId: null, api: { reportResolveV2Delivery } as unknown as ApiClient },
  );
}

/**
 * The clock starts at 0, so Date.now() / 1000 is the number of seconds since the test began.
 */
function startReports() {
  vi.useFakeTimers({ now: 0 });
  return new DeliveryReports(recordingLogger(), { queuePersist: async () => true } as unknown as RunStorage);
}

/** A run with the reports of both phases pending, under a test clock. `sent` is each outcome with its second. */
function pendingReports(statuses: number[]) {
  const reports = startReports();
  const sent: string[] = [];
  const run = pendingRun('r', ['hot', 'full'], async (_id, { outcome }) => {
    sent.push(`${outcome} ${Date.now() / 1000}`);
    // Each send uses up one status. When the list is empty, sends succeed.
    const status = statuses.shift();
    if (status) throw new VextalApiError('refused', status);
  });
  reports.queueDeliveryFlush(run);
  return { sent, run, reports };
}

// Eight failures give waits of 1, 2, 4, 8, 16, 32, 60 and 60 seconds. The seventh would be 64 but
// is capped. The ninth try succeeds at 183, and the full report follows in the same second.
test('a failing report is tried ever more rarely, and holds back the next', async () => {
  const { sent, run, reports } = pendingReports([503, 408, 429, 500, 500, 500, 500, 500]);
  await vi.advanceTimersByTimeAsync(500);
  // Half a second in, the report is not due and the timer is already set, so this second call must
  // add no send.
  reports.queueDeliveryFlush(run);
  await vi.runAllTimersAsync();
  const tries = [0, 1, 3, 7, 15, 31, 63, 123, 183].map((second) => `inline_hot ${second}`);
  expect(sent).toEqual([...tries, 'inline_full 183']);
});

test('a refused report is dropped; a conflict only once the run had ended before it left', async () => {
  const refused = pendingReports([422, 409]);
  await vi.runAllTimersAsync();
  expect(refused.sent).toEqual(['inline_hot 0', 'inline_full 0']);

  // The first send starts inside pendingReports, before the run gets its full phase, so its 409
  // may mean too early and is retried. By second 1 the run has ended, and the same answer drops
  // the report.
  const early = pendingReports([409, 409]);
  early.run.full = {} as never;
  await vi.runAllTimersAsync();
  expect(early.sent).toEqual(['inline_hot 0', 'inline_hot 1', 'inline_full 1']);
});

// Each run fails at once when queued and then joins the waiting ones, which share a single timer.
// With all waits grown to a minute, that makes 60 tries in an hour, however many runs there are.
test('after a day without the service one report a minute looks for it; once it is back, all are sent', async () => {
  const reports = startReports();
  let [isAway, tries] = [true, 0];
  const taken: string[] = [];
  const send: Send = async (id, { outcome }) => {
    tries++;
    if (isAway || id === 'refused for ever') throw new VextalApiError('refused', 503);
    taken.push(`${id} ${outcome}`);
  };
  const ids = ['refused for ever', ...Array.from({ length: 100 }, (_, turn) => `turn ${turn}`)];
  for (const id of ids) {
    reports.queueDeliveryFlush(pendingRun(id, ['hot', 'full'], send));
    await vi.advanceTimersByTimeAsync(5 * 60_000);
  }
  tries = 0;
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(tries).toBe(60);

  // After a success the run's next report, and then the next waiting run, go out without a timer.
  // That is how 200 reports fit into two minutes, even with one run that keeps failing.
  isAway = false;
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  expect(taken.sort()).toEqual(
    ids
      .slice(1)
      .flatMap((id) => [`${id} inline_full`, `${id} inline_hot`])
      .sort(),
  );
});

// The stop waits for the send on its way. Its 503 would normally bring a retry after a second, but
// queueing does nothing once stopped.
test('nothing is sent after the stop', async () => {
  const { sent, reports } = pendingReports([503]);
  await reports.stop();
  await vi.runAllTimersAsync();
  expect(sent).toEqual(['inline_hot 0']);
});
