import { readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { planOf } from '@tarrowind/shared/testing/integration-records.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test, vi } from 'vitest';
import { pretendWindow } from '../testing/pretend-window.ts';
import { startShell } from '../testing/start-shell.ts';

test('a plan whose window was replaced meanwhile is discarded', async () => {
  const { shell, engine } = await startShell();
  const plan = planOf('codex', 'install');
  vi.spyOn(engine.services.integrations.manager, 'prepareInstallPlan').mockImplementation(async () => {
    pretendWindow(shell, 'manager');
    return plan;
  });
  expect(await pretendWindow(shell, 'setup')('planIntegration', 'codex', 'install')).toEqual({
    refused: 'The management window closed while preparing the operation.',
  });
  await expect(engine.plans.applyIntegrationPlan(plan.id)).rejects.toThrow('missing or expired');
});

test('a chosen program is saved only if the agent runs from it', async () => {
  const { shell, driver, agents } = await startShell();
  const send = pretendWindow(shell, 'manager');
  const saved = () => JSON.parse(readFileSync(userConfigPath('integration-locations.json'), 'utf8')).locations;
  const executable = join(temporaryFolder(), 'codex');
  symlinkSync(agents.codex.program, executable);
  expect(await send('chooseIntegrationLocation', 'codex')).toEqual({ canceled: true });
  driver.queuePick(executable);
  expect(await send('chooseIntegrationLocation', 'codex')).toMatchObject({ canceled: false, executable });

  driver.queuePick(join(temporaryFolder(), 'nothing'));
  expect(await send('chooseIntegrationLocation', 'codex')).toHaveProperty('refused');
  expect(await send('getIntegrations')).toContainEqual(expect.objectContaining({ configuredExecutable: executable }));
  expect(saved()).toEqual({ codex: executable });
  await send('clearIntegrationLocation', 'codex');
  expect(saved()).toEqual({});
});
