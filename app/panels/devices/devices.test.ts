/*
 * Drives the devices panel in a page against a scripted device host, through pairing, approval,
 * revoking, remote access and model keys. A test replaces a host method to stage a refusal or to
 * hold a reply back, acts as the user would, and waits for the note that the panel shows. It then
 * compares callsOf with the arguments that should have reached the host. Where a retry has to
 * succeed, the working method is put back first.
 */
import { deviceCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { describe, expect, test } from 'vitest';
import { listenToEntries } from '../../windows/testing/open-page.ts';
import { provider, SHOP, TIDES, workspaces } from '../testing/records.ts';
import {
  agentWithKeys,
  desk,
  deviceHost,
  FALLBACK,
  laptop,
  lost,
  OWN_FINGERPRINT,
  offerOf,
  openDevices,
  openSettings,
  PAIRED,
} from './testing/open-devices.ts';
import { fail } from './testing/role-records.ts';

const RATE_LIMITED = deviceCodeMessages.NATIVE_DEVICE_RATE_LIMITED;

/**
 * Throws a known message followed by its code in brackets. As it returns never, it fits in place
 * of a host method of whatever result type.
 */
function refuse(): never {
  throw new Error(`${RATE_LIMITED} [NATIVE_DEVICE_RATE_LIMITED]`);
}

describe('the way in', () => {
  test('without a linked folder the panel cannot be opened, until one is linked', async () => {
    const { page, agent, show, button } = await openSettings(deviceHost(), {
      ...agentWithKeys(),
      workspaces: () => [],
    });
    await page.getByRole('button', { name: 'Manage devices', disabled: true }).waitFor();
    agent.workspaces = () => workspaces;
    // Linking a folder does not by itself enable the button here; showing the settings again makes
    // the panel look for a project.
    await show('settings');
    await button('Manage devices').click();
    await page.getByText(PAIRED).waitFor();
  });

  test('it opens on the folder of the Agents screen, or tells why it does not', async () => {
    const { page, agent, button, panel, noted, callsOf, focused } = await openSettings();
    agent.selectedWorkspace = fail;
    await button('Manage devices').click();
    await page.getByText('Could not load your project folders.').waitFor();

    agent.selectedWorkspace = () => ({ root: TIDES });
    await button('Manage devices').click();
    await noted(PAIRED);
    // The one call is for the folder selected at the second attempt. The failed first attempt
    // asked for no status.
    expect(callsOf('nativeDevices.status')).toEqual([[TIDES]]);
    expect(await focused()).toBe('Paired devices');
    expect(await panel.getByRole('combobox', { name: 'Project' }).getByRole('option').allTextContents()).toEqual([
      `Storefront · ${SHOP}`,
      'Gone · /work/gone',
      `tides · ${TIDES}`,
    ]);
  });

  test('a screen reader is told that its lists can be used once it has been read', async () => {
    const { page, button, noted } = await openSettings();
    const entries = await listenToEntries(page);
    await button('Manage devices').click();
    await noted(PAIRED);
    await expect.poll(entries).toContain(`Storefront · ${SHOP}`);
  });

  test('the end of the sign-in takes panel and entry away, and ends the action that runs', async () => {
    const { page, host, button, push, show, panel, callsOf } = await openDevices();
    // The reply is held back, so that the sign-in ends while the save is still running.
    const saved = Promise.withResolvers<{ enabled: boolean; project: null }>();
    host.remoteSet = () => saved.promise;
    await button('Save remote access').click();
    await push('onNativeSessionInvalidated');
    await panel.waitFor({ state: 'detached' });
    saved.resolve({ enabled: true, project: null });
    await show('settings');
    // A round trip to the host and one more frame give the late reply time to take effect, so that
    // the count below would catch a refresh it caused.
    await page.evaluate('tarrowind.getAutostart().then(() => new Promise(requestAnimationFrame))');
    // The single status call is the one from opening the panel; the save that finished after the
    // sign-in ended led to no other.
    expect([await button('Manage devices').count(), callsOf('nativeDevices.status').length]).toEqual([0, 1]);
  });
});

test('this computer is paired by keyboard, and a refused code leaves the form open', async () => {
  const host = deviceHost([]);
  const { page, panel, button, noted, callsOf, focused } = await openDevices(host);
  await noted('Pair this computer to get started.');
  expect(await panel.getByRole('heading', { level: 3 }).allTextContents()).toEqual(['Pair this computer']);
  await panel.getByLabel('Device name').fill(' Desk ');
  await page.keyboard.press('Enter');
  await noted('Confirm that you want to pair this computer.');
  await panel.getByText(/^Confirmation code: 04718263\. Expires 12:10:00\sPM\.$/).waitFor();
  expect(await focused()).toBe('Type the confirmation code');
  // The code is the description of the focused field, so a screen reader can give it without the
  // user having to leave the field.
  expect(await page.locator(':focus').getAttribute('aria-description')).toBe('04718263');

  const { pairConfirm } = host;
  host.pairConfirm = refuse;
  // The last digit is wrong, 0 in place of 3, so the field itself is marked invalid.
  await page.keyboard.type('04718260\n');
  expect(await panel.locator('input:invalid').getAttribute('title')).toBe('The code shown above');
  await panel.getByLabel('Type the confirmation code').fill('');
  // This is the right code with a trailing space, which is dropped before it is sent. The refusal
  // that follows comes from the host.
  await page.keyboard.type('04718263 \n');
  await noted(RATE_LIMITED);
  expect(await focused()).toBe('Type the confirmation code');
  // A refresh must not end a pairing under way: the confirm button below still works with the same
  // challenge and the code already typed.
  await button('Refresh devices').click();
  await noted('Pair this computer to get started.');

  Object.assign(host, { pairConfirm });
  await button('Confirm pairing').click();
  await noted('This computer is paired.');
  expect(await focused()).toBe('Paired devices');
  // The label goes out trimmed. Index 1 is the confirmation after the refused one, and it carries
  // the same challenge.
  expect([callsOf('nativeDevices.pairStart'), callsOf('nativeDevices.pairConfirm')[1]]).toEqual([
    [[{ cwd: SHOP, label: 'Desk' }]],
    [{ cwd: SHOP, challengeId: 'challenge', confirmationCode: '04718263' }],
  ]);
  // One click selects the whole fingerprint, ready for copying.
  await panel.locator('.fingerprint').click();
  expect(await page.evaluate(() => getSelection()?.toString().trim())).toBe(OWN_FINGERPRINT);
});

test('a device is approved only by what the user types: its listed fingerprint is nowhere in the page', async () => {
  const host = deviceHost();
  const { page, panel, row, button, noted, callsOf, focused } = await openDevices(host);
  const buttonsOf = (label: string) => row(label).getByRole('button').allTextContents();
  expect(await Promise.all(['Desk', 'Laptop', 'Phone', 'Lost'].map(buttonsOf))).toEqual([
    ['Revoke device access'],
    ['Revoke device access'],
    ['Review device', 'Revoke device access'],
    [],
  ]);

  await button('Review device').click();
  // Half an entry is abandoned here; the count of 0 characters further down shows that cancelling
  // threw it away.
  await panel.getByLabel('Fingerprint from the other device').fill('half');
  await button('Cancel').click();
  expect(await focused()).toBe('Review device');
  await page.keyboard.press('Enter');
  await panel.getByRole('form', { name: 'Approve Phone' }).getByText('0 of 43 characters').waitFor();
  // Looks through the markup with its attributes as well as the text, so the listed fingerprint in
  // a title or data attribute would fail it too.
  expect(`${await page.content()} ${await panel.textContent()}`).not.toContain('Listed');

  const { trust } = host;
  host.trust = () => Promise.reject(new Error('Refused. [NATIVE_DEVICE_FINGERPRINT]'));
  // Typed in groups of four, so that abcdefgh becomes abcd efgh with a space after each group. The
  // spaces must be gone from what reaches the host.
  await page.keyboard.type(`${OWN_FINGERPRINT.replace(/..../g, '$& ')}\n`);
  await noted(/^That is not this device’s fingerprint\./);
  Object.assign(host, { trust });
  await button('Approve device').click();
  await noted('Device approved on this computer.');
  // Index 1 is the second attempt; the first was refused, and the typed fingerprint stayed in the
  // form for it.
  expect(callsOf('nativeDevices.trust')[1]).toEqual([{ cwd: SHOP, deviceId: 'phone', fingerprint: OWN_FINGERPRINT }]);
  expect(await row('Phone').textContent()).toContain('Trusted for encrypted exchanges');
});

test('revoking is asked for first, and revoking this computer leads back to pairing', async () => {
  const { panel, row, answer, noted, callsOf, focused } = await openDevices();
  await row('Desk').getByRole('button').click();
  await answer('Cancel');
  // Cancelling reaches no host method and puts the focus back on the button that opened the
  // question.
  expect([callsOf('nativeDevices.revoke'), await focused()]).toEqual([[], 'Revoke device access']);
  await row('Desk').getByRole('button').click();
  await answer('Revoke device access');
  await noted('Device access revoked. Tasks on that computer were not stopped.');
  expect(callsOf('nativeDevices.revoke')).toEqual([[{ cwd: SHOP, deviceId: desk.deviceId }]]);
  // Desk is this computer, so the lists and the sharing of model access go, and only the pairing
  // form is left.
  expect(await panel.getByRole('heading', { level: 3 }).allTextContents()).toEqual(['Pair this computer']);
  expect([await panel.getByText('Share model access').count(), await focused()]).toEqual([0, 'Paired devices']);
});

test('during an action every control is disabled; afterwards the focus is back, and no raw failure is shown', async () => {
  const { host, panel, button, noted, focused } = await openDevices();
  // The promise stays open for as long as the test needs the action to be running, and is then
  // rejected.
  const renewal = Promise.withResolvers<never>();
  host.renew = () => renewal.promise;
  await button('Refresh secure access').click();
  // Counts the controls still enabled, of whatever kind, so a control newly added to the panel is
  // covered too.
  await expect.poll(() => panel.locator(':is(button, input, select):enabled').count()).toBe(0);
  // An error without a known code must lead to the fallback text, not to its own words.
  renewal.reject(new Error('raw words'));
  await noted(FALLBACK);
  expect(await focused()).toBe('Refresh secure access');
});

describe('remote access', () => {
  // Runs once with each of the two reads failing, since either one could leave the state of the
  // previous project on show.
  test.each(['status', 'remoteStatus'] as const)("is never another project's, though %s fails", async (failing) => {
    const { host, panel, button, choose, noted, callsOf } = await openDevices();
    await panel.getByRole('checkbox').check();
    await button('Save remote access').click();
    await panel.getByText('Enabled for this project.').waitFor();

    const working = host[failing];
    // Set before the project changes. Remote access is on for the first project by then, so a
    // value carried over would be seen.
    host[failing] = refuse;
    await choose('Project', TIDES);
    await noted(RATE_LIMITED);
    expect([await button('Save remote access').count(), await panel.getByRole('listitem').count()]).toEqual([0, 0]);

    Object.assign(host, { [failing]: working });
    await button('Refresh devices').click();
    await panel.getByText('Remote tasks are off for this project.').waitFor();
    expect(await panel.getByRole('checkbox').isChecked()).toBe(false);
    // Only the save in the first project reached the host; changing projects and refreshing wrote
    // nothing.
    expect(callsOf('nativeDevices.remoteSet')).toEqual([[SHOP, true]]);
  });

  test('is shown as on once it is, though the refresh after it fails', async () => {
    const { host, panel, button, noted } = await openDevices();
    // Only the read is refused, so the save itself succeeds and the failure comes from the refresh
    // that follows it.
    host.status = refuse;
    await panel.getByRole('checkbox').check();
    await button('Save remote access').click();
    await noted(RATE_LIMITED);
    expect(await panel.getByText('Enabled for this project.').count()).toBe(1);
  });

  test('asks for the permissions of macOS only on a Mac', async () => {
    const { panel } = await openDevices();
    // The expected word follows the machine that runs the test, so one run checks only one of the
    // two wordings.
    const system = process.platform === 'darwin' ? 'macOS' : 'system';
    await panel.getByText(`Provider sign-in and ${system} permissions`).waitFor();
  });
});

describe('model keys', () => {
  test('a failed send is repeated under its id, and any other send gets a new one', async () => {
    const { host, panel, button, choose, answer, idle, callsOf } = await openDevices();
    await panel.getByText('Share model access').click();
    // Only approved devices are offered: Phone, which still awaits its review in the list, is
    // missing.
    expect(await panel.locator('details option').allTextContents()).toEqual([
      ...['Choose a model connection', provider.name],
      ...['Choose an approved device', 'Laptop', 'Tablet'],
    ]);
    const ids = () => callsOf('nativeDevices.keyOffer').map(([request]) => Object(request).requestId);
    async function sendTo(device: string) {
      const before = ids().length;
      await choose('Model connection', provider.id);
      await choose('Approved device', device);
      await button('Send encrypted model key').click();
      await answer('Send key');
      // First waits for the request to be recorded, then for the action to end, because the
      // controls are disabled while it runs and the next send needs them.
      await expect.poll(ids).toHaveLength(before + 1);
      await idle();
    }

    const { keyOffer } = host;
    host.keyOffer = refuse;
    await sendTo('laptop');
    await sendTo('laptop');
    await sendTo('tablet');
    Object.assign(host, { keyOffer });
    await sendTo('tablet');
    await sendTo('tablet');
    // Each id is replaced by the index of its first use. The second send to the laptop repeats id
    // 0 after a failure. The tablet gets a new id at 2, which is repeated at 3 and succeeds there,
    // so the last send, though to the same device, starts a new one at 4.
    expect(ids().map((id, _, all) => all.indexOf(id))).toEqual([0, 0, 2, 2, 4]);
  });

  test('an offer can be accepted only for a connection that is approved here', async () => {
    const { host, panel, row, button, noted, callsOf } = await openDevices();
    await panel.getByText('Share model access').click();
    await button('Check incoming model access').click();
    await noted('No incoming model access.');

    const offer = offerOf(provider.id, laptop);
    // The second offer names a connection that is not approved here and a device that is not in
    // the list, so its row can show only general words for both.
    host.keyOffers = () => ({ offers: [offer, offerOf('unapproved', { ...lost, deviceId: 'unlisted' })] });
    await button('Check incoming model access').click();
    await noted('Review incoming model access below.');
    expect(await row(provider.name).textContent()).toMatch(/From Laptop · expires 1\/1\/2030, 12:10/);
    expect(await row('Model connection').textContent()).toMatch(/From approved device .* in Models first\.$/);
    await button('Accept model access').click();
    await noted('API key saved in this computer’s protected storage.');
    expect(callsOf('nativeDevices.keyAccept')).toEqual([
      [{ cwd: SHOP, offerId: offer.offerId, endpointId: provider.id }],
    ]);
    // The accepted offer leaves the list, while the one that cannot be accepted yet stays.
    expect([await row(provider.name).count(), await row('Model connection').count()]).toEqual([0, 1]);
  });

  test('are not offered without the local agent', async () => {
    const agent = { ...agentWithKeys(), available: () => ({ available: false }) };
    const { panel, noted } = await openDevices(deviceHost(), agent);
    // Waits until the devices have been read, so that the missing section is not just one that has
    // yet to appear.
    await noted(PAIRED);
    expect(await panel.getByText('Share model access').count()).toBe(0);
  });
});
