import { join } from 'node:path';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { writeWorkspace } from '@tarrowind/stand-ins/agents/homes/workspace.ts';
import { expect, test, vi } from 'vitest';
import { ask } from '../../../testing/fixture-pages.ts';
import { startShell } from '../../testing/start-shell.ts';

test('the manager opens only the account’s own page, and imports only an export that the user picked', async () => {
  const { engine, driver, standIn, open } = await startShell();
  const { accountId, projects } = standIn.demo;
  const manager = await open('manager');
  expect(await ask(manager, 'feryl.openWeb', 'skills')).toEqual({ refused: memoryFailures.notSetUp });

  const root = join(temporaryFolder(), 'shop');
  writeWorkspace(root);
  await engine.services.workspaces.registry.reportSession(root, 'claude-code');
  await engine.services.workspaces.registry.resolveWorkspace(root);
  await standIn.update('accounts', accountId, { feryl: { enrolled: true, active: false, project_id: projects[0].id } });
  expect(await ask(manager, 'feryl.openWeb', 'skills')).toEqual({ ok: true });
  // The path is sound and the protocol is https, so the foreign origin is all that can get this
  // link refused.
  vi.spyOn(engine.memorySync.feryl, 'webUrl').mockResolvedValue(`https://elsewhere.example/app/${accountId}/feryl`);
  expect(await ask(manager, 'feryl.openWeb', 'skills')).toEqual({ refused: 'Refusing to open that link.' });
  // Two links were produced after the setup but one entry is recorded: the refused one never
  // reached the opener.
  expect(driver.asked()).toEqual([
    { kind: 'openAddress', target: `${buildSettings.siteUrl}/app/${accountId}/feryl?tab=skills` },
  ]);

  // No pick is queued, so the dialog yields no file, and the answer is null, not a refusal.
  expect(await ask(manager, 'feryl.importCursorExport')).toBeNull();
  // The file is refused by its name even though the dialog returned it.
  driver.queuePick(join(root, '.env'));
  expect(await ask(manager, 'feryl.importCursorExport')).toEqual({ refused: memoryFailures.notAnExport });
});
