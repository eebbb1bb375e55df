/*
 * Builds a fake device service in memory and opens the manager page on it, so that tests can drive
 * the devices panel through its visible controls. The record builders make devices and key offers;
 * deviceHost keeps a changing list of them, and its answers are worked out from that list at the
 * time of each call. openSettings hands the device host and an agent host to the page and adds
 * helpers for finding rows, choosing options and waiting. openDevices goes one step further and
 * returns once the panel has been opened and has settled.
 */
import type { DeviceRecord, IncomingKeyOffer } from '@tarrowind/core/devices/requests/table.ts';
import { openWindow } from '../../../manager/testing/open-window.ts';
import type { PageAnswers, PageOptions } from '../../../windows/testing/show-page.ts';
import { agentHost } from '../../testing/open-panels.ts';
import { localServer, provider } from '../../testing/records.ts';
import { statusOf } from './role-records.ts';

type DeviceAnswers = NonNullable<PageAnswers<'manager'>['nativeDevices']>;

export const PAIRED = 'This computer is paired. Approve another device to exchange model access.';
export const FALLBACK = 'Couldn’t complete this device action. Check your account and try again.';
export const OWN_FINGERPRINT = 'q3Zl-O0I1x_9TbWm7KcRv2HdYs8LpEa4NfUg6JiXo5A';
/**
 * Six letters and 37 fillers make 43 characters, the same length as the fingerprint of this
 * computer, while the readable start tells the two apart in a test.
 */
export const LISTED_FINGERPRINT = 'Listed'.padEnd(43, 'x');
/**
 * Ten minutes after NOON in the role records, so pairings and offers are still open when a test
 * stops its clock there.
 */
const EXPIRY = '2030-01-01T12:10:00.000Z';

/**
 * The id is the label in lower case, so "Desk" becomes "desk", and two devices whose labels differ
 * just in case would share an id. The facts are spread last and can override any default, the id
 * included.
 */
export function deviceOf(label: string, facts: Partial<DeviceRecord> = {}): DeviceRecord {
  const identity = { accountId: 'account', deviceId: label.toLowerCase(), epoch: 1, publicKey: 'key' };
  return {
    ...identity,
    label,
    revoked: false,
    trusted: false,
    isSelf: false,
    fingerprint: LISTED_FINGERPRINT,
    ...facts,
  };
}

/**
 * The offer id is derived from the endpoint, so two offers for the same endpoint also share an id,
 * whoever sent them.
 */
export function offerOf(endpointId: string, sender: DeviceRecord): IncomingKeyOffer {
  return {
    offerId: `of ${endpointId}`,
    endpointId,
    sender,
    fingerprint: '',
    protocol: 'openai-chat',
    expiresAt: EXPIRY,
  };
}

/**
 * These records are shared by the tests that import them. The host below replaces a changed device
 * with a copy, so a trust or revoke in one test does not leak into the next.
 */
export const desk = deviceOf('Desk', { isSelf: true });
export const laptop = deviceOf('Laptop', { trusted: true });
export const tablet = deviceOf('Tablet', { trusted: true });
export const phone = deviceOf('Phone');
export const lost = deviceOf('Lost', { revoked: true });

/** A device service that agrees to everything. This computer is paired while it is among the devices, unrevoked. */
export function deviceHost(devices = [desk, laptop, tablet, phone, lost]): DeviceAnswers {
  // Folders with remote access switched on. The set belongs to one host, so a new host starts with
  // none.
  const remote = new Set<string>();
  const access = (cwd: string) => ({ enabled: remote.has(cwd), project: null });
  // Puts a new array with a changed copy in place of the old one, leaving the caller's array as it
  // was. An unknown id changes nothing, yet trust and revoke still report success.
  const change = (id: string, facts: Partial<DeviceRecord>) => {
    devices = devices.map((device) => (device.deviceId === id ? { ...device, ...facts } : device));
  };
  const fingerprint = OWN_FINGERPRINT;
  return {
    available: () => ({ available: true }),
    status() {
      // Pairing is read off the list instead of being stored. Revoking "desk" therefore makes the
      // next status unpaired, and an empty list is unpaired from the start.
      const paired = devices.some(({ isSelf, revoked }) => isSelf && !revoked);
      return { enabled: true, paired, identity: desk, fingerprint };
    },
    list: () => ({ devices }),
    pairStart: () => ({
      challengeId: 'challenge',
      confirmationCode: '04718263',
      expiresAt: EXPIRY,
      device: desk,
      fingerprint,
    }),
    pairConfirm() {
      // Any earlier record of this computer is dropped first, a revoked one too. Otherwise pairing
      // again would list it twice.
      devices = [desk, ...devices.filter(({ isSelf }) => !isSelf)];
      return { paired: true, identity: desk, fingerprint };
    },
    trust({ deviceId }) {
      change(deviceId, { trusted: true });
      return { trusted: true };
    },
    revoke({ deviceId }) {
      // Trust is withdrawn together with the revocation, so no device revoked here stays both
      // trusted and revoked.
      change(deviceId, { revoked: true, trusted: false });
      return { revoked: true };
    },
    renew: () => ({ deviceId: desk.deviceId, epoch: 1, tokenExpiresAt: EXPIRY }),
    remoteStatus: access,
    remoteSet(cwd, enabled) {
      // Picks the method of the set by the flag. Setting the same value twice is harmless, since a
      // set ignores a repeated add or delete.
      remote[enabled ? 'add' : 'delete'](cwd);
      return access(cwd);
    },
    keyOffer: ({ requestId }) => ({ sent: true, requestId }),
    keyOffers: () => ({ offers: [] }),
    keyAccept: () => ({ configured: true, provider: 'openai-chat', updated_at: EXPIRY }),
    workflowStatus: () => statusOf([]),
    workflowChoices: () => ({ personas: [] }),
  };
}

export function agentWithKeys() {
  // An endpoint that awaits approval, beside two others, lets tests see how the panel treats it.
  // It needs its own id because it is copied from the same provider record.
  const unapproved = { ...provider, id: 'unapproved', name: 'Unapproved', approved: false };
  return agentHost({ endpoints: [localServer, { ...provider, approved: true }, unapproved] });
}

/** Opens the manager page on Settings. Both hosts can be changed as the test goes. */
export async function openSettings(host = deviceHost(), agent = agentWithKeys(), options?: PageOptions) {
  const shown = await openWindow({ nativeDevices: host, nativeAgent: agent }, options);
  await shown.show('settings');
  const panel = shown.page.getByRole('region', { name: 'Paired devices' });
  // The refresh button being enabled is taken as the sign that no action is running, so helpers
  // wait for it before a test goes on.
  const idle = () => panel.getByRole('button', { name: 'Refresh devices', disabled: false }).waitFor();
  return {
    ...shown,
    host,
    agent,
    panel,
    idle,
    /** Waits until the status line says this, and the action is over. */
    noted: (text: string | RegExp) =>
      panel.locator('.status-line').getByText(text, { exact: true }).waitFor().then(idle),
    // The title must match a whole text inside the row. "Desk" would not find a row titled
    // "Desktop".
    row: (title: string) => panel.getByRole('listitem').filter({ has: shown.page.getByText(title, { exact: true }) }),
    choose: (label: string, option: string) => panel.getByRole('combobox', { name: label }).selectOption(option),
    answer: (name: string) => shown.page.getByRole('alertdialog').getByRole('button', { name }).click(),
    // A checkbox or text box has no text of its own, so the text of the label around it is
    // returned when there is one.
    focused: () =>
      shown.page.evaluate(() => (document.activeElement?.closest('label') ?? document.activeElement)?.textContent),
  };
}

/** The same, with the panel open and read. */
export async function openDevices(...given: Parameters<typeof openSettings>) {
  // The parameters are taken from openSettings, so both functions accept the same hosts and
  // options. The banner is awaited before the idle check, because an enabled refresh button alone
  // doesn't prove that a status has been shown.
  const shown = await openSettings(...given);
  await shown.button('Manage devices').click();
  await shown.panel.locator('.status-line .banner').waitFor();
  await shown.idle();
  return shown;
}
