/*
 * Checks that the box is shown with an owner window and takes its title and text from environment
 * variables, not from the script.
 */
import { expect, test } from 'vitest';
import { standInPowerShell } from '../testing/stand-in-program.ts';
import { showSystemErrorBox } from './system-error-box.ts';

test('on Windows the box has an owner, without which a first window stays hidden', async () => {
  const script = standInPowerShell('OK');
  await showSystemErrorBox('Title', "It's $(broken)");
  expect(script()).toContain('[Windows.Forms.MessageBox]::Show($front, $env:BOX_TEXT, $env:BOX_TITLE,');
});
