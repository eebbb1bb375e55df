/*
 * Runs `RunStorage` against files on disk and judges it by what they hold, their modes and the
 * log. Most tests start from `stored()`, which plays one scripted run to its end, and then damage,
 * age or rewrite its files. Listeners given to `watchEffects` count disk operations, hold them up
 * or make them fail. A new `RunStorage` starts pruning at once and `stop()` waits for that, so
 * creating one and stopping it amounts to one whole pass.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, writeFileSync } from 'node:fs';
import { chmod, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test, vi } from 'vitest';
import { makeRun } from '../run.ts';
import { fullPayload, runFileOf, scriptedRuns, startBody } from '../testing/scripted-runs.ts';
import { RunStorage } from './run-storage.ts';

const readJson = async (path: string) => JSON.parse(await readFile(path, 'utf8'));

/** One finished run on disk, and a storage that has had its first pruning. */
async function stored() {
  // The order matters: both phases are played and the coordinator is stopped before the files are
  // read, and the real clock is back before a test compares times.
  const runs = await scriptedRuns();
  const { ref, hot, full } = await runs.begin();
  await hot();
  // Each phase moves the expiry on, and the marker has to follow.
  vi.setSystemTime(Date.now() + 1000);
  await full();
  await runs.coordinator.stop();
  vi.useRealTimers();
  // The scope's hash is spelled out here instead of calling `scopeHash`. If the fields, their
  // order or the hashing change, the marker lies elsewhere and reading it below fails.
  const hash = sha256Hex(JSON.stringify(['own', 'codex', 's1', 'shop', '/shop', sha256Hex('[]')]));
  const markerFile = userConfigPath('resolve-runs', 'lookup', hash.slice(0, 2), hash, `${ref.resolve_id}.json`);
  const storage = new RunStorage(runs.log);
  // Waits for the pruning that the constructor started, which could otherwise delete a file that a
  // test has just damaged. Loading and writing still work after the stop.
  await storage.stop();
  const file = runFileOf(ref);
  return { runs, ref, storage, file, record: await readJson(file), markerFile, marker: await readJson(markerFile) };
}

test('a run and its marker lie where other versions look for them, closed to other users', async () => {
  const { ref, storage, file, record, markerFile, marker } = await stored();
  // Parsed keys keep the order of the file, so this also pins how `encodeRun` joins its pieces:
  // the plain members, the three payloads, then the deliveries.
  expect(Object.keys(record).join(' ')).toBe(
    'version expires_at created_at request_hash identity trace_id correlation_token state hot hot_document_ids full failed v2_project_id lookup hot_payload full_payload full_delivery_payload delivery_claims delivery_reservations pending_delivery_reports',
  );
  expect(record.full_payload).toEqual(fullPayload);
  const { created_at, expires_at, lookup } = record;
  expect(marker).toEqual({ version: 1, resolve_id: ref.resolve_id, created_at, expires_at, lookup });

  const paths = [file, markerFile, dirname(file), dirname(markerFile), dirname(dirname(markerFile))];
  const modes = () => Promise.all(paths.map(async (path) => (await stat(path)).mode & 0o777));
  expect(await modes()).toEqual([0o600, 0o600, 0o700, 0o700, 0o700]);
  // Opens everything up, to show that reading closes it again: `load` sees to the storage folder
  // and the run file, `readLookupMarkers` to the shard, the bucket and the marker.
  for (const path of paths) await chmod(path, 0o777);
  await storage.load(ref.resolve_id);
  await storage.readLookupMarkers(lookup);
  expect(await modes()).toEqual([0o600, 0o600, 0o700, 0o700, 0o700]);
});

test('no prompt waits for the disk', async () => {
  const flushed: string[] = [];
  // Listens from before the run begins, so the writes of both phases count, for the run file as
  // well as for the marker.
  watchEffects(({ kind, path }) => void (kind === 'flush' && flushed.push(path)));
  await stored();
  expect(flushed).toEqual([]);
});

test("a run file that is damaged, expired or another run's is deleted", async () => {
  const { runs, ref, storage, file, record } = await stored();
  // An expiry of exactly now is already too late, since `readUnexpired` keeps a record only while
  // its expiry is greater than the clock.
  const changes = [{ version: 2 }, { identity: { ...ref, resolve_id: randomUUID() } }, { expires_at: Date.now() }];
  // The first text fails in `JSON.parse`; `null` parses and fails only in `decodeRun`. Each round
  // writes the file anew, because the round before has deleted it.
  for (const text of ['{"version":1,', 'null', ...changes.map((change) => JSON.stringify({ ...record, ...change }))]) {
    await writeFile(file, text);
    expect(await storage.load(ref.resolve_id)).toBeUndefined();
    expect(existsSync(file)).toBe(false);
  }
  // Only failures are logged. A run that has merely expired is deleted without a line.
  expect(runs.log.lines).toContain('debug ignored corrupt resolve phase storage: invalid resolve run file');
});

test('a run whose other members are missing or damaged is fetched again', async () => {
  const { runs, ref, file, record } = await stored();
  // These four are all that `decodeRun` insists on. The rest is either absent or of the wrong
  // type, and both must read as missing.
  const { version, expires_at, request_hash, identity } = record;
  const damaged = { hot: 'x', lookup: 3, full_payload: [], delivery_claims: {}, delivery_reservations: 1 };
  await runs.restart(() =>
    writeFile(file, JSON.stringify({ version, expires_at, request_hash, identity, ...damaged })),
  );
  await runs.finished();
  // The second request, made after the restart. The file has no `v2_project_id`, so the project is
  // the one `makeRun` takes from the context.
  expect(runs.service.requests[1]?.body).toMatchObject({ project_id: 'shop' });
  expect(await runs.deliver(ref, 'hot')).toBe(true);
  expect(await runs.coordinator.start(startBody())).toMatchObject({ joined: true, state: 'full' });
  expect((await readJson(file)).lookup).toEqual(record.lookup);
});

test('a marker that is damaged, expired or names another file is deleted', async () => {
  const { storage, markerFile, marker } = await stored();
  // One change for each check: an id that differs from the file's name, a lookup outside the scope
  // that is asked for, and a time long past.
  const changes = [{ resolve_id: '../token' }, { lookup: { ...marker.lookup, host: 'other' } }, { expires_at: 1 }];
  for (const text of ['{', ...changes.map((change) => JSON.stringify({ ...marker, ...change }))]) {
    await writeFile(markerFile, text);
    expect(await storage.readLookupMarkers(marker.lookup)).toEqual([]);
    expect(existsSync(markerFile)).toBe(false);
  }
});

test('a bucket of more than 64 markers is not read', async () => {
  const { storage, markerFile, marker } = await stored();
  // The new id goes into both the file's name and its contents, since `checkMarker` rejects a
  // marker where the two differ.
  const addMarker = (resolve_id = randomUUID()) =>
    writeFile(join(dirname(markerFile), `${resolve_id}.json`), JSON.stringify({ ...marker, resolve_id }));
  // With the marker from `stored()` these make 64, which is still read. The next one makes 65 and
  // brings the two placeholders instead.
  await Promise.all(Array.from({ length: 63 }, () => addMarker()));
  expect(await storage.readLookupMarkers(marker.lookup)).toHaveLength(64);
  await addMarker();
  const placeholder = { lookup: { ...marker.lookup, task_hash: '*', request_profile: '*' } };
  expect(await storage.readLookupMarkers(marker.lookup)).toMatchObject([placeholder, placeholder]);
});

test('all who ask during a write share the next one, which has their changes', async () => {
  const { ref, storage, file } = await stored();
  // An empty context will do, because `encodeRun` writes nothing of it.
  const run = makeRun((await storage.load(ref.resolve_id))!, { task: 'task' }, {} as never);
  // `reached` tells that the first write has come to its rename, and `mayGoOn` holds it there. Its
  // bytes were encoded before that, so claims added in between can only be in a later write.
  const [reached, mayGoOn] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  let writes = 0;
  watchEffects(({ kind, path }) => {
    if (kind !== 'rename' || path !== file) return;
    writes++;
    reached.resolve();
    return mayGoOn.promise;
  });
  void storage.queuePersist(run);
  await reached.promise;
  // `add` returns the set, which is truthy, so each entry is the promise of `queuePersist`.
  const outcomes = ['a', 'b', 'c'].map((claim) => run.delivery_claims.add(claim) && storage.queuePersist(run));
  mayGoOn.resolve();
  expect(await Promise.all(outcomes)).toEqual([true, true, true]);
  // Four requests make two writes: the one held up, and one that the three callers share.
  expect({ writes, ...(await readJson(file)) }).toMatchObject({ writes: 2, delivery_claims: ['a', 'b', 'c'] });
  await storage.stop();
});

test('what nobody waits for goes along with the next write, and without one is written soon or at the stop', async () => {
  const { ref, storage, file } = await stored();
  const run = makeRun((await storage.load(ref.resolve_id))!, { task: 'task' }, {} as never);
  let writes = 0;
  watchEffects(async ({ kind, path }) => void (kind === 'rename' && path === file && writes++));
  const change = (claim: string) => {
    run.delivery_claims.add(claim);
    storage.persistSoon(run);
  };
  const written = async () => ({ writes, claims: (await readJson(file)).delivery_claims });

  // `persistSoon` has a write coming and `queuePersist` asks for one at once; a single write
  // serves both.
  change('a');
  await storage.queuePersist(run);
  expect(await written()).toEqual({ writes: 1, claims: ['a'] });
  // Here nobody asks for a write, so the delayed one must come by itself. The second round shows
  // that it can be scheduled again after it has run.
  for (const [writes, claims] of [
    [2, ['a', 'b']],
    [3, ['a', 'b', 'c']],
  ] as const) {
    change(claims.at(-1)!);
    await vi.waitFor(async () => expect(await written()).toEqual({ writes, claims }));
  }
  // Read straight after the stop, without polling: `stop` must have written what was still
  // waiting.
  change('d');
  await storage.stop();
  expect(await written()).toEqual({ writes: 4, claims: ['a', 'b', 'c', 'd'] });
});

test('a disk that takes no run is worth one warning', async () => {
  const { ref, storage } = await stored();
  const run = makeRun((await storage.load(ref.resolve_id))!, { task: 'task' }, {} as never);
  const log = recordingLogger();
  const failing = new RunStorage(log);
  // Set only after the run has been loaded, because from here on the disk operations that are
  // watched fail.
  watchEffects(() => Promise.reject(new Error('read-only file system')));
  // The second call starts when the first has failed, so the disk is tried twice. Both resolve to
  // false instead of rejecting, and only the first may warn.
  expect([await failing.queuePersist(run), await failing.queuePersist(run)]).toEqual([false, false]);
  expect(log.lines.filter((line) => line.startsWith('warn'))).toEqual([
    expect.stringMatching(/without context.*read-only file system/),
  ]);
  await failing.stop();
});

test('pruning comes every five minutes, and takes only records that have expired or are damaged', async () => {
  const { file, markerFile } = await stored();
  // Neither name is one that pruning knows: "notes" is not hexadecimal, and the other lacks the
  // 36-character id of a temporary file. `ab.json` does fit, and its broken content condemns it.
  const strangers = ['notes.json', 'ab.json.1.tmp'];
  for (const name of ['ab.json', ...strangers]) await writeFile(join(dirname(file), name), '{');
  await new RunStorage(recordingLogger()).stop();
  expect([file, markerFile, join(dirname(file), 'ab.json')].map(existsSync)).toEqual([true, true, false]);

  // Only the clock and the interval are faked, so that reading and deleting files goes on in real
  // time.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  const storage = new RunStorage(recordingLogger());
  // Each round moves the clock one period on and so fires the timer; the `readdir` gives the
  // pruning real time to work. The run lives 15 minutes, so several rounds pass before the marker
  // goes.
  while (existsSync(markerFile)) {
    vi.advanceTimersByTime(5 * 60_000);
    await readdir(dirname(file));
  }
  await storage.stop();
  expect((await readdir(dirname(file))).sort()).toEqual(['lookup', ...strangers].sort());
});

test("a session's empty marker folder and a crash's temporary files go after a day", async () => {
  const { file, markerFile } = await stored();
  // Shaped like the temporary files that pruning looks for: the record's name, a number, a UUID
  // and `.tmp`. One lies beside the run file, one in the marker folder.
  const leftovers = [file, markerFile].map((path) => `${path}.77.${randomUUID()}.tmp`);
  const stranger = join(dirname(file), 'notes.tmp');
  for (const path of [...leftovers, stranger]) await writeFile(path, '{');
  const leftAfter = async (hours: number) => {
    // The hours add up over the calls, to 23, 25 and 49, while the files keep the modification
    // times of the real clock.
    vi.setSystemTime(Date.now() + hours * 3_600_000);
    await new RunStorage(recordingLogger()).stop();
    return [...leftovers, dirname(markerFile), stranger].map(existsSync);
  };
  expect(await leftAfter(23)).toEqual([true, true, true, true]);
  // The marker folder outlasts this pass because it still held a temporary file when it was
  // listed. Only the next pass finds it empty, and old enough.
  expect(await leftAfter(2)).toEqual([false, false, true, true]);
  expect(await leftAfter(24)).toEqual([false, false, false, true]);
});

test('one pass of pruning looks at 1,024 files, and minds none that vanishes', async () => {
  const folder = temporaryFolder();
  // Must be set before the storage is created, which reads it once.
  process.env.VEXTAL_RESOLVE_RUN_DIR = folder;
  for (let name = 0; name < 1030; name++) writeFileSync(join(folder, `${name}.json`), '');
  const touched: string[] = [];
  // Operations on the folder itself are let through. For a file, ENOENT makes `readUnexpired` give
  // up without trying to delete it, so each file is touched just once.
  watchEffects(({ path }) => {
    if (dirname(path) !== folder) return;
    touched.push(path);
    throw Object.assign(new Error('gone'), { code: 'ENOENT' });
  });
  await new RunStorage(recordingLogger()).stop();
  // The budget counts the files looked at, not those deleted, so 6 of the 1,030 are left for
  // another pass.
  expect(touched).toHaveLength(1024);
});
