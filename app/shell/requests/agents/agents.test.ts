/*
 * Tests two things the manager can do while the agent preview is off: choose the preview, and
 * choose the program that runs a CLI's tasks. Each test starts its own shell, sends requests
 * through a pretended manager window, and then reads the file on disk to see what was really
 * saved.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test, vi } from 'vitest';
import { pretendWindow } from '../../testing/pretend-window.ts';
import { startShell } from '../../testing/start-shell.ts';

/**
 * The general sentence that sentenceFor gives for an error without a known code.
 */
const GENERAL = { refused: 'Agent request unavailable. Check your workspace, model settings and limits.' };

test('the preview is off until it is chosen and the app has started again', async () => {
  const { shell } = await startShell();
  const { application } = shell.desktop;
  const send = pretendWindow(shell, 'manager');
  const restarts: string[] = [];
  for (const step of ['relaunch', 'quit'] as const)
    vi.spyOn(application, step).mockImplementation(() => restarts.push(step));
  // Nothing has been changed yet, so no restart is required and none is begun.
  expect(await send('nativeAgent.restartPreview')).toEqual({ restarting: false });
  expect(await send('nativeAgent.setPreview', 'true')).toEqual({ refused: 'Choose whether to enable the preview.' });

  // Sent without waiting in between: the read must see the second write, so the three have to take
  // effect in the order sent.
  const answers = await Promise.all([
    send('nativeAgent.setPreview', false),
    send('nativeAgent.setPreview', true),
    send('nativeAgent.preview'),
  ]);
  expect(answers.at(-1)).toEqual({ enabled: true, active: false, restartRequired: true });
  // Matching any name with "preview" would also show a leftover file beside the saved one.
  const files = readdirSync(application.paths.applicationData).filter((name) => name.includes('preview'));
  expect(files).toEqual(['native-agent-preview.json']);
  const file = join(application.paths.applicationData, 'native-agent-preview.json');
  expect(readFileSync(file, 'utf8')).toBe('{"schemaVersion":1,"enabled":true}');

  // The choice is saved as on, but the running engine still has no agent service, and that is what
  // these answers depend on.
  expect(await send('nativeAgent.available')).toEqual({ available: false });
  expect(await send('nativeAgent.readiness', '/work')).toMatchObject({ state: 'unavailable' });
  expect(await send('nativeAgent.workspaces')).toEqual([]);
  expect(await send('nativeAgent.localAgents', '/work')).toEqual(GENERAL);

  expect(await send('nativeAgent.restartPreview')).toEqual({ restarting: true });
  // The handler doesn't wait for the quit, hence the poll. The relaunch must be asked for before
  // quitting.
  await expect.poll(() => restarts).toEqual(['relaunch', 'quit']);
  // A file with another schema version counts as off, even though it says enabled.
  writeFileSync(file, '{"schemaVersion":2,"enabled":true}');
  expect(await send('nativeAgent.preview')).toMatchObject({ enabled: false });
});

test('a program for tasks is saved only if it is that CLI', async () => {
  const { shell, driver, agents } = await startShell();
  const send = pretendWindow(shell, 'manager');
  const file = userConfigPath('task-cli-locations.json');
  expect(await send('chooseTaskCliLocation', 'codex')).toEqual({ canceled: true });
  driver.queuePick(join(temporaryFolder(), 'Cursor.app'));
  // The pattern starts with a full stop because the reason for the refusal comes before this fixed
  // text.
  expect(await send('chooseTaskCliLocation', 'cursor')).toEqual({
    canceled: false,
    saved: false,
    message: expect.stringMatching(/\. Choose the cursor-agent program itself\. Nothing was changed\.$/),
  });
  expect(existsSync(file)).toBe(false);
  driver.queuePick(agents.codex.program);
  expect(await send('chooseTaskCliLocation', 'codex')).toEqual({ canceled: false, saved: true });
  expect(JSON.parse(readFileSync(file, 'utf8')).locations).toEqual({ codex: agents.codex.program });
});
