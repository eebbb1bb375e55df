import { homedir } from 'node:os';
import { claudeFiles, claudeFolder, writeMemory } from '@tarrowind/core/memory/takeover/testing/claude-home.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test } from 'vitest';
import { builtAlteredMain } from '../../testing/built-app.ts';
import { launchApp } from '../../testing/launch-app.ts';
import { builtPages } from '../../windows/testing/built-pages.ts';

test('in the real app, memory goes to the service past a refusal, and comes back as it was', async () => {
  const projects = ['-work-api', '-work-shop', '-work-site'];
  for (const project of projects) writeMemory(project);
  writeFiles(claudeFolder(), { 'settings.json': '{\n  "model": "large"\n}\n' });
  // Must be read after the settings and memories are written and before the app starts, as it is
  // the measure for the last comparison.
  const atFirst = claudeFiles();
  const standIn = await startStandIn();
  await standIn.signIn();
  // Each fault serves one request. The first lets the import of -work-api through without delay
  // and the second refuses -work-shop, which is why the message below counts one earlier project.
  await standIn.fault({ path: '/memory/ingest-native', delayMs: 0, times: 1 });
  await standIn.fault({ path: '/memory/ingest-native', status: 403, times: 1 });

  const app = launchApp({
    home: homedir(),
    args: ['--tarrowind-autostart'],
    installation: { pages: await builtPages('manager.html'), runtimeBundle: temporaryFolder() },
    alteredMain: await builtAlteredMain(),
  });
  onTestFinished(() => app.stop());
  await app.desktop.clickTray();
  const page = await app.desktop.page('manager.html');
  // The confirming button is sought inside the dialog, because the page's own button often has the
  // same name. A restore needs the second argument: its page button names the project, while the
  // dialog says only Restore.
  async function press(name: string, confirmation = name): Promise<void> {
    await page.getByRole('button', { name, exact: true }).click();
    await page.getByRole('alertdialog').getByRole('button', { name: confirmation }).click();
  }

  await page.getByRole('button', { name: /^Memory management Claude Code/ }).click();
  await press('Let Vextal manage memory');
  await page.getByText(/^Memory import stopped before -work-shop: .* 1 earlier project is already in Vextal/).waitFor();
  // Polled, as the tray isn't part of the page and may change a moment later.
  await expect.poll(() => JSON.stringify(app.desktop.tray())).toContain('Memory: native memory is on again…');

  await press('Let Vextal manage memory');
  await page.getByText('Claude Code’s own memory is off.').waitFor();
  // The count covers both attempts: three projects come to six documents, with nothing stored
  // twice for the one that went through first.
  expect(await standIn.read('documents', { source: 'native' })).toHaveLength(6);
  await expect.poll(() => JSON.stringify(app.desktop.tray())).not.toContain('Memory: ');

  await page.getByText('Advanced memory details').click();
  for (const project of projects) await press(`Restore ${project}`, 'Restore');
  // The group is drawn only while archives remain, so its removal shows that the last restore has
  // reached the page.
  await page.getByText('Archived native memory', { exact: true }).waitFor({ state: 'detached' });
  expect(claudeFiles()).toEqual(atFirst);
  expect(await page.getByRole('alert').count()).toBe(0);
});
