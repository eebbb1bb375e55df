/*
 * Runs real Node processes through the noted command and checks what their note does to a
 * recovery. Each test has a temporary folder that is both the home and the place of the note. The
 * scripts use relative paths, and their files `started` and `end` are how process and test signal
 * each other.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, it } from 'vitest';
import { IntegrationSession } from '../hosts/integration-session.ts';
import { assertNoCommandRunning, runNotedCommand } from './running-command.ts';

const NOTE = '.vextal.tarrowind-command.json';

/**
 * With `-e`, Node puts the first extra argument at `process.argv[1]`, which the script below
 * prints to show that shell characters arrive unchanged.
 */
function run(folder: string, script: string, ...args: string[]) {
  const program = { executable: process.execPath, commandPrefix: ['-e', script] };
  return runNotedCommand(new IntegrationSession({ home: folder }), program, args, folder);
}

describe.skipIf(process.platform === 'win32')('the note of a running command', () => {
  it('holds a recovery back for as long as the command lives', async () => {
    const folder = temporaryFolder();
    const script = `fs.writeFileSync('started', ''); console.log(process.argv[1]);
      setInterval(() => fs.existsSync('end') && process.exit(3), 5);`;
    const running = run(folder, script, '$HOME; "x" *');
    await expect.poll(() => existsSync(join(folder, 'started'))).toBe(true);
    const note = readFileSync(join(folder, NOTE), 'utf8');
    await expect(assertNoCommandRunning(folder, 'cursor')).rejects.toThrow(/Cursor command \(process \d+\) is still/);

    writeFileSync(join(folder, 'end'), '');
    expect(await running).toMatchObject({ exitCode: 3, stdout: '$HOME; "x" *\n', stderr: '' });
    expect(existsSync(join(folder, NOTE))).toBe(false);

    // This id belongs to the living test process, but the start is that of the ended command, so
    // the id alone must not count as still running.
    const ofReusedId = JSON.stringify({ ...JSON.parse(note), pid: process.pid });
    const withoutStart = JSON.stringify({ pid: JSON.parse(note).pid });
    // All five must be cleared without an error: the whole note of an ended command, a reused id,
    // a missing start, a note cut off after nine characters, and an empty file.
    for (const leftover of [note, ofReusedId, withoutStart, note.slice(0, 9), '']) {
      writeFileSync(join(folder, NOTE), leftover);
      await assertNoCommandRunning(folder, 'cursor');
      expect(existsSync(join(folder, NOTE))).toBe(false);
    }
  });

  it('never starts a command that could not be noted', async () => {
    const folder = temporaryFolder();
    // Writing the note fails here as on a full disk. Had the script run, `started` would lie in
    // the folder.
    watchEffects(() => Promise.reject(Object.assign(new Error('The disk is full'), { code: 'ENOSPC' })));
    expect(await run(folder, `fs.writeFileSync('started', '')`)).toMatchObject({ exitCode: 1, errorCode: 'ENOSPC' });
    expect(readdirSync(folder)).toEqual([]);
  });
});
