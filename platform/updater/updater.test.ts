/*
 * Runs the updater against a loopback HTTP server in the same process, and the macOS swap script
 * in a real shell. Each test that needs an address starts its own server, whose listener plays the
 * fault under test. Files go below `homedir()`. Two tests fake the timers, so none waits out a
 * real timeout.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type DownloadProgress, downloadToCache } from './download.ts';
import { readFeed } from './feed.ts';
import { handOverCommand, launchDetached, requireReplaceable } from './hand-over.ts';

/**
 * A download takes `update.zip` as its file name, while `readFeed` puts the feed's name in its
 * place. Connections are cut at the end because some listeners never finish their response.
 */
async function serve(listener: RequestListener): Promise<URL> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  return new URL(`http://127.0.0.1:${(server.address() as AddressInfo).port}/update.zip`);
}

test('a body that never ends is cut off at its size', async () => {
  // 300 chunks make 3,000,000 bytes, one short of the size asked for, so the limit falls inside
  // the 301st.
  function* endless() {
    for (;;) yield Buffer.alloc(10_000);
  }
  const address = await serve((_, response) => pipeline(endless, response, () => {}));
  const cache = join(homedir(), 'cache');
  await expect(downloadToCache(address, 3_000_001, cache, () => {})).rejects.toThrow('3000001 bytes');
  expect(existsSync(cache)).toBe(false);
});

test('a download that falls silent is given up', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // The text is exactly 15 bytes, so the full size is reported at once, yet the response stays
  // open. The report follows the timer's refresh, and 60 seconds from there set off the abort.
  const address = await serve((_, response) => response.write('all, but no end'));
  const download = downloadToCache(address, 15, join(homedir(), 'cache'), () => vi.advanceTimersByTime(60_000));
  await expect(download).rejects.toThrow('stalled');
});

test('a download may take minutes while some of it still comes', async () => {
  // `performance` is faked too: by the real clock, reports less than 250 ms apart would be
  // dropped, and with them the calls that send the next byte.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  let sendMore!: () => void;
  const address = await serve((_, response) => {
    response.setHeader('content-length', 3);
    // Each byte comes 40 seconds after the last, under the limit of 60, though all three take 120.
    // The declared length ends the response.
    sendMore = () => {
      vi.advanceTimersByTime(40_000);
      response.write('a');
    };
    sendMore();
  });
  const whenSome = ({ percent }: DownloadProgress) => percent < 100 && sendMore();
  await downloadToCache(address, 3, join(homedir(), 'cache'), whenSome);
});

test("a packager's feed is read, whatever else it tells", async () => {
  const feed = `version: 2.0.0
files:
  - url: tarrowind-2.0.0-mac-arm64.zip
    sha512: thKDR3COTaJITV5aXYqxqMISPg2z6HUGwRtC8yDfEJPkdK57MiaAzmRPxb6WPHnFt4d8nF7j7ib8dO6k5JXOJQ==
    size: 2650
    blockMapSize: 123
  - url: tarrowind-2.0.0-mac-arm64.dmg
    sha512: AAAA
    size: 3000
path: tarrowind-2.0.0-mac-arm64.zip
releaseNotes: |
  Two lines: "quoted"
  and # a second: **one**
releaseName: 'Tarrowind: two'
stagingPercentage: 20
releaseDate: '2026-12-31T06:10:04.226Z'
`;
  const address = await serve(({ url }, response) => response.end(url === '/latest-mac.yml' ? feed : ''));
  expect(await readFeed(address, 'darwin')).toMatchObject({
    version: '2.0.0',
    releaseDate: '2026-12-31T06:10:04.226Z',
    files: [
      { url: 'tarrowind-2.0.0-mac-arm64.zip', sha512: expect.stringMatching(/^thKD.*OJQ==$/), size: 2650 },
      { url: 'tarrowind-2.0.0-mac-arm64.dmg', sha512: 'AAAA', size: 3000 },
    ],
  });
});

// Both repeat four bytes 16,000 times, which stays under the limit of 65,536, so they reach the
// parser. Comparing that many keys pairwise would take some 128 million comparisons.
test.each([
  ['aliases', `version: &a 2.0.0\nreleaseDate: *a\nfiles: [${'*a, '.repeat(16_000)}]`],
  ['keys', `{${'[], '.repeat(16_000)}}`],
])('a feed that is full of %s is refused within a moment', async (_, feed) => {
  const address = await serve((_, response) => response.end(feed));
  const times: number[] = [];
  // A busy computer can hold one of them up.
  for (const _ of [1, 2, 3]) {
    // CPU time, in microseconds, leaves out the waiting; the best run must stay below 1.5 seconds.
    const { user } = process.cpuUsage();
    await expect(readFeed(address, 'win32')).rejects.toThrow();
    times.push(process.cpuUsage().user - user);
  }
  expect(Math.min(...times)).toBeLessThan(1_500_000);
});

test('an installer that cannot start is a failure of the hand-over', async () => {
  const command = handOverCommand('win32', join(homedir(), 'missing.exe'), 'tarrowind');
  await expect(launchDetached(command)).rejects.toThrow('ENOENT');
  expect(() => handOverCommand('darwin', '/update.zip', '/usr/local/bin/tarrowind')).toThrow('application bundle');
});

test('an app on a disk that it cannot change says so before it ends', async () => {
  // The check is on the folder that holds the bundle, where the swap renames, so no bundle has to
  // exist here.
  const on = (folder: string) =>
    requireReplaceable('darwin', `${folder}/Vextal Tarrowind.app/Contents/MacOS/tarrowind`);
  await expect(on(join(homedir(), 'ejected'))).rejects.toMatchObject({ sentence: updateFailures.cannotReplaceItself });
  await on(homedir());
});

test('the bundle that is replaced is never that of another app', () => {
  const replaced = (folder: string) =>
    handOverCommand('darwin', '/update.zip', `${folder}/Contents/tarrowind`).args.at(-1);
  // The match must take the inner bundle with its added ` 2`, since the script moves this path
  // away and deletes it.
  const carried = '/Applications/Editor.app/Contents/Helpers/Vextal Tarrowind 2.app';
  expect(replaced(carried)).toBe(carried);
  expect(() => replaced('/Applications/Editor.app')).toThrow('application bundle');
});

// `$4` is the folder that the script tells `ditto` to unpack into. The third case leaves a folder
// that looks like an app, so only the exit code stops the swap.
test.each([
  ['a sound archive', 'mkdir -p "$4/New.app/Contents" && printf new > "$4/New.app/Contents/version"', 'new'],
  ['an archive without an app', 'mkdir -p "$4"', 'old'],
  ['an archive that breaks off', 'mkdir -p "$4/New.app"; exit 1', 'old'],
])("macOS's helper leaves one whole bundle after %s, and opens it", (_, unpack, version) => {
  const tools = join(homedir(), 'bin');
  const applications = join(homedir(), 'My $Applications');
  const bundle = join(applications, 'Vextal Tarrowind.app');
  writeFiles(tools, { ditto: `#!/bin/sh\n${unpack}`, open: '#!/bin/sh\nprintf %s "$1"' });
  for (const tool of ['ditto', 'open']) chmodSync(join(tools, tool), 0o700);
  writeFiles(bundle, { 'Contents/version': 'old' });

  const { program, args, env } = handOverCommand('darwin', '/update.zip', join(bundle, 'Contents/MacOS/tarrowind'));
  // The script waits until the process with this number is gone. Ours is blocked in `spawnSync`
  // meanwhile, so both would wait for ever.
  const ended = String(spawnSync('true').pid);
  const afterOurEnd = args.with(args.indexOf(String(process.pid)), ended);
  const { stdout } = spawnSync(program, afterOurEnd, { env: { PATH: `${tools}:${env?.PATH}` }, encoding: 'utf8' });
  expect(stdout).toBe(bundle);
  expect(readFiles(applications)).toEqual({ 'Vextal Tarrowind.app/Contents/version': version });
});
