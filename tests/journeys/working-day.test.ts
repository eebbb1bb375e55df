/*
 * Leads one app through a day after an autostart launch: notes taken with the service down and up,
 * an attempt to overwrite the window's bridge, private mode set from the tray, the page and the
 * service, and a crash of the page. The steps share the app and the service, so their order
 * counts. `takeNotes` and `followPrivateMode` both stop the service and start it again before they
 * return. The crash comes last, since the manager page that the steps before it use does not
 * outlive it. At the end the app must have printed nothing and logged no stray failure.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { TrayIcons } from '../../app/shell/tray/icon.ts';
import type { LaunchedApp } from '../../app/testing/launch-app.ts';
import { goTo } from '../../app/testing/user-steps.ts';
import { managerContract } from '../../app/windows/bridge/contracts.ts';
import { MODE_NAMES } from '../../app/windows/bridge/records/active-private-mode.ts';
import { membersOf } from '../../app/windows/bridge/wiring.ts';
import { AT_LOGIN, launch, strayFailures, trayLines } from './testing/journey.ts';

test('from login on the app keeps notes and private mode true through outages, and outlives a crash', async () => {
  const standIn = await startStandIn();
  await standIn.signIn();
  const app = await launch(AT_LOGIN);
  await expect.poll(() => trayLines(app)).toContain('Vextal — signed in');
  // The process that answers must be the one launched here, not another instance.
  expect(await app.status()).toMatchObject({ pid: app.process.pid });
  expect(app.desktop.browserProfile(), 'no browser was started').toBe('');

  await takeNotes(app, standIn);
  await app.desktop.clickTray();
  const manager = await app.desktop.page('manager.html');
  await manager.getByRole('radio', { name: 'Normal', checked: true }).waitFor();
  await tamperWithBridge(manager);
  await followPrivateMode(app, standIn, manager);
  await crashAndReopen(app, manager);
  expect([app.output, strayFailures(app)]).toEqual(['', []]);
});

async function takeNotes(app: LaunchedApp, standIn: StandIn): Promise<void> {
  const [shop] = standIn.demo.projects;
  await standIn.stop();
  await writeNote(app, 'Staging is reset on Mondays.', 'Saved locally — will sync when you’re signed in and online ✓');
  // The note was accepted while the service was down, so nothing may have arrived yet.
  expect(await standIn.memories()).toEqual([]);

  // The next note that gets through takes the waiting one along.
  await standIn.start();
  await writeNote(app, 'Refunds need a second pair of eyes.', 'Remembered ✓', `Robin Vale / ${shop.name}`);
  // The list has the newer note first. The waiting one was written without a scope and so belongs
  // to no project.
  await expect
    .poll(() => standIn.memories())
    .toMatchObject([
      { body: 'Refunds need a second pair of eyes.', project_id: shop.id },
      { body: 'Staging is reset on Mondays.', project_id: null },
    ]);
}

/** The window closes by itself soon after its answer, so the page reports each of its sentences as it shows it. */
async function writeNote({ desktop }: LaunchedApp, text: string, answer: string, scope?: string): Promise<void> {
  await desktop.clickTray('Remember something…');
  const page = await desktop.page('remember.html');
  // Kept in the test and not in the page, so the sentences can still be read after the window has
  // closed.
  const said: string[] = [];
  page.on('console', (message) => said.push(message.text()));
  // The status line is looked up even while hidden, because the observer must be in place before
  // Enter brings the answer.
  await page.getByRole('status', { includeHidden: true }).evaluate((line) => {
    const changes = { childList: true, characterData: true, subtree: true };
    new MutationObserver(() => console.info(line.textContent)).observe(line, changes);
  });
  if (scope) await page.getByLabel('Scope').selectOption({ label: scope });
  await page.getByLabel('Note').fill(text);
  // The wait for the closing starts before the key is pressed, otherwise a window that closes
  // quickly could be missed.
  await Promise.all([page.waitForEvent('close'), page.keyboard.press('Enter')]);
  expect(said.at(-1)).toBe(answer);
}

async function tamperWithBridge(manager: Page): Promise<void> {
  const members = await manager.evaluate(() => {
    // Tries to overwrite each member and gives the dotted paths of the functions: `save` in a
    // group `notes` becomes `notes.save`. A member that did change gives a sentence instead, which
    // then fails the comparison with the contract.
    const walk = (group: object, prefix: string): string[] =>
      Object.entries(group).flatMap(([name, member]) => {
        // `Reflect.set` returns false where an assignment in strict mode would throw, so the walk
        // goes on past a member that resists.
        Reflect.set(group, name, null);
        if (Reflect.get(group, name) !== member) return [`${prefix}${name} was replaced`];
        return typeof member === 'function' ? [prefix + name] : walk(member, `${prefix}${name}.`);
      });
    // The whole bridge is tried first. Had this worked, the walk would find an empty object and no
    // members.
    Reflect.set(globalThis, 'tarrowind', {});
    return walk(Reflect.get(globalThis, 'tarrowind'), '');
  });
  const declared = membersOf(managerContract);
  expect(members).toEqual([...declared.keys()]);

  // Only a request that has a handler is refused for its arguments, and then nothing is done.
  const requests = members.filter((path) => declared.get(path)?.kind === 'call' && path !== 'ready');
  const refusals = await manager.evaluate((paths) => {
    const memberAt = (path: string) =>
      path.split('.').reduce((group, name) => group[name], Reflect.get(globalThis, 'tarrowind'));
    // Spreading the string passes its 8 characters as 8 arguments. The `catch` turns each refusal
    // into its message.
    return Promise.all(paths.map((path) => memberAt(path)(...'too many').catch((error: Error) => error.message)));
  }, requests);
  // Equal messages collapse into one, so a single request that answered differently would add a
  // second element.
  expect(new Set(refusals)).toEqual(new Set(['This request has more arguments than it takes.']));
}

async function followPrivateMode(app: LaunchedApp, standIn: StandIn, manager: Page): Promise<void> {
  // The end is counted from now, and the focus event makes the page look at the account again.
  const setAtService = async (private_level: PrivateModeLevel, lastsMs: number) => {
    const private_until = new Date(Date.now() + lastsMs).toISOString();
    await standIn.update('accounts', standIn.demo.accountId, { private_level, private_until });
    // A headless window never loses the focus, so it cannot be given it back.
    await manager.evaluate(() => dispatchEvent(new Event('focus')));
  };
  const icons = await TrayIcons.load();
  const placesThatShow = async (level: PrivateModeLevel) => {
    const mode = MODE_NAMES[level];
    // The icon's colour may be any of the three at that moment, so the picture is compared with
    // all of them. Only the level is fixed.
    const ringed = (['green', 'yellow', 'red'] as const).map((color) =>
      Buffer.from(icons.trayIcon(color, level)[0]!.pixels).toString('base64'),
    );
    const places = {
      banner: await manager.getByText(`${mode} mode is on until`).count(),
      home: await manager.getByRole('radio', { name: mode, checked: true }).count(),
      ring: ringed.includes(app.desktop.tray()?.image?.pixels ?? ''),
      toolTip: app.desktop.tray()?.toolTip.includes(`${mode} mode on`),
      menu: trayLines(app).some((line) => line.startsWith(`Mode: ${mode} until`)),
    };
    // Names the places in the order of the object above, which the expected lists must follow. A
    // count of 0 and a missing tray both mean that the place does not show it.
    return Object.entries(places).flatMap(([place, shows]) => (shows ? [place] : []));
  };

  for (const mode of ['Private', 'Normal']) {
    await app.desktop.clickTray(mode);
    await expect.poll(() => trayLines(app)).toContain(`Mode: ${mode}`);
    await manager.getByRole('radio', { name: mode, checked: true }).waitFor();
  }
  await choosePrivateByKeyboard(app, manager);

  // Two minutes leave time to see the mode in all five places before it ends.
  await setAtService('private', 120_000);
  await expect.poll(() => placesThatShow('private')).toEqual(['banner', 'home', 'ring', 'toolTip', 'menu']);

  // Too short to be sure of seeing it on a busy machine. That the long one has gone proves that it was read.
  await setAtService('read_only', 3000);
  await expect.poll(() => placesThatShow('private')).toEqual([]);
  // With the service stopped, nothing can tell the app that Read-only is over. It has to notice
  // the end of the 3 seconds by itself.
  await standIn.stop();
  await expect.poll(() => placesThatShow('read_only')).toEqual([]);
  expect(trayLines(app)).toContain('Mode: Normal');
  // Later steps find the service running again.
  await standIn.start();
}

/** The keys pass Read-only on their way, and must not put it on. */
async function choosePrivateByKeyboard(app: LaunchedApp, manager: Page): Promise<void> {
  await goTo(manager, 'Settings');
  await manager.getByRole('combobox', { name: /^Private and read-only mode/ }).focus();
  // The arrows and End only move through the options. Enter is what chooses, and End makes that
  // the last one.
  for (const key of ['ArrowDown', 'ArrowDown', 'End', 'Enter']) await manager.keyboard.press(key);
  await expect.poll(() => trayLines(app)).toContain('Mode: Private');
  // The record of what the desktop was asked keeps earlier menus too, so even a brief switch to
  // Read-only would be found here.
  expect(JSON.stringify(app.desktop.asked())).not.toContain('Mode: Read-only');
  await app.desktop.clickTray('Normal');
  await goTo(manager, 'Home');
}

async function crashAndReopen(app: LaunchedApp, manager: Page): Promise<void> {
  const place = { left: 160, top: 90, width: 1000, height: 720 };
  const { session, windowId } = await windowOf(manager);
  await session.send('Browser.setWindowBounds', { windowId, bounds: place });
  const savedPlaces = join(homedir(), '.config', 'Vextal Tarrowind', 'window-state.json');
  // The place has to be on disk before the crash, or the new window would have nothing to return
  // to.
  await expect.poll(() => readFileSync(savedPlaces, 'utf8')).toContain(`"x":${place.left}`);
  // Not awaited, since a page that crashes may never answer. The empty `catch` keeps the broken
  // call from counting as an unhandled rejection.
  session.send('Page.crash').catch(() => {});
  await expect.poll(() => app.desktop.openFiles()).toEqual([]);

  await app.desktop.clickTray('Help and support…');
  const fresh = await app.desktop.page('manager.html');
  await fresh.getByRole('heading', { level: 1, name: 'Help' }).waitFor();
  // The bounds are asked for anew at each try, as the window may still be moving to its saved
  // place.
  await expect.poll(async () => (await windowOf(fresh)).bounds).toMatchObject(place);
}

/**
 * Opens a new DevTools session at each call and gives it along with the window's id and bounds, so
 * the caller can go on sending commands.
 */
async function windowOf(page: Page) {
  const session = await page.context().newCDPSession(page);
  return { session, ...(await session.send('Browser.getWindowForTarget')) };
}
