/*
 * Sends the requests of the devices panel through a pretended manager window and compares the
 * sentences that a person would read. The first test runs without the preview, the second with it.
 * The second is one long story: each step brings about one cause of refusal, checks its sentence
 * and, where later steps need it, puts things right again. Its order therefore matters.
 */
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { deviceOperations } from '@tarrowind/core/devices/requests/request-names.ts';
import type { PairingChallenge } from '@tarrowind/core/devices/requests/table.ts';
import { deviceCodeMessages as messages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { expect, test, vi } from 'vitest';
import { error } from '../../windows/copy/failures/error.ts';
import { pretendWindow } from '../testing/pretend-window.ts';
import { startShell } from '../testing/start-shell.ts';

test('without the preview the panel is told so, and every request is refused', async () => {
  const send = pretendWindow((await startShell()).shell, 'manager');
  expect(await send('nativeDevices.available')).toEqual({ available: false });
  // The argument is the same for all operations, whatever they expect, because the refusal comes
  // before a request is looked at.
  for (const operation of deviceOperations) {
    expect(await send(`nativeDevices.${operation}`, '/work')).toEqual({
      refused: `${messages.NATIVE_DEVICE_UNAVAILABLE} [NATIVE_DEVICE_UNAVAILABLE]`,
    });
  }
});

test('each known cause is told as what it is, whatever the folders are called, and the log keeps it', async () => {
  // The name holds words that also occur in descriptions of failures. If a cause were found by
  // searching a message for such words, this path would lead to the wrong sentence. HOME is set
  // before the shell starts, so that the shell works there.
  const folder = join(homedir(), 'network lock catalog');
  await mkdir(folder);
  process.env.HOME = folder;
  const { shell, engine, standIn, log } = await startShell({ preview: true });
  const link = (project: 0 | 1) => engine.links.linkWorkspace(cwd, demo.accountId, demo.projects[project].id);
  const cwd = join(folder, 'project name');
  await mkdir(cwd);
  await link(0);
  const send = pretendWindow(shell, 'manager');
  // Gives undefined for a request that was not refused, else the sentence that the page makes of
  // the refusal.
  const told = async (member: string, ...values: unknown[]) => {
    const { refused } = (await send(`nativeDevices.${member}`, ...values)) as { refused?: string };
    return refused && error(refused, { fallback: 'Fallback.' });
  };
  expect(await send('nativeDevices.available')).toEqual({ available: true });
  expect(await told('list', cwd)).toBeUndefined();
  // A blank label has no sentence of its own. The panel hears the general one, and the log keeps
  // the real reason.
  expect(await told('pairStart', { cwd, label: ' ' })).toBe(messages.NATIVE_DEVICE_UNAVAILABLE);
  expect(log.lines.join('\n')).toContain('pairStart was refused: Invalid device metadata');

  // A service that answers with 503 and one that cannot be reached are told apart, here and after
  // the stop.
  await standIn.fault({ path: '/agent/native/devices', status: 503 });
  expect(await told('list', cwd)).toBe(messages.NATIVE_DEVICE_SERVICE_UNAVAILABLE);
  await standIn.clearFaults();
  await standIn.stop();
  expect(await told('list', cwd)).toBe(messages.NATIVE_DEVICE_NETWORK_UNAVAILABLE);
  expect(log.lines.join('\n')).toContain("list was refused: Couldn't reach Vextal");
  await standIn.start();

  // A real pairing, carried through with the code from the challenge, so that the next steps are
  // refused for the private mode and not for a missing pairing.
  const { challengeId, confirmationCode } = (await send('nativeDevices.pairStart', {
    cwd,
    label: 'Desk',
  })) as PairingChallenge;
  expect(await told('pairConfirm', { cwd, challengeId, confirmationCode })).toBeUndefined();
  await standIn.update('accounts', demo.accountId, { private_until: 'infinity' });
  expect(await told('remoteSet', cwd, true)).toBe(messages.NATIVE_DEVICE_PRIVATE_MODE);
  expect(await told('workflowChoices', cwd)).toBe(messages.NATIVE_DEVICE_PRIVATE_MODE);

  const keyring = vi.spyOn(shell.desktop.protectedStorage, 'isAvailable').mockResolvedValue(false);
  expect(await told('pairStart', { cwd, label: 'Desk' })).toBe(messages.NATIVE_DEVICE_PROTECTED_STORAGE);
  // Without this the following steps would still run with protected storage unavailable.
  keyring.mockRestore();
  // The records are overwritten with a word that is not valid JSON and that names another cause.
  // Removing the store afterwards lets the next requests get past it.
  const store = userConfigPath('native-devices');
  for (const file of await readdir(store, { recursive: true }))
    if (file.endsWith('.json')) await writeFile(join(store, file), 'network');
  expect(await told('list', cwd)).toBe(messages.NATIVE_DEVICE_STORAGE_UNREADABLE);
  await rm(store, { recursive: true });

  await engine.links.unlinkWorkspace(cwd);
  expect(await told('list', cwd)).toBe(messages.NATIVE_DEVICE_PROJECT_REQUIRED);
  // The folder is linked to a second project, which then vanishes from the service. A deleted
  // folder is told in the same way.
  await link(1);
  await standIn.remove('projects', demo.projects[1].id);
  expect(await told('list', cwd)).toBe(messages.NATIVE_DEVICE_PROJECT_CHANGED);
  await rm(cwd, { recursive: true });
  expect(await told('list', cwd)).toBe(messages.NATIVE_DEVICE_PROJECT_CHANGED);
  await mkdir(cwd);
  // Signing out comes last, since the causes above are met by a signed-in user.
  await send('signOut');
  expect(await told('list', cwd)).toBe(messages.NATIVE_DEVICE_SIGN_IN_REQUIRED);
});
