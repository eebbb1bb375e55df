import { homedir } from 'node:os';
import { updateManifestUrl } from '@tarrowind/core/engine/release/fetch-manifest.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test } from 'vitest';
import { builtAlteredMain } from '../../app/testing/built-app.ts';
import { launchApp } from '../../app/testing/launch-app.ts';
import { goTo, press } from '../../app/testing/user-steps.ts';
import { builtPages } from '../../app/windows/testing/built-pages.ts';
import { AT_LOGIN, strayFailures, trayLines } from './testing/journey.ts';

const NOTICE = 'Vextal Tarrowind update available';

async function publishUpdate() {
  const standIn = await startStandIn();
  await standIn.signIn();
  await standIn.publishApp({ version: '9.0.0' });
  return standIn;
}

/** It takes itself for an installed app of that system. */
async function launchOn(platform: 'linux' | 'win32') {
  const updates = { enabled: true, channel: 'stable', platform, arch: 'x64' } as const;
  const pages = await builtPages('onboarding.html', 'setup.html', 'manager.html', 'remember.html');
  const installation = { pages, runtimeBundle: temporaryFolder(), updates };
  // Every launch in a test uses the same home, so a second start finds what the first one stored
  // there.
  const app = launchApp({ home: homedir(), args: [AT_LOGIN], installation, alteredMain: await builtAlteredMain() });
  // Registered before the wait, so that an app which never gets ready is stopped too.
  onTestFinished(() => app.stop());
  await app.started();
  return app;
}

test('a new release is announced once and shown everywhere; a forged one is not', async () => {
  const standIn = await publishUpdate();
  const app = await launchOn('linux');
  const notices = () => app.desktop.asked().filter((asked) => asked.kind === 'notice' && asked.title === NOTICE);

  await expect.poll(() => trayLines(app)).toContain('Tarrowind 9.0.0 available…');
  await app.desktop.clickNotice(NOTICE);
  const manager = await app.desktop.page('manager.html');
  await manager.getByText('Tarrowind 9.0.0 is available').waitFor();
  await press(manager, 'Download installer');
  await expect
    .poll(() => app.desktop.asked())
    .toContainEqual({ kind: 'openAddress', target: buildSettings.downloadPageUrl });

  await goTo(manager, 'Connections');
  await manager.getByText('A Tarrowind app update is available.').waitFor();
  await goTo(manager, 'Home');
  await press(manager, 'View update');
  // Emptied so that the count below covers this one press, which must cause exactly one request.
  await standIn.clearRequests();
  await press(manager, 'Check for updates');
  await expect.poll(() => standIn.requests({ path: '/downloads/*' })).toHaveLength(1);
  // The button can be pressed again only when the check is over; the next press must not fall into
  // a running one.
  await manager.getByRole('button', { name: 'Check for updates', disabled: false }).waitFor();

  const signed = await (await serviceFetch(updateManifestUrl)).text();
  // One digit of the signed text changes, from 300000 to 300001, while the rest stays, so the
  // signature no longer fits. If the size were written differently, nothing would be replaced and
  // the wait for the alert would fail.
  await standIn.publishRelease(signed.replace('"size":300000', '"size":300001'));
  await press(manager, 'Check for updates');
  await manager.getByRole('alert').getByText('Update verification failed').waitFor();
  await goTo(manager, 'Home');
  await manager.getByText('App update could not be verified').waitFor();
  await expect.poll(() => trayLines(app)).toContain('Tarrowind update needs attention…');
  await app.desktop.clickTray('Tarrowind update needs attention…');
  await manager.getByRole('heading', { name: 'App updates' }).waitFor();

  // Counts over the whole run: neither the repeated checks nor the forged release may add a second
  // notice.
  expect(notices()).toHaveLength(1);
  expect(await standIn.requests({ path: '/downloads/tarrowind/updates/vextal-*' })).toEqual([]);
  expect([app.output, strayFailures(app)]).toEqual(['', []]);
});

test('an update that waits for its restart is offered again at the next start, without another download', async () => {
  const standIn = await publishUpdate();
  for (const start of ['first', 'second']) {
    const app = await launchOn('win32');
    await app.desktop.clickNotice('Vextal Tarrowind update ready');
    const manager = await app.desktop.page('manager.html');
    await manager.getByRole('button', { name: 'Restart and install' }).waitFor();
    // The user quits without pressing the restart button, which leaves the update waiting for the
    // next start.
    await app.desktop.clickTray('Quit Vextal Tarrowind');
    expect([await app.exited, app.output, strayFailures(app)], start).toEqual([0, '', []]);
  }
  // One request for both starts together: the second offers what the first had fetched.
  expect(await standIn.requests({ path: '/downloads/tarrowind/updates/vextal-*' })).toHaveLength(1);
});
