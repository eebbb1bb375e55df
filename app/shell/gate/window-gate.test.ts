/*
 * Sends requests to a started shell and reads from the refusal how far each one got. The router
 * asks the gate first, then whether a removal is running, then the number of arguments, and only
 * then runs the handler, so the sentence that comes back names the step that stopped it. Requests
 * come from a page through `ask`, from a pretended window, or from `forge`, which hands the router
 * a sender of its own making. The tests rely on that order, and would fail if two steps changed
 * places.
 */
import { expect, test } from 'vitest';
import { ask } from '../../testing/fixture-pages.ts';
import { integrations } from '../../windows/bridge/areas/integrations.ts';
import { links } from '../../windows/bridge/areas/settings.ts';
import { setup } from '../../windows/bridge/areas/setup.ts';
import { membersOf } from '../../windows/bridge/wiring.ts';
import type { Shell } from '../shell.ts';
import { WINDOW_KINDS, type WindowKind } from '../surfaces/surface.ts';
import { pretendWindow } from '../testing/pretend-window.ts';
import { startShell } from '../testing/start-shell.ts';

/**
 * The first six are the gates' sentences; the last two come from the steps after the gate.
 */
const NOT_MANAGER = 'Integration operations are only available from the management window.';
const NOT_SIGN_IN = 'Setup operations are only available from the onboarding window.';
const NOT_SETUP = 'This operation is only available from the setup wizard.';
const NOT_CAPTURE = 'Remember operations are only available from the capture window.';
const NOT_OPENING = 'Unknown setup window.';
const NOT_GUARDED = 'Draft flush acknowledgement is unavailable from this window.';
const REMOVING = 'Wait for Tarrowind uninstall to finish before changing the app.';
const TOO_MANY = 'This request has more arguments than it takes.';

/**
 * A kind added to `WINDOW_KINDS` joins the first test by itself.
 */
const KINDS = Object.keys(WINDOW_KINDS) as WindowKind[];

function channelsOf(kind: WindowKind): string[] {
  const members = [...membersOf(WINDOW_KINDS[kind].contract).values()];
  // Members of the kind 'listen' are left out, as the test only sends requests.
  return members.flatMap((member) => (member.kind === 'listen' ? [] : [member.channel]));
}

/** Sends a channel in the name of an open window, as a page could that had got around its bridge. Answers the refusal. */
function forge(shell: Shell, kind: WindowKind, channel: string, { args = [] as unknown[], mainFrame = true } = {}) {
  // The capture window has a slot of its own. The window must be open already, as the `!` only
  // silences the type check.
  const window = (kind === 'capture' ? shell.slots.capture : shell.slots.surfaceWindow(kind))!;
  const sender = { windowId: window.id, address: window.address(), mainFrame };
  // Only a refusal becomes its sentence. A request that is served gives its answer instead, which
  // matches none of the sentences.
  return shell.requests.answer({ channel, args, passed: args.length, sender }).catch((error: Error) => error.message);
}

test('every request is refused to each window that does not have it, and with an argument too many', async () => {
  const { shell, open } = await startShell();
  // A set, as several kinds of window can share a channel.
  const allChannels = new Set(KINDS.flatMap(channelsOf));
  const gateTexts = [NOT_MANAGER, NOT_SIGN_IN, NOT_SETUP, NOT_CAPTURE, NOT_OPENING, NOT_GUARDED];
  // More than any handler takes, so that a request let in by its gate stops at the count and does
  // no work. A handler that took four would answer something else and fail the test.
  const args = [1, 2, 3, 4];

  for (const kind of KINDS) {
    await open(kind);
    const own = channelsOf(kind);
    const letIn: string[] = [];
    for (const channel of allChannels) {
      const refusal = await forge(shell, kind, channel, { args });
      // The count comes after the gate, so this sentence proves that the gate let the window in.
      if (refusal === TOO_MANY) letIn.push(channel);
      else expect(gateTexts, channel).toContain(refusal);
      // The same window is refused everywhere once the request comes from a frame inside its page,
      // even on its own channels.
      expect(gateTexts, channel).toContain(await forge(shell, kind, channel, { args, mainFrame: false }));
    }
    // `ready` counts only while its window opens, and signing out is open to setup although its page has no use for it.
    const expected = own.filter((channel) => !channel.endsWith(':ready'));
    if (kind === 'setup') expected.push('tarrowind:account:signOut');
    // Sorted, as one list follows the order of all channels and the other that of the contract.
    expect(letIn.toSorted(), kind).toEqual(expected.toSorted());
  }
});

test('a refusal names the window that the request is for, whatever is wrong with its arguments', async () => {
  const { shell } = await startShell();
  pretendWindow(shell, 'onboarding');
  pretendWindow(shell, 'capture');
  const plan = integrations.planIntegration.channel;
  expect(await forge(shell, 'onboarding', plan, { args: ['codex', 'install'] })).toBe(NOT_MANAGER);
  // 'windsurf' is no known host and the action is missing, yet the answer is the same as for good
  // arguments: the gate speaks first.
  expect(await forge(shell, 'onboarding', plan, { args: ['windsurf'] })).toBe(NOT_MANAGER);
  // The sentence belongs to the gate of the request, not to the window that asks, so one window
  // can get different ones.
  expect(await forge(shell, 'capture', links.openAccount.channel)).toBe(NOT_SIGN_IN);
  pretendWindow(shell, 'manager');
  expect(await forge(shell, 'manager', setup.finishSetup.channel)).toBe(NOT_SETUP);
});

test('the right window is refused at another address', async () => {
  const { open } = await startShell();
  const page = await open('manager');
  // Served first, so that the refusal below can only be due to the address.
  expect(await ask(page, 'getAutostart')).toBe(false);
  expect(await ask(page, 'ready')).toEqual({ refused: NOT_OPENING });
  // A new hash changes the address without loading the page again, so the same window and page go
  // on asking.
  await page.evaluate('location.hash = "elsewhere"');
  // Asked again until the refusal comes, as the shell may learn of the new address a moment later.
  await expect.poll(() => ask(page, 'getAutostart')).toEqual({ refused: NOT_MANAGER });
});

test('during a removal changes are refused before their arguments are looked at, and the rest is served', async () => {
  const { shell } = await startShell();
  const send = pretendWindow(shell, 'manager');
  shell.uninstalling = true;
  // 'nonsense' would earn some of these a sentence about their arguments. Getting the removal's
  // sentence shows that the arguments were not reached.
  for (const member of ['setAutostart', 'setRemoteControlWorkspace', 'repairRuntime', 'feryl.syncNow']) {
    expect(await send(member, 'nonsense'), member).toEqual({ refused: REMOVING });
  }
  expect(await send('getAutostart')).toBe(false);
  // This one is not held back by the removal, so it gets as far as its own argument check.
  expect(await send('unlinkProject', 'nonsense')).toEqual({ refused: 'Invalid workspace root.' });
});

test('bad arguments get their fixed sentence, in the order of the checks, and reach nothing', async () => {
  const { open, driver, standIn } = await startShell();
  const page = await open('manager');
  const id = 'a-long-enough-id';
  // Several arguments can be wrong at once, and the sentence shows which is checked first.
  // `linkProject` is passed the root, the account and the project, but checks the account, then
  // the project, then the root: each of its three cases mends one more argument.
  const cases: [string, unknown[], string][] = [
    ['linkProject', ['relative', 'short', 'short'], 'Invalid Vextal account identifier.'],
    ['linkProject', ['relative', id], 'Invalid Vextal project identifier.'],
    ['linkProject', ['relative', id, id], 'Invalid workspace root.'],
    ['createSetupProject', [id], 'Choose an account and project name.'],
    ['rememberMemory', [null], 'Invalid remember request.'],
    ['rememberMemory', [{ text: 'A note' }], 'Invalid Vextal account identifier.'],
    ['rememberMemory', [{ text: 'x'.repeat(4001), accountId: id }], 'Memory text must be 1-4000 characters.'],
    ['updateSetupProgress', ['complete'], 'Invalid setup action.'],
    ['setPrivateMode', ['2h'], 'Invalid private mode choice.'],
    ['setPrivateMode', ['1h', 'secret'], 'Invalid private mode level.'],
    ['setPrivateMode', ['1h', 'private', 'extra'], TOO_MANY],
    ['setDoneGate', [1], 'Invalid enforcement setting.'],
    ['setAutostart', ['true'], 'Invalid start-at-login setting.'],
    ['dismissAutostartRegression', [''], 'Invalid start-at-login dismissal.'],
    ['openAgentInstall', ['__proto__'], 'Unknown integration host.'],
    ['openWebsite', ['https://evil.test'], TOO_MANY],
    ['planIntegration', ['codex', 'purge'], 'Unknown integration action.'],
    ['applyIntegration', ['1234567'], 'Invalid integration plan identifier.'],
    ['checkAutoUpdates', ['windsurf'], 'Auto-update is not supported for this integration.'],
    ['setAppAutoDownload', [], 'Invalid app update setting.'],
    ['setRemoteControlWorkspace', ['relative'], 'Invalid phone-access setting.'],
    [
      'nativeAgent.copyText',
      ['x'.repeat(1_000_001)],
      'This answer is too long to copy. Open the task to read it instead.',
    ],
    ['chooseTaskCliLocation', ['antigravity'], 'Unknown coding CLI.'],
    ['checkForAppUpdate', [], 'Tarrowind updates are not initialized.'],
  ];
  // Asked through the page's own bridge, in one window and one after another, so a case that
  // changed something could show up in those after it.
  for (const [member, args, refused] of cases) expect(await ask(page, member, ...args), member).toEqual({ refused });

  // None of the refused requests may have got as far as the driver.
  expect(driver.asked()).toEqual([]);
  // Reads and realtime traffic are left out, so what remains would be a change sent to the
  // service.
  const changes = (await standIn.requests()).filter(({ method, path }) => method !== 'GET' && !/realtime/.test(path));
  expect(changes).toEqual([]);
});
