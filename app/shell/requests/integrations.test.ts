import { readdirSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type {
  IntegrationAction,
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationPlanPreview,
} from '@tarrowind/shared/app-records/integrations.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import {
  agentFailures,
  agentFolderOutside,
  fileInTheWay,
  pluginFailures,
  releaseChanged,
  settingsInTheWay,
} from '@tarrowind/shared/failures/plugins.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { processStart } from '@tarrowind/shared/processes/process-start.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { inspectionOf, planOf, resultOf } from '@tarrowind/shared/testing/integration-records.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { writeCleanCursor } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import type { AgySettings } from '@tarrowind/stand-ins/agents/plugins/agy-plugins.ts';
import { layOutRuntime } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { expect, test, vi } from 'vitest';
import { TarrowindCopy } from '../../windows/copy/tarrowind-copy.ts';
import { pretendWindow } from '../testing/pretend-window.ts';
import { startShell } from '../testing/start-shell.ts';
import { TrayController } from '../tray/controller.ts';
import type { TrayActions } from '../tray/menu.ts';

test('a plan whose window was replaced meanwhile is discarded', async () => {
  const { shell, engine } = await startShell();
  const plan = planOf('codex', 'install');
  // The new window opens while the plan is being prepared, so the setup window that asked is no
  // longer the main one when the plan is ready.
  vi.spyOn(engine.services.integrations.manager, 'prepareInstallPlan').mockImplementation(async () => {
    pretendWindow(shell, 'manager');
    return plan;
  });
  expect(await pretendWindow(shell, 'setup')('planIntegration', 'codex', 'install')).toEqual({
    refused: 'The management window closed while preparing the operation.',
  });
  // The refusal alone would not show that the plan is gone. Applying it by its id does.
  await expect(engine.plans.applyIntegrationPlan(plan.id)).rejects.toThrow('missing or expired');
});

test('a chosen program is saved only if the agent runs from it', async () => {
  const { shell, driver, agents } = await startShell();
  const send = pretendWindow(shell, 'manager');
  const saved = () => JSON.parse(readFileSync(userConfigPath('integration-locations.json'), 'utf8')).locations;
  const executable = join(temporaryFolder(), 'codex');
  // The link has a path of its own but leads to a working program. The expectations below want the
  // path that was chosen, not the one it leads to.
  symlinkSync(agents.codex.program, executable);
  // No pick is queued yet, so the dialog counts as canceled.
  expect(await send('chooseIntegrationLocation', 'codex')).toEqual({ canceled: true });
  driver.queuePick(executable);
  expect(await send('chooseIntegrationLocation', 'codex')).toMatchObject({ canceled: false, executable });

  // This path does not exist. The request is refused, and the earlier choice must survive both in
  // the answer and on disk.
  driver.queuePick(join(temporaryFolder(), 'nothing'));
  expect(await send('chooseIntegrationLocation', 'codex')).toHaveProperty('refused');
  expect(await send('getIntegrations')).toContainEqual(expect.objectContaining({ configuredExecutable: executable }));
  expect(saved()).toEqual({ codex: executable });
  await send('clearIntegrationLocation', 'codex');
  expect(saved()).toEqual({});
});

test('after an automatic update the app looks at the agents by itself, so that tray and cards can follow', async () => {
  const { shell, engine } = await startShell();
  const { manager } = engine.services.integrations;
  // Shared by two of the pretended methods: applyPlan raises it, and inspectAll reads it at each
  // call. An inspection made before the update thus says 1.0.0 and one made after it 1.1.0.
  let vextalVersion = '1.0.0';
  vi.spyOn(manager, 'inspectAll').mockImplementation(async () => [inspectionOf('codex', { vextalVersion })]);
  vi.spyOn(manager, 'publishedNativeVersion').mockResolvedValue('1.1.0');
  vi.spyOn(manager, 'prepareMaintenanceUpdatePlan').mockResolvedValue(planOf('codex', 'update'));
  vi.spyOn(manager, 'applyPlan').mockImplementation(async (plan) => {
    vextalVersion = '1.1.0';
    return resultOf(plan);
  });
  shell.tray = new TrayController(engine, {} as TrayActions, shell.desktop);
  const send = pretendWindow(shell, 'manager');
  expect(await send('getIntegrations')).toMatchObject([{ vextalVersion: '1.0.0' }]);
  await send('setAutoUpdate', 'codex', true);
  // The test does not ask for getIntegrations again, so the new version has to come from an
  // inspection that the app began. It runs on its own time, hence the poll.
  await expect.poll(() => send('getIntegrationRuntime')).toMatchObject([{ vextalVersion: '1.1.0' }]);
});

/** As the plan dialog tells of it, in a home whose name would decide if words did. */
async function refusalsScene() {
  const home = join(homedir(), 'network lock catalog');
  // homedir reads HOME on Linux and macOS, and USERPROFILE on Windows. Both are set before the
  // shell starts.
  Object.assign(process.env, { HOME: home, USERPROFILE: home });
  const { shell, agents, standIn } = await startShell();
  writeCleanCursor(home);
  const executable = layOutRuntime(home);
  // The runtime is laid out in the home beforehand and reported as ready, so no test step has to
  // fetch one.
  vi.spyOn(shell.runtime, 'ensure').mockResolvedValue({ state: 'ready', executable, version: '24.0.0' });
  const send = pretendWindow(shell, 'manager');
  await send('getIntegrations');
  // A refused request carries refused, while a plan or result that failed carries sentence. Both
  // go through the same copy, which falls back to "Try again." for what it cannot explain.
  const told = ({ refused, sentence }: { refused?: string; sentence?: string }, hostId: IntegrationHostId) =>
    TarrowindCopy.error(refused ?? sentence, { hostId, fallback: 'Try again.' });
  // A plan that is not ready ends here with its sentence, and meanwhile is not run. Otherwise
  // meanwhile strikes between planning and applying, which is how a change after the preview is
  // tested.
  async function change(hostId: IntegrationHostId, action: IntegrationAction, meanwhile?: () => unknown) {
    const plan = (await send('planIntegration', hostId, action)) as IntegrationPlanPreview;
    if (plan.status !== 'ready') return told(plan, hostId);
    await meanwhile?.();
    const result = (await send('applyIntegration', plan.planId)) as IntegrationApplyResult;
    // Takes away a disk failure that meanwhile may have set, so that the next change starts with a
    // working disk.
    watchEffects();
    return result.ok ? 'done' : told(result, hostId);
  }
  return { home, agents, standIn, change };
}

test('a person reads the true cause of each refusal, whatever the home is called', async () => {
  const { home, agents, standIn, change } = await refusalsScene();
  const { codex, cursor, antigravity } = agentFailures;
  const place = (path: string, text: string) => writeFiles(home, { [path]: text });

  // JSON that breaks off in the middle. It is the person's own settings file, so the install must
  // name it and not write over it.
  place('.cursor/mcp.json', '{ "mcpServers": { "vextal": {');
  expect(await change('cursor', 'install')).toBe(settingsInTheWay.of({ agent: 'Cursor', file: 'mcp.json' }));
  rmSync(join(home, '.cursor/mcp.json'));
  place('.cursor/rules/vextal.mdc', 'mine');
  expect(await change('cursor', 'install')).toBe(fileInTheWay.of({ agent: 'Cursor', file: 'vextal.mdc' }));
  rmSync(join(home, '.cursor/rules'), { recursive: true });

  // The agent's folder is moved out of the home, and a link is left in its place. Afterwards
  // rmSync removes just the link, and the folder returns.
  const away = join(temporaryFolder(), 'codex');
  renameSync(join(home, '.codex'), away);
  symlinkSync(away, join(home, '.codex'));
  expect(await change('codex', 'install')).toBe(agentFolderOutside.of({ agent: 'Codex', place: '.codex' }));
  rmSync(join(home, '.codex'));
  renameSync(away, join(home, '.codex'));

  // The message holds the home's path, and with it the word network. Only the code ENOSPC tells
  // that the disk is full.
  const full = Object.assign(new Error(`write ${home}`), { code: 'ENOSPC' });
  const failDisk = () => watchEffects(() => Promise.reject(full));
  expect(await change('cursor', 'install', failDisk)).toBe(appFailures.diskFull);
  expect(await change('codex', 'install', failDisk)).toBe(appFailures.diskFull);

  // The record names the test's own process, which is surely alive. The start time goes with the
  // id, because a system may give the same id to a later process. The record stays, so no step
  // below changes Cursor.
  const start = await processStart(process.pid);
  const running = () =>
    place(
      '.cursor/vextal-tarrowind-backups/.vextal.tarrowind-command.json',
      JSON.stringify({ pid: process.pid, start }),
    );
  expect(await change('cursor', 'install', running)).toBe(cursor.busy);

  // Two failures of one command: the first gives no known cause although it mentions the home, so
  // the fallback is shown. The second begins with EBUSY, which is told as busy.
  agents.codex.fault('plugin add', { exitCode: 1, stderr: `Cannot use ${home}/.codex` });
  expect(await change('codex', 'install')).toBe('Try again.');
  agents.codex.fault('plugin add', { exitCode: 1, stderr: `EBUSY ${home}` });
  expect(await change('codex', 'install')).toBe(codex.busy);

  agents.agy.home.change<AgySettings>({ isOlder: true });
  expect(await change('antigravity', 'install')).toBe('done');
  // The command runs but removes nothing. The uninstall must notice that the plugin is still
  // there.
  agents.agy.fault('plugin uninstall', { effect: false });
  expect(await change('antigravity', 'uninstall')).toBe(antigravity.stillActive);

  agents.codex.fault('plugin add');
  const copies = '.config/vextal/native-marketplaces/codex';
  // Adds a foreign file to the copy whose folder name starts with a digit. The folder is looked up
  // when meanwhile runs, after the plan has been made.
  const spoil = () => place(`${copies}/${readdirSync(join(home, copies)).find((name) => /^\d/.test(name))}/x`, 'mine');
  expect(await change('codex', 'install', spoil)).toBe(releaseChanged.of({ agent: 'Codex', folder: 'codex' }));
  // With the spoiled copy gone, the same install goes through.
  rmSync(join(home, copies), { recursive: true });
  expect(await change('codex', 'install')).toBe('done');

  // A release that is not found and a service that cannot be reached get different sentences. The
  // stop comes last, as the service is not started again.
  await standIn.fault({ path: '/dist/*', status: 404 });
  expect(await change('codex', 'install')).toBe(pluginFailures.releaseMissing);
  await standIn.stop();
  expect(await change('codex', 'install')).toBe(appFailures.outage);
});
