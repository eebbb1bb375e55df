/*
 * Runs two apps in separate homes against one service and lets them pair, approve each other and
 * pass on a model key. The desk gets the key from a dialog, the laptop from the desk. From early
 * on, each window's JSON traffic is recorded, and at the end the key may be neither in there nor
 * readable in either home. Before that, the test makes sure that the recording did catch the
 * messages of the handover.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { standInProgram } from '@tarrowind/platform/desktop/testing/stand-in-program.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { enablePreview } from '../../app/testing/agent-steps.ts';
import { builtAlteredMain } from '../../app/testing/built-app.ts';
import { approve, pair } from '../../app/testing/device-steps.ts';
import { ask } from '../../app/testing/fixture-pages.ts';
import { launchApp } from '../../app/testing/launch-app.ts';
import { press } from '../../app/testing/user-steps.ts';
import { builtPages } from '../../app/windows/testing/built-pages.ts';
import { AT_LOGIN, strayFailures, trayLines } from './testing/journey.ts';
import { filesWith } from './testing/left-behind.ts';

const KEY = 'heron-tide-4417-lantern';

/** The bridge turns every message into JSON or out of it, in the page. */
function overhear(page: Page) {
  // The handle points to the list inside the page, which goes on growing; its content is fetched
  // at the end of the test.
  return page.evaluateHandle(() => {
    const heard: string[] = [];
    // The original functions are kept first, as the replacements would otherwise call themselves
    // without end.
    const { parse, stringify } = JSON;
    JSON.parse = (text) => {
      heard.push(text);
      return parse(text);
    };
    JSON.stringify = (value) => {
      heard.push(stringify(value));
      return stringify(value);
    };
    return heard;
  });
}

/** An app in a home of its own, signed in as the one user, with a folder linked to the one project. */
async function startComputer(standIn: StandIn, name: string) {
  const home = temporaryFolder();
  const cwd = join(home, 'shop');
  mkdirSync(cwd);
  // Sign-in and preview are written to the home before the launch, so the app finds both when it
  // starts.
  await standIn.signIn({ home });
  await enablePreview(home);
  const installation = { pages: await builtPages('manager.html'), runtimeBundle: temporaryFolder() };
  const app = launchApp({ home, args: [AT_LOGIN], installation, alteredMain: await builtAlteredMain() });
  onTestFinished(() => app.stop());
  await expect.poll(() => trayLines(app)).toContain('Vextal — signed in');
  await app.desktop.clickTray();
  const page = await app.desktop.page('manager.html');
  await page.getByRole('heading', { level: 1 }).waitFor();
  // The page has to be loaded by now, because a navigation would bring back the original JSON
  // functions. It also has to come before the first request that the test makes.
  const messages = await overhear(page);
  await ask(page, 'linkProject', cwd, standIn.demo.accountId, standIn.demo.projects[0].id);
  const shows = (text: string) => page.getByText(text, { exact: true }).waitFor();
  return { name, home, cwd, app, page, messages, shows };
}

/**
 * Derived from the function, so that it follows when a computer gets another property.
 */
type Computer = Awaited<ReturnType<typeof startComputer>>;

test('two computers pair, approve each other and hand over a key that no window ever sees', async () => {
  const standIn = await startStandIn();
  // The list of models is taken out, and the rest describes the connection that both computers are
  // asked to approve.
  const { models: _, ...endpoint } = (await startModels({ key: KEY })).endpoint();
  standInProgram('zenity', `echo ${KEY}`);
  // Both use the same service and user; what they keep for themselves lies in their own homes.
  const both = await Promise.all([startComputer(standIn, 'Desk'), startComputer(standIn, 'Laptop')]);
  const [desk, laptop] = both;
  const aboutKey = ({ page, cwd }: Computer, member: string) =>
    ask(page, `nativeAgent.${member}`, { cwd, endpointId: endpoint.id });
  for (const { app, page, cwd } of both) {
    // The request stays open until the dialog is answered, so waiting for one before starting the
    // other would never end.
    await Promise.all([ask(page, 'nativeAgent.approve', { cwd, endpoint }), app.desktop.answer('Connect model')]);
  }
  expect(await aboutKey(desk, 'setupKey')).toMatchObject({ configured: true });
  // The laptop has the same connection but no key yet. This is the state that the probe after the
  // handover is compared with.
  expect(await aboutKey(laptop, 'probe')).not.toMatchObject({ healthy: true });

  const [ofDesk, ofLaptop] = await Promise.all([pair(desk.page, desk.name), pair(laptop.page, laptop.name)]);
  // One character is changed, so the fingerprint is wrong for certain: one that starts with A gets
  // a B, any other gets an A, as C12 would become A12.
  await approve(desk.page, `${ofLaptop.startsWith('A') ? 'B' : 'A'}${ofLaptop.slice(1)}`);
  await desk.page.getByText('That is not this device’s fingerprint.').waitFor();
  await approve(desk.page, ofLaptop);
  await approve(laptop.page, ofDesk);
  for (const { page, shows } of both) {
    await shows('Device approved on this computer.');
    await page.getByText('Share model access', { exact: true }).click();
  }

  await desk.page.getByRole('combobox', { name: 'Model connection' }).selectOption({ label: endpoint.name });
  await desk.page.getByRole('combobox', { name: 'Approved device' }).selectOption({ label: laptop.name });
  await press(desk.page, 'Send encrypted model key');
  // The first press asks for the sending, and this one confirms it.
  await press(desk.page, 'Send key');
  await desk.shows('Encrypted model access sent. Accept it on the receiving device.');
  await press(laptop.page, 'Check incoming model access');
  await laptop.page.getByText('From Desk · expires').waitFor();
  await press(laptop.page, 'Accept model access');
  await laptop.shows('API key saved in this computer’s protected storage.');
  // The laptop's own key dialog was never used, so the key that makes the probe succeed has to be
  // the one sent by the desk.
  expect(await aboutKey(laptop, 'probe')).toMatchObject({ healthy: true });

  // The recordings live in the pages, so they are fetched before the apps stop.
  const heard = (await Promise.all(both.map(({ messages }) => messages.jsonValue()))).flat().join('\n');
  // Both directions were overheard.
  expect(heard).toContain('"member":"nativeDevices.keyOffer"');
  expect(heard).toContain('"offers":[{"offerId"');
  expect(heard).not.toContain(KEY);
  for (const { app, home } of both) {
    await app.stop();
    // The laptop has stored the key and the desk has entered it, yet a search for its plain text
    // has to find no file in either home. Stopping the app first lets the search see what it
    // leaves behind.
    expect([filesWith(home, KEY), strayFailures(app)]).toEqual([[], []]);
  }
});
