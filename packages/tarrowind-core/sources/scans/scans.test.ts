import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { workspaceBindingPath, writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { expect, test } from 'vitest';
import { recordPrivateSession } from '../../engine/api/private-sessions.ts';
import {
  link,
  linkedSource,
  queueFiles,
  SCANNER,
  scanToRest,
  startCoordinator,
  statusAtRest,
} from '../testing/linked-source.ts';

/**
 * A scan keeps running while this file is in its folder; a test lets it finish by deleting the
 * file.
 */
const HELD = { hold: '' };
const WAITS = 'Safe scan is queued and will retry when Vextal is reachable';

/**
 * The worker gets the path of its job file as its first argument, so the scripts can use `job` and
 * `fs` directly. The .cjs ending makes Node accept `require`.
 */
function workerThat(script: string): string {
  const folder = temporaryFolder();
  const job = "const fs = require('node:fs'), job = JSON.parse(fs.readFileSync(process.argv[2]));";
  writeFiles(folder, { 'worker.cjs': job + script });
  return join(folder, 'worker.cjs');
}

test('a scan reaches the service with its commit, and only the first turns automatic refresh on', async () => {
  // HEAD holds a bare commit instead of a branch, so the expected commit needs no ref file.
  const files = { 'pay.py': 'def pay(): pass', '.git/HEAD': 'b'.repeat(40) };
  const { standIn, coordinator, sourceId } = await linkedSource(files);
  expect(await scanToRest(coordinator, sourceId)).toMatchObject({
    phase: 'completed',
    message: 'Local scan completed',
    components: 1,
    functions: 1,
  });
  expect(await standIn.read('scans')).toMatchObject([
    { source_id: sourceId, payload: { scan_meta: { trigger: 'manual', commit_sha: 'b'.repeat(40) } } },
  ]);
  expect([queueFiles(), coordinator.list()[0]?.autoRefresh]).toEqual([[], true]);

  // Turned off by hand after the first scan turned it on; the second scan must respect that.
  await coordinator.setAutoRefresh(sourceId, false);
  await scanToRest(coordinator, sourceId);
  expect(coordinator.list()[0]?.autoRefresh).toBe(false);
});

test('one scan a source and two in all, even when asked together; a cancelled one makes room at once', async () => {
  const { standIn, coordinator, sourceId, root } = await linkedSource(HELD);
  const others: string[] = [];
  for (const folder of [temporaryFolder(), temporaryFolder()]) {
    writeFiles(folder, HELD);
    others.push((await link(coordinator, folder))[0]!.sourceId);
  }
  // No wait lies between the four calls. The first and third take the two slots, the second is
  // refused because its source is running, and the fourth because both slots are in use.
  const starts = await Promise.allSettled([sourceId, sourceId, ...others].map((id) => coordinator.scan(id)));
  expect(starts.map((start) => (start.status === 'fulfilled' ? start.value.phase : start.reason.message))).toEqual([
    'discovering',
    'This local source is already being scanned.',
    'discovering',
    'Two local scans are already running on this device. Try again shortly.',
  ]);

  await coordinator.disconnect(others[0]!);
  // The scan is asked for before the cancel has finished, so it succeeds only if the cancel gives
  // up the slot ahead of its first wait.
  const [cancelled] = await Promise.all([coordinator.cancel(sourceId), coordinator.scan(sourceId)]);
  expect(cancelled).toMatchObject({ phase: 'cancelled', message: 'Scan cancelled' });
  rmSync(join(root, 'hold'));
  expect((await statusAtRest(coordinator, sourceId)).phase).toBe('completed');
  // One scan arrives out of three that were started: the disconnected and the cancelled one send
  // nothing.
  expect([(await standIn.read('scans')).length, queueFiles()]).toEqual([1, []]);
});

test('a scan that is cancelled before its worker starts leaves nothing', async () => {
  const { coordinator, sourceId } = await linkedSource(HELD);
  // The cancel comes while the job is still being prepared, so there is no worker to stop and the
  // scan itself returns 'cancelled'. The empty status list of a second coordinator shows that no
  // pending record was written afterwards.
  const [started] = await Promise.all([coordinator.scan(sourceId), coordinator.cancel(sourceId)]);
  expect([started.phase, queueFiles(), (await startCoordinator()).status()]).toEqual(['cancelled', [], []]);
});

// Three ways to fail: a signal, an exit code with text on standard error, and a clean exit with a
// count of the wrong type. In the second, the folder's path comes out as '[local source]', and the
// line that is not JSON does no harm.
test.each([
  ["process.kill(process.pid, 'SIGKILL')", 'Local analysis failed', 'worker exited with SIGKILL'],
  [
    "console.log('no JSON'); console.error('lost', job.root); process.exitCode = 1",
    'Local analysis failed',
    'lost [local source]',
  ],
  [
    `fs.writeFileSync(job.payloadFile, 'x'); fs.writeFileSync(job.resultFile, '{"components": "1", "functions": 1, "documents": []}')`,
    'Local analysis could not be finalized',
    'local scanner returned an invalid result',
  ],
])('a worker that does `%s` fails its scan', async (script, message, error) => {
  const { coordinator, sourceId } = await linkedSource({}, workerThat(script));
  expect(await scanToRest(coordinator, sourceId)).toMatchObject({ phase: 'failed', message, error });
  // Polled, because the failed status is set before the files are removed.
  await expect.poll(queueFiles).toEqual([]);
});

test('the log tells when the scan of a source began and ended, without its folder', async () => {
  const { coordinator, log, sourceId, root } = await linkedSource(HELD);
  await coordinator.scan(sourceId);
  // Compares the whole log, so an additional line would fail the test too.
  expect(log.lines).toEqual([`info local scan of ${sourceId} started (manual)`]);
  await coordinator.cancel(sourceId);
  await coordinator.scan(sourceId);
  rmSync(join(root, 'hold'));
  await statusAtRest(coordinator, sourceId);
  // Makes the third scan fail, so that the three kinds of ending are all in the log.
  rmSync(root, { recursive: true });
  await scanToRest(coordinator, sourceId);
  const ends = log.lines.filter((line) => line.includes('local scan') && !line.includes('started'));
  // Leaves the log level open, as a failure is logged as a warning and the other endings as
  // information.
  const end = (how: string) => expect.stringMatching(`^\\w+ local scan of ${sourceId} ${how}`);
  expect(ends).toEqual([end('cancelled'), end('ended: 0 component'), end('failed')]);
  expect(log.lines.join()).not.toContain(root);
});

test('a scan whose folder is gone says so', async () => {
  const { coordinator, sourceId, root } = await linkedSource();
  // The folder can be read neither at the start nor at the end. Whether it is there now is asked
  // first, which is why the answer is not that it moved.
  rmSync(root, { recursive: true });
  const { message } = await scanToRest(coordinator, sourceId);
  expect(message).toBe(projectFailures.sourceGone);
});

const COMPLETED = 'Local scan completed';
const MOVED = "fs.renameSync(folder, folder + '-old')";

// The scripts change the folder after the result is written, between the two looks at it. The
// first four cases must discard the result, and the last three must keep it. A new commit leaves
// the text of HEAD as it was, and a new branch changes that text but still leads to commit 'aaa…',
// so in neither did the files become others.
test.each([
  ['is gone', MOVED, projectFailures.sourceGone],
  [
    'is a fresh clone',
    `${MOVED}; fs.cpSync(folder + '-old', folder, { recursive: true })`,
    projectFailures.movedInScan,
  ],
  [
    'is on another branch',
    "git('refs/heads/fix/#2', 'c'.repeat(40)); git('HEAD', 'ref: refs/heads/fix/#2')",
    projectFailures.switchedInScan,
  ],
  ['is being rebased', "git('HEAD', 'c'.repeat(40))", projectFailures.switchedInScan],
  ['has a new commit', "git('refs/heads/main', 'c'.repeat(40))", COMPLETED],
  ['has a new branch', "git('refs/heads/fix/#2', 'a'.repeat(40)); git('HEAD', 'ref: refs/heads/fix/#2')", COMPLETED],
  ['is guarded by Codex', "fs.mkdirSync(folder + '/.git')", COMPLETED],
])('a scan at whose end the folder %s', async (_what, script, message) => {
  // The scanned folder is `web`, one level below the repository, so `git` writes to the .git
  // folder beside it. The last case creates an empty .git inside `web` itself, and the scan must
  // still complete.
  const worker = workerThat(`
    const folder = job.root, git = (name, text) => fs.writeFileSync(folder + '/../.git/' + name, text);
    const payload = { projectId: job.projectId, source_id: job.sourceId, manifest: { components: [], functions: [] } };
    const text = JSON.stringify({ ...payload, scan_meta: { trigger: job.trigger } });
    fs.writeFileSync(job.payloadFile, require('node:zlib').gzipSync(text));
    fs.writeFileSync(job.resultFile, '{"components": 0, "functions": 0, "documents": []}');
    ${script}`);
  // The ref `fix/x` is there for its folder: the scripts write `fix/#2` next to it, and
  // writeFileSync creates no folders.
  const branches = { '.git/refs/heads/main': 'a'.repeat(40), '.git/refs/heads/fix/x': '' };
  const files = { 'web/a.ts': '', '.git/HEAD': 'ref: refs/heads/main', ...branches };
  const { standIn, coordinator, root } = await linkedSource(files, worker);
  const { sourceId } = (await link(coordinator, join(root, 'web')))[0]!;
  expect((await scanToRest(coordinator, sourceId)).message).toBe(message);
  await expect.poll(queueFiles).toEqual([]);
  expect(await standIn.read('scans')).toHaveLength(message === COMPLETED ? 1 : 0);
  const changed = coordinator.list().some(({ lastChangedAt }) => lastChangedAt);
  // A folder that moved or switched branches is still there and due for another scan, which its
  // message also says; one that is gone is not.
  expect(changed, 'another scan follows').toBe(/Scan it again/.test(message));
});

test.each(['cancelled', 'failed'])('a busy compiler ends with the worker of a %s scan', async (phase) => {
  // Like the real one, it shares the worker's standard error and does not heed SIGTERM while it works.
  const compiler = "process.on('SIGTERM', () => {}); console.log(process.pid); setTimeout(() => {}, 60_000)";
  // The worker reports its own process id and the compiler's as a progress message, so that the
  // test can read both from the status.
  const worker = workerThat(`require('node:child_process')
    .spawn(process.execPath, ['-e', ${JSON.stringify(compiler)}], { stdio: ['pipe', 'pipe', 'inherit'] })
    .stdout.on('data', (pid) => console.log(JSON.stringify({ message: process.pid + ' ' + pid })));`);
  const { coordinator, sourceId } = await linkedSource({}, worker);
  await coordinator.scan(sourceId);
  const message = () => coordinator.status(sourceId)[0]!.message;
  // The first message is the starting text, so a leading digit shows that the worker's report has
  // arrived.
  await expect.poll(message).toMatch(/^\d/);
  const [workerPid, compilerPid] = message().split(' ').map(Number);

  // SIGKILL gives the worker no chance to end its child, so in the failed case the compiler has to
  // be ended from outside the worker.
  if (phase === 'cancelled') await coordinator.cancel(sourceId);
  else process.kill(workerPid!, 'SIGKILL');
  expect((await statusAtRest(coordinator, sourceId)).phase).toBe(phase);
  const stateOfCompiler = () => spawnSync('ps', ['-o', 'stat=', '-p', `${compilerPid}`], { encoding: 'utf8' }).stdout;
  // An ended process shows as Z until its parent collects it, and after that ps prints nothing;
  // either will do.
  await expect.poll(stateOfCompiler).toMatch(/^(Z|$)/);
});

test('a scan that a kill interrupted is made again at the next start', async () => {
  const { standIn, sourceId, root } = await linkedSource(HELD);
  // A program of its own, because the kill must leave no code running that could tidy up. Its
  // first output is the sign to go ahead.
  const app = spawn(process.execPath, [join(import.meta.dirname, '../testing/scanning-program.ts'), sourceId]);
  await once(app.stdout, 'data');
  app.kill('SIGKILL');
  await once(app, 'exit');

  const restarted = await startCoordinator();
  rmSync(join(root, 'hold'));
  expect((await statusAtRest(restarted, sourceId)).phase).toBe('completed');
  // The trigger proves that the scan came from the pending record and not from a request.
  expect(await standIn.read('scans')).toMatchObject([{ payload: { scan_meta: { trigger: 'retry' } } }]);
  expect(queueFiles()).toEqual([]);
});

test('a folder on a silent drive is not scanned, and holds up no scan', async () => {
  const { coordinator, sourceId, root } = await linkedSource();
  const { end } = silence(root);
  await expect(coordinator.scan(sourceId)).rejects.toThrow('does not answer');
  end();
  // Succeeds only if the refused scan gave its slot back; otherwise the source would still count
  // as being scanned.
  expect((await scanToRest(coordinator, sourceId)).phase).toBe('completed');
});

test('a scan that a quit interrupted holds up no start while its drive is silent, and is made once it is back', async () => {
  const { coordinator, sourceId, root } = await linkedSource(HELD);
  await coordinator.scan(sourceId);
  await coordinator.stop();
  const { asked, end } = silence(root);
  const restarted = await startCoordinator();
  expect(restarted.list()).toMatchObject([{ sourceId }]);
  expect(asked.length).toBeLessThan(3);
  // This start could not reach the folder and has to leave the pending record in place, or the
  // next one would have nothing to take up.
  await restarted.stop();
  end();
  rmSync(join(root, 'hold'));
  expect((await statusAtRest(await startCoordinator(), sourceId)).phase).toBe('completed');
});

test('a payload waits in the queue while the drive of its folder is silent', async () => {
  const { standIn, coordinator, sourceId, root } = await linkedSource();
  // One refused upload is enough to leave the payload in the queue for the restart.
  await standIn.fault({ path: SCANNER, status: 502, times: 1 });
  await scanToRest(coordinator, sourceId);
  await coordinator.stop();
  const { end } = silence(root);
  const error = expect.stringContaining('does not answer');
  const restarted = await startCoordinator();
  expect(await statusAtRest(restarted, sourceId)).toMatchObject({ phase: 'queued', error });
  await restarted.stop();
  end();
  expect((await statusAtRest(await startCoordinator(), sourceId)).phase).toBe('completed');
});

test('a payload waits out an outage and a restart, and arrives once', async () => {
  const { standIn, coordinator, sourceId } = await linkedSource();
  await standIn.stop();
  expect(await scanToRest(coordinator, sourceId)).toMatchObject({
    phase: 'queued',
    finishedAt: null,
    error: expect.stringContaining("Couldn't reach"),
  });
  // No worker runs any more; the queue entry alone blocks a second scan of the source.
  await expect(coordinator.scan(sourceId)).rejects.toThrow('already queued');
  await coordinator.stop();

  await standIn.start();
  expect((await statusAtRest(await startCoordinator(), sourceId)).phase).toBe('completed');
  // One scan at the service shows that the retries before and after the restart did not send it
  // twice.
  expect([(await standIn.read('scans')).length, queueFiles()]).toEqual([1, []]);
});

// The last two columns are the scans that still arrive after the restart and the text of the
// synced document by then. With another project nothing arrives, so the service has 1 + 0 scans
// and the old text. With only an account, or no link at all, the unsent scan arrives, which makes
// 1 + 1 and the new text.
test.each([
  ['interrupted', 'another project', { project_id: demo.projects[1].id }, 0, 'Old'],
  ['unsent', 'another project', { project_id: demo.projects[1].id }, 1, 'Old'],
  ['unsent', 'an account alone', {}, 1, 'New'],
  ['unsent', 'nothing, after `git clean`', undefined, 1, 'New'],
])('a scan left %s by a quit, and then the folder linked to %s', async (state, _link, binding, arriving, text) => {
  const { standIn, coordinator, sourceId, root } = await linkedSource({ 'notes.md': 'Old' });
  // A first complete scan puts notes.md on the list, so that it can be selected and synced as
  // 'Old'.
  await scanToRest(coordinator, sourceId);
  await coordinator.setDocumentSelection(sourceId, ['notes.md']);
  writeFiles(root, HELD);
  await coordinator.scan(sourceId);
  if (state === 'unsent') {
    await standIn.fault({ path: SCANNER, status: 502, times: 1 });
    rmSync(join(root, 'hold'));
    await expect.poll(() => coordinator.status(sourceId)[0]?.error).toBeDefined();
  }
  await coordinator.stop();
  // In the unsent cases the file is already gone, which `force` allows for.
  rmSync(join(root, 'hold'), { force: true });
  writeFiles(root, { 'notes.md': 'New' });
  rmSync(workspaceBindingPath(root));
  if (binding) await writeWorkspaceBinding(root, { account_id: demo.accountId, ...binding });

  const restarted = await startCoordinator();
  if (arriving) await statusAtRest(restarted, sourceId);
  expect(queueFiles()).toEqual([]);
  expect(await standIn.read('scans')).toHaveLength(1 + arriving);
  expect(await standIn.read('documents', { source: 'sync' })).toMatchObject([{ body: text }]);
  // A scan asked for by hand does not check the link, so it arrives in all four cases, also where
  // the folder names another project.
  await scanToRest(restarted, sourceId);
  expect(await standIn.read('scans')).toHaveLength(2 + arriving);
  expect(await standIn.read('documents', { source: 'sync' })).toMatchObject([{ body: 'New' }]);
});

test('in private mode a payload stays on this computer, and leaves after it', async () => {
  const { standIn, coordinator, sourceId } = await linkedSource();
  await recordPrivateSession(standIn.demo.accountId, 'infinity', Date.now());
  expect(await scanToRest(coordinator, sourceId)).toMatchObject({
    phase: 'queued',
    error: 'Private mode is on. The scan is sent once it is off.',
  });
  // Not even an attempt may reach the service, while the payload stays on disk.
  expect([await standIn.requests({ path: SCANNER }), queueFiles().length]).toEqual([[], 1]);
  await coordinator.stop();

  // Changed while no coordinator runs, so the next start has to notice it by itself and send what
  // waits.
  await recordPrivateSession(standIn.demo.accountId, 'off', Date.now());
  expect((await statusAtRest(await startCoordinator(), sourceId)).phase).toBe('completed');
});

test('a source that was removed at the service is scanned no more, until its folder is linked again', async () => {
  const { standIn, coordinator, sourceId, root } = await linkedSource();
  await scanToRest(coordinator, sourceId);
  // The service now knows no source of this project, which makes it turn the next scan away.
  await standIn.update('projects', standIn.demo.projects[0].id, { sources: [] });
  expect((await scanToRest(coordinator, sourceId)).message).toBe(projectFailures.sourceRemoved);
  expect([coordinator.list()[0]?.autoRefresh, queueFiles()]).toEqual([false, []]);

  const [linked] = await link(coordinator, root);
  // Linking again replaces the old entry instead of adding a second one.
  expect(coordinator.list()).toEqual([linked]);
  expect((await scanToRest(coordinator, linked!.sourceId)).message).toBe(COMPLETED);
});

test.each([true, false])('a stray 404 leaves automatic refresh as the person had it: %s', async (enabled) => {
  const { standIn, coordinator, sourceId, root } = await linkedSource();
  await scanToRest(coordinator, sourceId);
  await coordinator.setAutoRefresh(sourceId, enabled);
  // The fault lasts for two requests, one for each scan in the loop below.
  await standIn.fault({ path: SCANNER, status: 404, body: '<html>no such route</html>', times: 2 });
  for (let scans = 0; scans < 2; scans++) await scanToRest(coordinator, sourceId);
  await link(coordinator, root);
  // Off in both cases, even after linking again, as long as no scan has got through. The person's
  // own choice is kept apart from this and returns with the next completed scan, across a restart
  // as well.
  expect(coordinator.list()[0]?.autoRefresh).toBe(false);
  await coordinator.stop();

  const next = await startCoordinator();
  expect((await scanToRest(next, sourceId)).message).toBe(COMPLETED);
  expect(next.list()[0]?.autoRefresh).toBe(enabled);
});

// The status decides, not the body: 'network' with a 422 still ends the scan, while 423 and 502
// keep the payload for another try. Details are cut at 200 characters, so 6 of `<html>` and 194 of
// the 300 x remain.
test.each([
  [410, { error: 'gone' }, 'failed', projectFailures.sourceRemoved, 'gone', 0],
  [413, { error: 'too large' }, 'failed', projectFailures.scanTooLarge, 'too large', 0],
  [422, { error: 'network' }, 'failed', projectFailures.scanRefused, 'network', 0],
  [423, { error: 'private mode is on' }, 'queued', WAITS, 'private mode is on', 1],
  [502, `<html>${'x'.repeat(300)}`, 'queued', WAITS, `<html>${'x'.repeat(194)}`, 1],
])('a refusal with %i', async (status, body, phase, message, detail, payloads) => {
  const { standIn, coordinator, sourceId } = await linkedSource();
  await standIn.fault({ path: SCANNER, status, body });
  expect(await scanToRest(coordinator, sourceId)).toMatchObject({
    phase,
    message,
    error: `Vextal rejected the safe scan (${status}): ${detail}`,
  });
  expect(queueFiles()).toHaveLength(payloads);
});

// A 404 in the form of a web page does not count as a removed source, so the payload is kept. A
// 413 is final in either form, since the same payload would be too large again.
test.each([
  ['waits for the service', 404, { phase: 'queued', message: WAITS }],
  ['fails only if it is too large', 413, { phase: 'failed', message: projectFailures.scanTooLarge }],
])('a scan that a proxy answers with a web page %s', async (_, status, outcome) => {
  const { standIn, coordinator, sourceId } = await linkedSource();
  await standIn.fault({ path: SCANNER, status, headers: { 'content-type': 'text/html' } });
  expect(await scanToRest(coordinator, sourceId)).toMatchObject(outcome);
});

test('a source that is disconnected during its upload stays gone', async () => {
  const { standIn, coordinator, sourceId, root } = await linkedSource();
  await standIn.fault({ path: SCANNER, delayMs: 1500 });
  await coordinator.scan(sourceId);
  // Waits until the request has arrived, so that the disconnect falls into the 1.5 seconds in
  // which its answer is held back.
  await expect.poll(() => standIn.requests({ path: SCANNER })).toHaveLength(1);
  await coordinator.disconnect(sourceId);
  await statusAtRest(coordinator, sourceId);
  expect([(await startCoordinator()).list(), existsSync(workspaceBindingPath(root)), queueFiles()]).toEqual([
    [],
    false,
    [],
  ]);
  // Node's report lists the worker threads alive in this process, and none may be left over.
  expect(process.report.getReport()).toMatchObject({ workers: [] });
});

test.each([
  ['waits', { status: 502 }],
  ['is on its way', { delayMs: 20_000 }],
])('a payload that %s goes with its source, and linking again starts afresh', async (_state, fault) => {
  const { standIn, coordinator, sourceId, root } = await linkedSource();
  await standIn.fault({ path: SCANNER, ...fault });
  await coordinator.scan(sourceId);
  // In both cases the upload has been tried by now: either it was refused and the payload waits,
  // or its answer is 20 seconds away.
  await expect.poll(() => standIn.requests({ path: SCANNER })).toHaveLength(1);
  await coordinator.disconnect(sourceId);
  expect([coordinator.status(sourceId)[0]?.phase, queueFiles()]).toEqual(['cancelled', []]);

  // The same source id comes back, but without the old settings, scan time or status.
  expect(await link(coordinator, root)).toMatchObject([{ sourceId, autoRefresh: false, lastScanAt: null }]);
  expect(coordinator.status(sourceId)).toEqual([]);
  // Would be refused if the removed payload still had an entry in the queue.
  expect((await coordinator.scan(sourceId)).phase).toBe('discovering');
});
