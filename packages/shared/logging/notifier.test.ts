import { chmodSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { writeFiles } from '../testing/folder-contents.ts';
import { recordingLogger } from '../testing/recording-logger.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { type Notice, Notifier } from './notifier.ts';

const HOUR = 3_600_000;
const notice: Notice = { kind: 'wrong_account', title: 'Title', body: 'Body' };

test.each([
  ['reauth_needed', 24, true],
  ['workspace_found', 168, true],
  ['plugin_repaired', 100_000, false],
] as const)('%s is held back for %i hours, and comes again then: %s', async (kind, hours, again) => {
  const notifier = new Notifier(recordingLogger(), () => {});
  const sent = [];
  for (const time of [0, hours * HOUR - 1, hours * HOUR]) {
    vi.setSystemTime(time);
    sent.push(await notifier.notify({ ...notice, kind }));
  }
  expect(sent).toEqual([true, false, again]);
});

test('limits each signature by itself, also among notices sent at once', async () => {
  const notifier = new Notifier(recordingLogger(), async () => {});
  const sent = ['a', 'b', 'a'].map((signature) => notifier.notify({ ...notice, signature }));
  expect(await Promise.all(sent)).toEqual([true, true, false]);
});

test('a sink that fails is logged and still starts the interval', async () => {
  const log = recordingLogger();
  const notifier = new Notifier(log, () => Promise.reject(new Error('no display')));
  expect([await notifier.notify(notice), await notifier.notify(notice)]).toEqual([false, false]);
  expect(log.lines).toEqual([
    'info notify [wrong_account] Title: Body',
    'warn notify sink failed: no display',
    'debug notify suppressed (rate limit): wrong_account',
  ]);
});

test.each([
  ['linux', 'notify-send', '$(id) "x"', ['Vextal — Title', '$(id) "x"']],
  ['linux', 'notify-send', '--icon=x', ['--', 'Vextal — Title', '--icon=x']],
  [
    'darwin',
    'osascript',
    String.raw`\" & x`,
    ['-e', String.raw`display notification "\\\" & x" with title "Vextal — Title"`],
  ],
] as const)('without a sink, on %s, %s gets %s as mere text', async (platform, program, body, args) => {
  const folder = temporaryFolder();
  writeFiles(folder, { [program]: `#!/bin/sh\nprintf '%s\\n' "$@" > "$0.args"\nexit 1\n` });
  chmodSync(join(folder, program), 0o755);
  process.env.PATH = folder;
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
  expect(await new Notifier(recordingLogger()).notify({ ...notice, body })).toBe(true);
  expect(readFileSync(join(folder, `${program}.args`), 'utf8')).toBe(`${args.join('\n')}\n`);
});
