import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test, vi } from 'vitest';
import type { BetaUpgradeResult } from '../../../windows/bridge/records/app-updates.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { failDisk } from '../testing/fail-disk.ts';
import { updaterFor } from '../testing/updater-for.ts';
import { downloadBetaInstaller } from './installer.ts';
import { validateBetaManifest } from './manifest.ts';

/**
 * The plus sign takes the version through percent-encoding: in the installer's address, beta.1+7
 * becomes beta.1%2B7.
 */
const BETA = { channel: 'beta-test', version: '2.0.0-beta.1+7' } as const;
/**
 * Both Beta requests are made with redirect set to error, so this answer makes the fetch reject
 * instead of leading to another address.
 */
const ELSEWHERE = { status: 302, headers: { location: '/elsewhere' } };

/**
 * Publishing has to come before the check, which is what sets the candidate. The non-null
 * assertion holds as long as the published version is newer than the one updaterFor runs by
 * default.
 */
async function offeredBeta() {
  const standIn = await startStandIn();
  await standIn.publishApp(BETA);
  const { updater, log } = updaterFor({ channel: 'beta-test' });
  await updater.checkForUpdates();
  return { standIn, updater, log, manifest: updater.getBetaCandidate()! };
}

test('a manifest counts only when every field is exactly right', async () => {
  const { manifest } = await offeredBeta();
  // The manifest's own publication time serves as the clock, so the minutes below are exact and
  // don't depend on when the test runs.
  const now = new Date(manifest.publishedAt);
  const inMinutes = (minutes: number) => new Date(now.getTime() + minutes * 60_000).toISOString();
  const [first, ...rest] = manifest.artifacts;
  // Changes the first of the five artifacts and keeps the other four, so the count stays right and
  // the check on the single field is reached.
  const withFirst = (changes: object) => ({ artifacts: [{ ...first, ...changes }, ...rest] });
  const validate = (changes: object) => () => validateBetaManifest({ ...manifest, ...changes }, now);
  // Each row spoils a sound manifest in one way, and the message shows which check refused it.
  // Version 2.0.1 is well formed in itself but no longer agrees with the artifact names. Repeating
  // rest[0] gives five entries with four distinct names, which passes the count and fails the
  // check for duplicates.
  const refusals: [object, string][] = [
    [{ ninth: 1 }, 'unsupported or missing fields'],
    [{ product: 'example.vextal.tarrowind' }, 'product is invalid'],
    [{ channel: 'stable' }, 'channel is invalid'],
    [{ version: '2.0.0/..' }, 'version is invalid'],
    [{ version: '2.0.1' }, 'immutable filename vextal-tarrowind-beta-2.0.1-mac-arm64.dmg'],
    [{ publishedAt: inMinutes(6) }, 'in the future'],
    [{ publishedAt: '2020-01-01T00:00:00Z' }, 'publication time is invalid'],
    [{ publishedAt: '2020-02-30T00:00:00.000Z' }, 'publication time is invalid'],
    [{ commitSha: '..' }, 'commit SHA is invalid'],
    [{ runId: 7 }, 'run ID is invalid'],
    [{ artifacts: rest }, 'exactly 5 artifacts'],
    [{ artifacts: [rest[0], ...rest] }, 'duplicate or missing artifacts'],
    [withFirst({ platform: 'win32' }), 'unsupported platform'],
    [withFirst({ sha256: 'A'.repeat(64) }), 'SHA-256 must be'],
    [withFirst({ size: 0 }), 'positive safe integer'],
  ];
  for (const [changes, message] of refusals) expect(validate(changes)).toThrow(message);
  // Four minutes ahead lies within the five minutes allowed for clocks that differ, and the six
  // minutes above lie outside.
  expect(validate({ publishedAt: inMinutes(4) })).not.toThrow();
});

// An empty body shares its code with one that is too large. The second body has 65,537 bytes, one
// more than the limit of 64 * 1024 = 65,536.
test.each([
  [{ status: 200, body: '' }, 'verification-failed', 'MANIFEST_TOO_LARGE'],
  [{ status: 200, body: '{}'.padEnd(65_537) }, 'verification-failed', 'MANIFEST_TOO_LARGE'],
  [{ status: 200, body: '<html>' }, 'verification-failed', 'INVALID_MANIFEST'],
  [{ status: 500 }, 'error', 'NETWORK_ERROR'],
  [ELSEWHERE, 'error', 'NETWORK_ERROR'],
])('a bad answer (%#) withdraws the Beta', async (fault, phase, errorCode) => {
  const { standIn, updater } = await offeredBeta();
  // The fault lasts for one request, the manifest request of the second check. The candidate from
  // the first check exists by then, so its absence at the end shows that it was withdrawn.
  await standIn.fault({ ...fault, times: 1 });
  expect(await updater.checkForUpdates()).toMatchObject({ phase, errorCode, detail: expect.stringContaining('Beta') });
  expect(updater.getBetaCandidate()).toBeUndefined();
});

/** The screen's text for an installer that isn't there; undefined when the screen words it by the status. */
function textRead(result: BetaUpgradeResult): string | undefined {
  return result.status === 'failed' ? TarrowindCopy.error(result.reason, { fallback: 'Fallback.' }) : undefined;
}

// The last column also decides the expected status: undefined stands for hash-mismatch, and a text
// for failed. The three altered files arrive in full as far as the connection goes, so they fail
// by content. The broken disk has no sentence of its own and ends in the caller's fallback.
test.each<[string, (standIn: StandIn) => unknown, string | undefined]>([
  ['one wrong byte', (standIn) => standIn.publishApp({ ...BETA, fault: 'wrong-byte' }), undefined],
  ['one byte more', (standIn) => standIn.publishApp({ ...BETA, fault: 'extra-byte' }), undefined],
  ['one byte less', (standIn) => standIn.publishApp({ ...BETA, fault: 'missing-byte' }), undefined],
  ['a redirect', (standIn) => standIn.fault({ ...ELSEWHERE, times: 1 }), updateFailures.betaUnreachable],
  ['no answer', (standIn) => standIn.fault({ drop: true }), updateFailures.betaUnreachable],
  ['503', (standIn) => standIn.fault({ status: 503 }), 'The Beta download server returned HTTP 503. Try again later.'],
  ['a full disk', () => failDisk('write', 'ENOSPC'), appFailures.diskFull],
  ['a folder that is read-only', () => failDisk('create', 'EROFS'), appFailures.notPermitted],
  ['a broken disk', () => failDisk('rename', 'EIO'), 'Fallback.'],
])('an installer with %s is neither kept nor opened, and the person reads why', async (_, spoil, text) => {
  const { standIn, manifest, log } = await offeredBeta();
  // An error that quotes this path carries the words network and lock, yet the expected text has
  // to follow the failure itself.
  const downloads = join(homedir(), 'network lock catalog');
  await spoil(standIn);
  const surroundings = { downloads, openFile: vi.fn(), onProgress() {}, log };
  const result = await downloadBetaInstaller(manifest, manifest.artifacts[0]!, surroundings);
  expect([result.status, textRead(result)]).toEqual([text ? 'failed' : 'hash-mismatch', text]);
  // A request that fails early leaves the folder uncreated, which counts as empty here.
  expect(existsSync(downloads) ? readdirSync(downloads) : []).toEqual([]);
  expect(surroundings.openFile).not.toHaveBeenCalled();
});

test("an installer that cannot be opened stays, beside the user's files and no earlier partial one", async () => {
  const { manifest, log } = await offeredBeta();
  const artifact = manifest.artifacts[0]!;
  const downloads = join(homedir(), 'Downloads');
  // The second name has the form of a partial installer from process 71 and is cleared away. The
  // film's name ends in .partial too but lacks the installer's prefix, so it must survive.
  writeFiles(downloads, { '.film.partial': 'theirs', [`.${artifact.file}.71.${crypto.randomUUID()}.partial`]: 'ours' });
  const surroundings = { downloads, openFile: async () => 'no handler', onProgress() {}, log };
  const result = await downloadBetaInstaller(manifest, artifact, surroundings);
  expect(textRead(result)).toBe('The Beta installer is in your Downloads folder. Open it from there.');
  expect(log.lines.at(-1)).toMatch(/ saved to .* could not be opened: no handler$/);
  // The installer stands under its final name, so the verified file was kept although opening it
  // failed.
  expect(readdirSync(downloads).sort()).toEqual(['.film.partial', artifact.file]);
});
