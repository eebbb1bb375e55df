/*
 * Runs the pickers against programs put in place of zenity and PowerShell, whose script sets the
 * output and exit code. The tests check the arguments that go out and how each way of ending
 * becomes a path, undefined or an error.
 */
import { EventEmitter } from 'node:events';
import { homedir } from 'node:os';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { expect, test } from 'vitest';
import type { DesktopWindow } from '../desktop-platform.ts';
import { standInPowerShell, standInProgram } from '../testing/stand-in-program.ts';
import { filePicker } from './file-picker.ts';

function setUp(script: string) {
  // With neither display variable set, the picker refuses before it starts zenity.
  process.env.DISPLAY = ':99';
  // A real emitter, so that a test can close the owner by emitting `closed`.
  const events = Object.assign(new EventEmitter(), { isDestroyed: () => false });
  return { events, owner: events as unknown as DesktopWindow, zenityArguments: standInProgram('zenity', script) };
}

test('answers the chosen path exactly', async () => {
  // The name ends in a blank on purpose: `echo` adds a line break, and nothing but that may be
  // cut.
  const { owner, zenityArguments } = setUp('echo "/work/a | b "');
  const filters = [{ name: 'Export', extensions: ['mdc', 'md'] }];
  expect(await filePicker.chooseFile(owner, { title: 'Choose $(it)', filters })).toBe('/work/a | b ');
  expect(zenityArguments()).toEqual([
    '--file-selection',
    '--title=Choose $(it)',
    `--filename=${homedir()}/`,
    '--file-filter=Export | *.mdc *.md',
  ]);
  await filePicker.chooseFolder(owner, { title: 'Choose' });
  expect(zenityArguments()).toContain('--directory');
});

test('tells a cancel from a picker that could not be shown', async () => {
  const choose = (owner: DesktopWindow) => filePicker.chooseFolder(owner, { title: 'Choose' });
  // Code 5 is not a cancel, which is 1, so it must surface as a failure.
  await expect(choose(setUp('exit 5').owner)).rejects.toMatchObject({ sentence: UNEXPLAINED });
  const { owner } = setUp('exit 1');
  expect(await choose(owner)).toBeUndefined();
  process.env.PATH = homedir();
  await expect(choose(owner)).rejects.toThrow('Install zenity');
  // zenity is still out of reach here, so this also shows that the display is checked first.
  delete process.env.DISPLAY;
  await expect(choose(owner)).rejects.toThrow('without a display');
});

test('closes with its owner', async () => {
  // `exec` puts `sleep` in the shell's place, so no child is left when the program is ended.
  const { events, owner, zenityArguments } = setUp('exec sleep 600');
  const choice = filePicker.chooseFile(owner, { title: 'Choose' });
  // Waits until the picker has started, so that the close meets an open one.
  await expect.poll(zenityArguments).toBeDefined();
  events.emit('closed');
  expect(await choice).toBeUndefined();
});

test('on Windows it has an owner, without which a first window stays hidden, and its title is no part of the script', async () => {
  const { owner } = setUp('');
  const script = standInPowerShell('C:\\my folder');
  expect(await filePicker.chooseFolder(owner, { title: "Choose '$(it)'" })).toBe('C:\\my folder');
  expect(script()).toContain('$dialog.ShowDialog($front)');
  expect(script()).not.toContain('$(it)');
});
