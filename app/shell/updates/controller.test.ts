import { existsSync, readdirSync, truncateSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { UpdaterFeed } from '@tarrowind/platform/updater/feed.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { parse, stringify } from 'yaml';
import { appUpdatePresentation } from '../../manager/updates/presentation.ts';
import type { AppUpdateState } from '../../windows/bridge/records/app-updates.ts';
import { updatesFolder } from './stable/feed-check.ts';
import { type UpdateTarget, withinBounds } from './state.ts';
import { failDisk } from './testing/fail-disk.ts';
import { updaterFor } from './testing/updater-for.ts';

const FEED = `${updatesFolder.pathname}latest.yml`;
const INSTALLER = `${updatesFolder.pathname}vextal-tarrowind-2.0.0-win-x64.exe`;
const AUTOMATIC = { automaticDownloadEnabled: true };
const ELSEWHERE = { status: 302, headers: { location: '/elsewhere' } };
const UNVERIFIED = { phase: 'verification-failed', errorCode: 'UPDATE_VERIFICATION_FAILED' } as const;
const { downloadUnverified: BAD_FILE, notDownloaded: NOT_DOWNLOADED, notChecked: NOT_CHECKED } = updateFailures;
const FAILED = { phase: 'error', errorCode: 'UPDATE_CHECK_FAILED' } as const;

async function withRelease(): Promise<StandIn> {
  const standIn = await startStandIn();
  await standIn.publishApp({ version: '2.0.0' });
  return standIn;
}

/** Publishes a feed that differs from the sound one, of which the change gets the entry for Windows. */
async function changeFeed(standIn: StandIn, change: (file: UpdaterFeed['files'][number]) => object): Promise<void> {
  const feed: UpdaterFeed = parse(await (await serviceFetch(new URL(FEED, updatesFolder))).text());
  await standIn.publish(FEED, stringify({ ...feed, ...change(feed.files[0]!) }));
}

// Each row gives the target, the state after the second check and the notices from both. The
// pre-release 2.0.1-rc.1 already ranks above 2.0.0, so that build is ahead. The Beta channel finds
// nothing, as only a stable release is published.
test.each<[Partial<UpdateTarget>, Partial<AppUpdateState>, string[]]>([
  [{ currentVersion: '2.0.0' }, { phase: 'current' }, []],
  [{ currentVersion: '2.0.1-rc.1' }, { phase: 'ahead', availableVersion: '2.0.0' }, []],
  [{}, { phase: 'available', installMode: 'restart' }, ['Version 2.0.0 is verified. Click to review the update.']],
  [
    { platform: 'linux' },
    { phase: 'available', installMode: 'manual-download', automaticDownloadSupported: false },
    ['Version 2.0.0 is available. Click for the verified Linux download.'],
  ],
  [{ platform: 'linux', arch: 'arm64' }, UNVERIFIED, []],
  [{ arch: 'arm64' }, UNVERIFIED, []],
  [{ channel: 'beta-test' }, { phase: 'unpublished', detail: expect.stringMatching(/^No Tarrowind beta/) }, []],
])('%j against a stable 2.0.0, checked twice', async (target, state, told) => {
  await withRelease();
  const { updater, notices } = updaterFor(target);
  await updater.checkForUpdates();
  // The second check finds the same release again, yet the expected lists hold one notice at most:
  // an offer is announced once.
  expect(await updater.checkForUpdates()).toMatchObject(state);
  expect(notices).toEqual(told);
});

const cardOf = (state: AppUpdateState) => {
  const { title, detail } = appUpdatePresentation(state);
  return [title, detail];
};

// The last two columns are the title and detail of the card, gathered by the rest parameter. A
// missing file for arm64 has the phase of a failed verification, as the table above shows, but
// gets a title of its own.
test.each<[string, Partial<UpdateTarget>, (standIn: StandIn) => unknown, string, string]>([
  ['no connection', {}, (standIn) => standIn.fault({ drop: true }), 'Could not check for updates', NOT_CHECKED],
  ['a forged release', {}, (standIn) => standIn.publishRelease('{}'), 'Update verification failed', BAD_FILE],
  [
    'a release of a later day',
    {},
    (standIn) => standIn.publishApp({ version: '2.0.0', publishedAt: '2090-01-01T00:00:00.000Z' }),
    'Update verification failed',
    updateFailures.releaseOutOfDate,
  ],
  ['no file for us', { arch: 'arm64' }, () => {}, 'No update for this computer', updateFailures.notForThisComputer],
])('the screen tells of %s, and asks for nothing that cannot help', async (_, target, spoil, ...card) => {
  // The service is spoiled before the updater is made, so its first check already meets the fault.
  await spoil(await withRelease());
  expect(cardOf(await updaterFor(target).updater.checkForUpdates())).toEqual(card);
});

test('a failed check withdraws the offer and keeps the time of the last good one', async () => {
  const standIn = await withRelease();
  const { updater } = updaterFor();
  const { checkedAt } = await updater.checkForUpdates();
  // The fault lasts for one request, so this check fails and the one at the end of the test
  // succeeds again.
  await standIn.fault({ status: 503, times: 1 });
  const failed = await updater.checkForUpdates();
  expect(failed).toMatchObject({ phase: 'error', errorCode: 'NETWORK_ERROR', checkedAt });
  // Without an available version, both the download and the installation must refuse, even though
  // an offer stood before.
  expect(failed).not.toHaveProperty('availableVersion');
  await expect(updater.downloadUpdate()).rejects.toThrow('not ready to download');
  await expect(updater.restartAndInstall()).rejects.toThrow('not ready to install');
  expect(await updater.checkForUpdates()).not.toHaveProperty('errorCode');
});

test('checks at the start and every six hours until stopped, and never in a development build', async () => {
  const standIn = await startStandIn();
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const development = updaterFor({ platform: 'linux' }, { supported: false }).updater;
  const { updater } = updaterFor();
  // The second updater is started twice on purpose, to show that a repeated start adds no request.
  for (const each of [development, updater, updater]) each.start();
  expect(await development.checkForUpdates()).toMatchObject({ phase: 'unsupported' });
  expect(await updater.checkForUpdates()).toMatchObject({ phase: 'unpublished', checkedAt: expect.any(String) });
  // One request in all: the explicit check joins the one begun by the start, and the development
  // build asks for nothing.
  expect(await standIn.requests()).toHaveLength(1);

  vi.advanceTimersByTime(6 * 3_600_000);
  // The phase changes as soon as the interval fires, before any answer. The check is then awaited
  // so that it has ended before the updater is stopped.
  expect(updater.getState().phase).toBe('checking');
  await updater.checkForUpdates();
  updater.stop();
  vi.advanceTimersByTime(6 * 3_600_000);
  // Had the interval survived the stop, the phase would be checking at this point.
  expect(updater.getState().phase).toBe('unpublished');
});

// The signed release still describes the sound file, so a feed that contradicts it fails
// verification. The last two feeds can't be used at all, through a null entry or sheer length, and
// count as a failed check.
test.each<[string, Parameters<typeof changeFeed>[1], object]>([
  ['another size', (file) => ({ files: [{ ...file, size: file.size + 1 }] }), UNVERIFIED],
  ['another digest', (file) => ({ files: [{ ...file, sha512: 'AAAA' }] }), UNVERIFIED],
  ['another host', (file) => ({ files: [{ ...file, url: `https://vextal.example${INSTALLER}` }] }), UNVERIFIED],
  ['a query', (file) => ({ files: [{ ...file, url: `${file.url}?mirror=1` }] }), UNVERIFIED],
  ['the file twice', (file) => ({ files: [file, { ...file, url: INSTALLER }] }), UNVERIFIED],
  ['another version', () => ({ version: '2.0.1' }), UNVERIFIED],
  ['no list of files', () => ({ files: [null] }), FAILED],
  ['too much', () => ({ notes: 'x'.repeat(70_000) }), FAILED],
])('nothing is downloaded from a feed that names %s', async (_, change, state) => {
  const standIn = await withRelease();
  await changeFeed(standIn, change);
  // Automatic download is on, so a feed that was wrongly accepted would show up as a request for
  // the installer.
  const { updater, notices } = updaterFor({}, AUTOMATIC);
  expect(await updater.checkForUpdates()).toMatchObject(state);
  expect([notices, await standIn.requests({ path: INSTALLER })]).toEqual([[], []]);
});

test('with automatic download on, only the signed file is fetched and only "ready" is announced', async () => {
  const standIn = await withRelease();
  // The file that the release doesn't vouch for comes first in the list, so taking the first entry
  // would fetch the wrong one.
  await changeFeed(standIn, (file) => ({ files: [{ ...file, url: 'other-win-x64.exe' }, file] }));
  // Drops the request that changeFeed made, since the order of the remaining ones is compared
  // below.
  await standIn.clearRequests();
  const { updater, states, notices, log } = updaterFor({}, AUTOMATIC);
  // This text isn't JSON, so the listener throws on each state. The check has to go on regardless,
  // and the failure is expected in the log.
  updater.subscribe(() => JSON.parse('a listener that fails'));
  expect(await updater.checkForUpdates()).not.toHaveProperty('progress');
  await updater.checkForUpdates();
  // A set keeps the order of first appearance, so the many downloading states shrink to one entry.
  const phases = new Set(states.map(({ phase }) => phase));
  expect([...phases]).toEqual(['idle', 'checking', 'available', 'downloading', 'ready']);
  // The state just before ready reports the full size, so the last piece of progress isn't lost.
  expect(states.at(-2)?.progress).toMatchObject({ percent: 100, transferred: 300_000, total: 300_000 });
  expect(notices).toEqual(['Version 2.0.0 is verified. Click to restart and install it.']);
  // The first request is left out of the comparison. The rest is one fetch each of the feed and
  // the installer, so the second check, made when the update was ready, asked for nothing.
  expect((await standIn.requests()).slice(1).map(({ path }) => path)).toEqual([FEED, INSTALLER]);
  expect(log.lines[0]).toMatch(/^error Tarrowind update state listener failed/);
});

// A wrong byte keeps the size and fails verification, while a wrong size ends as a failed check.
// The person reads the same text for all three altered files. A redirect of the feed strikes
// before any download and so has the text of a check.
test.each<[string, (standIn: StandIn) => unknown, object, string]>([
  ['one wrong byte', (standIn) => standIn.publishApp({ version: '2.0.0', fault: 'wrong-byte' }), UNVERIFIED, BAD_FILE],
  ['one byte more', (standIn) => standIn.publishApp({ version: '2.0.0', fault: 'extra-byte' }), FAILED, BAD_FILE],
  ['one byte less', (standIn) => standIn.publishApp({ version: '2.0.0', fault: 'missing-byte' }), FAILED, BAD_FILE],
  ['a redirect', (standIn) => standIn.fault({ path: INSTALLER, ...ELSEWHERE }), FAILED, appFailures.outage],
  ['an error page', (standIn) => standIn.fault({ path: INSTALLER, status: 503 }), FAILED, NOT_DOWNLOADED],
  ['a full disk', () => failDisk('write', 'ENOSPC'), FAILED, appFailures.diskFull],
  ['a redirect of the feed', (standIn) => standIn.fault({ path: FEED, ...ELSEWHERE }), FAILED, NOT_CHECKED],
])('a download with %s leaves nothing, and the person reads why', async (_, spoil, state, text) => {
  // Set before the updater is made. An error that quotes a path below it carries the words network
  // and lock, and the text must not be chosen by them.
  process.env.HOME += '/network lock catalog';
  const standIn = await withRelease();
  const { updater, cache, notices } = updaterFor({}, AUTOMATIC);
  await spoil(standIn);
  const failed = await updater.checkForUpdates();
  expect(failed).toMatchObject(state);
  // The phase error covers a failed check and a failed download, so the expected title is told
  // apart by the text.
  const title = text === NOT_CHECKED ? 'Could not check for updates' : 'Could not download the update';
  expect(cardOf(failed)).toEqual([failed.phase === 'error' ? title : 'Update verification failed', text]);
  expect(existsSync(cache) ? readdirSync(cache) : []).toEqual([]);
  // No request for the redirect's target shows that it wasn't followed.
  expect([notices, await standIn.requests({ path: '/elsewhere' })]).toEqual([[], []]);
});

// The number counts requests for the installer over both starts. One means that the kept file was
// used again, two that it was found damaged and fetched anew. Writing one byte with r+ leaves the
// size as it was, so only the content gives it away. Cutting at 150,000 leaves half of the 300,000
// bytes.
test.each<[string, (file: string, standIn: StandIn) => unknown, number]>([
  ['untouched', () => {}, 1],
  ['with one other byte', (file) => writeFileSync(file, '!', { flag: 'r+' }), 2],
  ['only half there', (file) => truncateSync(file, 150_000), 2],
  [
    'after a start without a connection',
    async (_, standIn) => {
      // This start fails its check, and the kept file must survive that. The fault is used up by
      // then, so the next updater gets its answers.
      await standIn.fault({ drop: true, times: 1 });
      await updaterFor().updater.checkForUpdates();
    },
    1,
  ],
])('an update that waits for its restart, %s, is ready at the next start', async (_, touch, downloads) => {
  const standIn = await withRelease();
  const { updater, cache } = updaterFor({}, AUTOMATIC);
  await updater.checkForUpdates();
  // Runs between two updaters, when the file is in the cache and the next start hasn't looked at
  // it yet.
  await touch(join(cache, basename(INSTALLER)), standIn);
  const next = updaterFor({}, AUTOMATIC);
  expect(await next.updater.checkForUpdates()).toMatchObject({ phase: 'ready' });
  await next.updater.restartAndInstall();
  // The app shuts down before the installer is launched, and quits last.
  expect(next.steps).toEqual(['shutdown', 'launch', 'quit']);
  expect(await standIn.requests({ path: INSTALLER })).toHaveLength(downloads);
});

// In the first row the app already runs the downloaded version. In the second it is still 1.0.0,
// but 3.0.0 has taken the place of the kept 2.0.0.
test.each([
  ['it is installed', '2.0.0', '2.0.0'],
  ['a later release comes', '1.0.0', '3.0.0'],
])('a downloaded update goes once %s', async (_, currentVersion, version) => {
  const standIn = await withRelease();
  const { updater, cache } = updaterFor({}, AUTOMATIC);
  await updater.checkForUpdates();
  await standIn.publishApp({ version });
  // Automatic download stays off for this updater, or it could fill the cache again with 3.0.0 and
  // hide whether the old file went.
  await updaterFor({ currentVersion }).updater.checkForUpdates();
  expect(existsSync(cache)).toBe(false);
});

test('the new version checks for updates though its installer still holds the downloaded file', async () => {
  await withRelease();
  await updaterFor({}, AUTOMATIC).updater.checkForUpdates();
  // Removing the downloaded file now fails as busy. Cleaning up is secondary, so the check must
  // still report the current version.
  failDisk('unlink', 'EBUSY');
  expect(await updaterFor({ currentVersion: '2.0.0' }).updater.checkForUpdates()).toMatchObject({ phase: 'current' });
});

test('when the feed has nothing newer, the app only starts again', async () => {
  // The signed release still offers 2.0.0 while the feed names 1.0.0. The update is then ready
  // with the mode relaunch, and no installer is launched.
  await changeFeed(await withRelease(), () => ({ version: '1.0.0' }));
  const { updater, steps } = updaterFor({}, AUTOMATIC);
  expect(await updater.checkForUpdates()).toMatchObject({ phase: 'ready', installMode: 'relaunch' });
  await updater.restartAndInstall();
  expect(steps).toEqual(['shutdown', 'relaunch', 'quit']);
});

test('an app that lies where no update can replace it says so, and keeps running', async () => {
  await withRelease();
  const { updater, steps } = updaterFor({ platform: 'darwin' }, AUTOMATIC);
  await updater.checkForUpdates();
  await expect(updater.restartAndInstall()).rejects.toMatchObject({ sentence: updateFailures.cannotReplaceItself });
  // The refusal comes before the shutdown: no step was taken, and the update stays ready.
  expect([updater.getState().phase, steps]).toEqual(['ready', []]);
});

test('an installer that does not start after the shutdown brings the present version back', async () => {
  await withRelease();
  const { updater, steps, launch } = updaterFor({}, AUTOMATIC);
  await updater.checkForUpdates();
  // Replaces the behaviour that records the launch, so that step is missing from the list below.
  // The shutdown has already happened by then, which is why the app must be started again instead
  // of just reporting the error.
  launch.mockRejectedValue(new Error('spawn EACCES'));
  await expect(updater.restartAndInstall()).rejects.toThrow('spawn EACCES');
  expect(steps).toEqual(['shutdown', 'relaunch', 'quit']);
});

test('only the last switch of automatic download counts, and only once it is stored', async () => {
  await withRelease();
  const persistAutomaticDownload = vi.fn(async (_: boolean) => {});
  const { updater } = updaterFor({}, { persistAutomaticDownload });
  await updater.checkForUpdates();
  // The second switch is made before the first has finished. Both are stored in the order of the
  // calls, and the later one decides.
  await Promise.all([updater.setAutomaticDownload(true), updater.setAutomaticDownload(false)]);
  expect(persistAutomaticDownload.mock.calls).toEqual([[true], [false]]);

  // Fails once only, so the same switch can succeed at the end of the test.
  persistAutomaticDownload.mockRejectedValueOnce(new Error('The disk is full.'));
  await expect(updater.setAutomaticDownload(true)).rejects.toThrow('The disk is full.');
  // The setting wasn't stored, so it stays off and no download begins.
  expect(updater.getState()).toMatchObject({ phase: 'available', automaticDownloadEnabled: false });
  // Switching on while an update is available also downloads it, and the promise resolves once it
  // is ready.
  expect(await updater.setAutomaticDownload(true)).toMatchObject({ phase: 'ready', automaticDownloadEnabled: true });
});

test('progress is published within its bounds', () => {
  // A percentage of 140 is cut to 100, and a negative or infinite value becomes 0. NaN needs care
  // of its own, since Math.min and Math.max pass it through.
  const odd = { percent: 140, transferred: Number.NaN, total: -1, bytesPerSecond: Number.POSITIVE_INFINITY };
  expect(withinBounds(odd)).toEqual({ percent: 100, transferred: 0, total: 0, bytesPerSecond: 0 });
});
