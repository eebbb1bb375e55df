import { deviceOperations } from '@tarrowind/core/devices/requests/request-names.ts';
import { deviceCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { expect, test } from 'vitest';
import { pretendWindow } from '../testing/pretend-window.ts';
import { startShell } from '../testing/start-shell.ts';

const refusal = (code: keyof typeof deviceCodeMessages) => ({ refused: `${deviceCodeMessages[code]} [${code}]` });

test('without the preview the panel is told so, and every request is refused', async () => {
  const send = pretendWindow((await startShell()).shell, 'manager');
  expect(await send('nativeDevices.available')).toEqual({ available: false });
  for (const operation of deviceOperations) {
    expect(await send(`nativeDevices.${operation}`, '/work')).toEqual(refusal('NATIVE_DEVICE_UNAVAILABLE'));
  }
});

test("the service's failures reach the page as fixed sentences, and the log keeps their cause", async () => {
  const { shell, engine, standIn, log } = await startShell({ preview: true });
  const { root: cwd } = await engine.links.linkWorkspace(temporaryFolder(), demo.accountId, demo.projects[0].id);
  const send = pretendWindow(shell, 'manager');
  expect(await send('nativeDevices.available')).toEqual({ available: true });
  expect(await send('nativeDevices.list', cwd)).toEqual({ devices: [] });
  expect(await send('nativeDevices.list', temporaryFolder())).toEqual(refusal('NATIVE_DEVICE_PROJECT_REQUIRED'));

  expect(await send('nativeDevices.pairStart', { cwd, label: ' ' })).toEqual(refusal('NATIVE_DEVICE_UNAVAILABLE'));
  expect(log.lines.join('\n')).toContain('pairStart was refused: Invalid device metadata');

  await standIn.fault({ path: '/agent/native/devices', status: 503 });
  expect(await send('nativeDevices.list', cwd)).toEqual(refusal('NATIVE_DEVICE_SERVICE_UNAVAILABLE'));
});
