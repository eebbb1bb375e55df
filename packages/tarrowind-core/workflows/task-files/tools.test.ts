/*
 * Runs the two task tools against a temporary store, with a scope whose authorization and stop
 * signal each test controls. Files go in through the tool as a model would send them and are read
 * back through `files()`, so both the tool's answer and the stored record are checked. Pages go in
 * as relay messages and come out through the reading tool, with fake timers where waiting and
 * ageing matter.
 */
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { id, idOf } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { RelayMessage } from '../../devices/sealed/envelope.ts';
import { callerOf, temporaryStore } from '../testing/call-tools.ts';
import { TaskFileTools } from './tools.ts';

const IDS = { accountId: idOf(1), projectId: idOf(2), runId: idOf(3), handoffId: idOf(4), stepId: 'review' };
const PHONE = { accountId: IDS.accountId, deviceId: idOf(5), epoch: 1, publicKey: 'key' };
const WORK_PAGE = `${buildSettings.webAppUrl}/app/${IDS.accountId}/projects/${IDS.projectId}/work`;

/**
 * Each call has its own store, stop and authorization, so tests share no files. `give` pads the
 * title with spaces on purpose, to show that it is stored trimmed.
 */
function connected() {
  const [persistence, stop, authorize] = [temporaryStore(), new AbortController(), vi.fn(async () => {})];
  const scope = { ...IDS, peer: PHONE, persistence, signal: stop.signal, authorize };
  const task = new TaskFileTools(scope);
  const call = callerOf(task.tools());
  const give = (content: string, operationId: string, name = 'report.md') =>
    call('return_workflow_file', { name, title: ' Report ', content }, { operationId });
  return { scope, task, stop, call, give };
}

describe('returned files', () => {
  test('the same operation returns one file, and never another in its place', async () => {
    const { task, give } = connected();
    // Both calls start together with one operation id, so the second must wait for the first and
    // then find its file.
    const [first, again] = await Promise.all([give('Grüße', 'one'), give('Grüße', 'one')]);
    const facts = { id: first.id, name: 'report.md', sha256: sha256Hex('Grüße'), bytes: 7 };
    expect(again).toEqual({ ...facts, delivery: 'encrypted_result' });
    await expect(give('Other', 'one')).rejects.toThrow('Conflicting task file');
    expect(await task.files()).toEqual([{ ...facts, title: 'Report', content: 'Grüße' }]);
  });

  // The first content in each list is the one to be refused, and the rest are given before it.
  // Four files of 'x' fill the count, two of 6000 bytes leave too little room for a third, and the
  // escapes fail alone, with nothing stored before them.
  test.each([
    ['a fifth file', Array(5).fill('x'), 'Task file limit reached'],
    ['too many bytes', Array(3).fill('x'.repeat(6000)), 'Task files must fit the original protected result'],
    ['escapes that no result could hold', ['\u001b'.repeat(6000)], 'Task files must fit the original protected result'],
  ])('the model is told of %s, and the others stay', async (_, [last, ...earlier], message) => {
    const { task, give } = connected();
    // The index serves as operation id, so equal contents under one name still become separate
    // files.
    await Promise.all(earlier.map((content, index) => give(content, `${index}`)));
    await expect(give(last, 'last')).rejects.toMatchObject({ name: 'ToolRefusal', message });
    expect(await task.files()).toHaveLength(earlier.length);
  });

  // The `invalid` answer comes from the tool's validation, so such a name never reaches the store.
  test.each(['report.pdf', '.report.md', '../report.md', 'a/b.md'])('%s is no name of a file', async (name) => {
    expect(await connected().give('x', 'one', name)).toEqual({ invalid: 'Invalid task connection input' });
  });

  test('files of another peer are not seen, and a changed record is not used', async () => {
    const { scope, task, give } = connected();
    const written = vi.spyOn(scope.persistence, 'write');
    await give('True', 'one');
    // Another epoch changes the binding and with it the key, so the result is an empty list and
    // not an error.
    expect(await new TaskFileTools({ ...scope, peer: { ...PHONE, epoch: 2 } }).files()).toEqual([]);

    const [key, record] = written.mock.calls[0]!;
    // 'Lies' is as long as 'True', so the byte count still fits and only the hash gives the change
    // away.
    await scope.persistence.write(key, JSON.parse(JSON.stringify(record).replace('True', 'Lies')));
    await expect(task.files()).rejects.toThrow('Task file changed');
    // Written under the right key but with another binding, which is refused before the files are
    // looked at.
    await scope.persistence.write(key, { binding: '[]', files: [] });
    await expect(task.files()).rejects.toThrow('Task file scope changed');
  });

  test('nothing is stored for a stage that no longer holds', async () => {
    const { scope, task, give } = connected();
    // The first authorization passes and the second fails while `add` is still reading, before its
    // write. Later calls pass again, so the empty list shows that nothing was stored.
    scope.authorize.mockResolvedValueOnce().mockRejectedValueOnce(new Error('Lease lost'));
    await expect(give('x', 'one')).rejects.toThrow('Lease lost');
    expect(await task.files()).toEqual([]);
  });
});

describe('the page', () => {
  // `ids` is spread after `IDS`, so a case can replace a single id. A negative `ageMs` puts the
  // observation in the future.
  function shown({ ageMs = 0, url = WORK_PAGE, text = '', ...ids } = {}): RelayMessage {
    const page = { url, title: 'Work', width: 390, height: 844, text, controls: [] };
    const payload = { kind: 'native_workflow_page', version: 1, ...IDS, ...ids, observedAt: Date.now() - ageMs, page };
    return { id: '1', sender: PHONE, runId: IDS.runId, messageId: id, expiresAt: Date.now() + 60_000, payload };
  }

  // Each case spoils one thing in a message that would otherwise be accepted. The messages are
  // made by functions so that their times are taken when the test runs, not when the table is
  // built.
  test.each<[string, () => RelayMessage]>([
    ['from the future', () => shown({ ageMs: -50_000 })],
    ['that is stale', () => shown({ ageMs: 61_000 })],
    ['of another path', () => shown({ url: `${buildSettings.webAppUrl}/settings` })],
    ['for another step', () => shown({ stepId: 'build' } as object)],
    ['from another device', () => ({ ...shown(), sender: { ...PHONE, deviceId: id } })],
    ['in an envelope of another run', () => ({ ...shown(), runId: id })],
    ['in an expired envelope', () => ({ ...shown(), expiresAt: 1 })],
  ])('an observation %s is ignored', async (_, make) => {
    expect(await connected().task.receivePage(make())).toBe(false);
  });

  test('a reader waits for an observation, and a late older one does not replace it', async () => {
    const { task, call } = connected();
    // Starts before any page has arrived, so it can only finish by being woken.
    const reading = call('read_workflow_page');
    await task.receivePage(shown({ text: 'New' }));
    expect(await reading).toMatchObject({ page: { text: 'New' }, authority: 'data_only' });
    // At 50 seconds this one is still fresh, so it is its earlier time, not its age, that keeps it
    // from replacing 'New'.
    await task.receivePage(shown({ text: 'Old', ageMs: 50_000 }));
    expect(await call('read_workflow_page')).toMatchObject({ page: { text: 'New' } });
    expect(await call('read_workflow_page', { url: '/' })).toEqual({ invalid: 'Send an empty object' });
  });

  test('a page that has grown stale is not served, and a stop ends the wait', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { task, call, stop } = connected();
    await task.receivePage(shown());
    vi.advanceTimersByTime(61_000);
    // The failure is caught at once because it happens while the timers advance, before `reading`
    // is awaited; otherwise it would count as an unhandled rejection.
    const reading = call('read_workflow_page').catch((failure) => failure);
    await vi.advanceTimersByTimeAsync(25_000);
    expect(await reading).toMatchObject({ name: 'ToolRefusal', message: 'Live browser observation unavailable' });

    const stopped = call('read_workflow_page');
    // Lets the reader get into its sleep first, so that the abort has to interrupt a wait.
    await vi.advanceTimersByTimeAsync(1000);
    stop.abort();
    await expect(stopped).rejects.toMatchObject({ name: 'AbortError' });
  });
});
