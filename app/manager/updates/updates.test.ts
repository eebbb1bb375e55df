/*
 * Drives the updates page in an opened window and checks the text, buttons and alerts found there;
 * only the first test calls the text functions directly. openUpdates opens the page on a chosen
 * state, and become pushes later states over the event the updates section subscribes to. Tests
 * put functions into answers to decide how a bridge request ends, so an answer has to be set
 * before the click that asks for it. Promises left open hold a request in the middle while states
 * or progress are pushed.
 */
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { expect, test } from 'vitest';
import type { AppUpdateState, BetaUpgradeResult } from '../../windows/bridge/records/app-updates.ts';
import { buttonsOf, expectFocusOn } from '../../windows/testing/open-page.ts';
import { openWindow } from '../testing/open-window.ts';
import { updateStateOf } from '../testing/records.ts';
import { OFFLINE_TEXT, offline } from '../testing/usual-answers.ts';
import { betaProgress, formatAppUpdateBytes } from './progress-texts.ts';

const AVAILABLE = { phase: 'available', availableVersion: '2.0.0' } as const;
const CHECK = 'Check for updates';

async function openUpdates(changes: Partial<AppUpdateState>) {
  const window = await openWindow({ getAppUpdateState: () => updateStateOf(changes) });
  const main = window.page.getByRole('main');
  await window.show('updates');
  // Waits until the version is on the page, so a test never reads buttons or alerts before the
  // first state is drawn.
  await main.getByText('1.0.0').first().waitFor();
  return {
    ...window,
    main,
    buttons: () => buttonsOf(main),
    // The new fields are laid over the changes given at opening, not over the last pushed state.
    // After a push with progress, the next push has none unless it names it again.
    become: (next: Partial<AppUpdateState>) => window.push('onAppUpdateState', updateStateOf({ ...changes, ...next })),
  };
}

test('sizes and shares at their edges', () => {
  // The two powers of 1024 sit exactly on the limits, which are tested with "less than", so each
  // takes the larger unit.
  const sizes = [-1, Number.NaN, 1023.6, 1536, 1024 ** 2, 1024 ** 3].map(formatAppUpdateBytes);
  expect(sizes).toEqual(['0 B', '0 B', '1024 B', '1.5 KB', '1.0 MB', '1.0 GB']);
  // 5 >= 0 holds, so without the check for a total above 0 an unknown size would read as finished.
  expect(betaProgress({ received: 5, total: 0 })).toEqual({ percent: 0, line: 'Downloading… 5 B of 0 B' });
  expect(betaProgress({ received: 5, total: 5 })).toEqual({ percent: 100, line: 'Verifying…' });
});

test('each phase offers only what can be done in it, and only a failure is an alert', async () => {
  const { main, become, buttons, alerts } = await openUpdates({});
  // The last entry is the number of alerts expected, and leaving it out means 0.
  const phases: [Partial<AppUpdateState>, text: string, buttons: string[], alerts?: number][] = [
    [{ phase: 'checking' }, 'Checking for Tarrowind updates…', ['(Checking…)']],
    [{ phase: 'unpublished' }, 'Not published', [CHECK]],
    [{ phase: 'unpublished', channel: 'beta-test' }, 'No Beta is published yet', [CHECK]],
    [AVAILABLE, 'Tarrowind 2.0.0 is available', [CHECK, 'Download update']],
    [{ ...AVAILABLE, phase: 'downloading' }, 'Starting download…', [`(${CHECK})`]],
    [{ ...AVAILABLE, installMode: 'manual-download' }, 'is available', [CHECK, 'Download installer']],
    [{ phase: 'ready' }, 'Ready to install', [`(${CHECK})`, 'Restart and install']],
    [{ phase: 'verification-failed' }, 'Update verification failed', [CHECK], 1],
    [{ phase: 'error', detail: '/home/ada/secret' }, 'Tarrowind couldn’t check for updates. Try again.', [CHECK], 1],
    [{ phase: 'unsupported' }, 'Updates are unavailable in this build', [`(${CHECK})`]],
  ];
  // One window goes through all the rows, so each row also shows that nothing of the phase before
  // it is left behind.
  for (const [state, text, offered, alarming = 0] of phases) {
    await become(state);
    await main.getByText(text).waitFor();
    // The text given as the second argument names the row in the message when the comparison
    // fails.
    expect([await buttons(), (await alerts()).length], text).toEqual([offered, alarming]);
    expect(await main.getByRole('switch').count(), text).toBe(state.phase === 'unsupported' ? 0 : 1);
  }
});

test('a release without a file for this computer is told here alone, since nobody can act on it', async () => {
  const unfit = { phase: 'verification-failed', detail: updateFailures.notForThisComputer } as const;
  const { main, show, become } = await openUpdates(unfit);
  await main.getByText('No update for this computer').waitFor();
  // The dot stops at line ends, so each match is one whole line with "update" between spaces.
  // Without a match the result is null, which becomes an empty list.
  const told = async (view: 'integrations' | 'dashboard') => {
    await show(view);
    return (await main.innerText()).match(/.* update .*/g) ?? [];
  };
  // The awaits in the list run one after the other, so the first view has been read before the
  // second is shown.
  expect([await told('integrations'), await told('dashboard')]).toEqual([[], []]);
  // The phase stays the same and only the detail changes, which proves that the detail is what
  // kept the other views silent.
  await become({ detail: updateFailures.releaseUnverified });
  expect(await told('integrations')).toEqual(['Tarrowind update needs attention.']);
  expect(await told('dashboard')).toContain('App update could not be verified');
});

test('a download shows its progress, and a restart that was called off or refused says why', async () => {
  const { main, answers, become, button, buttons, alerts, heading } = await openUpdates(AVAILABLE);
  // Held open so that the pushed progress arrives while the request is still running.
  const download = Promise.withResolvers<AppUpdateState>();
  answers.downloadAppUpdate = () => download.promise;
  await button('Download update').click();
  await become({
    phase: 'downloading',
    progress: { percent: 49.6, transferred: 1536, total: 3072, bytesPerSecond: 9 },
  });
  // 49.6 rounds to 50, 1536 / 1024 is 1.5 and 3072 / 1024 is 3.0, while 9 stays below 1024 and is
  // shown in bytes.
  await main.getByText('50% · 1.5 KB of 3.0 KB · 9 B/s').waitFor();
  await expectFocusOn(heading);
  // The ready state comes as the request's own answer, which the download action hands to
  // renderAppUpdate, so no push is needed.
  download.resolve(updateStateOf({ phase: 'ready' }));

  // Both refusals are in STILL_READY, so restart shows them as an alert and leaves the state
  // alone. That keeps the button there for the second round.
  for (const refusal of [updateFailures.restartCalledOff, updateFailures.cannotReplaceItself]) {
    answers.restartAndInstallAppUpdate = () => Promise.reject(new Error(refusal));
    await button('Restart and install').click();
    await expect.poll(alerts).toEqual([refusal]);
  }

  // The failed state must arrive before the rejection, because restart looks at the latest phase
  // when it catches the failure. Finding verification-failed there, it adds no words of its own,
  // and one alert remains.
  answers.restartAndInstallAppUpdate = () => become({ phase: 'verification-failed' }).then(offline);
  await button('Restart and install').click();
  await expect.poll(alerts).toEqual([expect.stringMatching(/^Update verification failed/)]);

  answers.restartAndInstallAppUpdate = () => ({ ok: true });
  // The page has to be ready again first, since a failed verification offers no restart button.
  await become({ phase: 'ready' });
  await button('Restart and install').click();
  // A restart that succeeds does not reset isRestarting, so the button stays in its waiting form.
  await expect.poll(buttons).toEqual([`(${CHECK})`, '(Restarting…)']);
});

test('a request that fails replaces the card until the next state', async () => {
  const { main, answers, button, buttons, alerts } = await openUpdates(AVAILABLE);
  answers.setAppAutoDownload = offline;
  await main.getByRole('switch').click();
  await expect.poll(alerts).toEqual([`Could not read update status${OFFLINE_TEXT}`]);
  // The switch is still on because the failed request brought no new state to draw.
  expect([await buttons(), await main.getByRole('switch').isChecked()]).toEqual([['Try again'], true]);

  // The new state goes through renderAppUpdate, which clears the failure and lets the card return.
  answers.checkForAppUpdate = () => updateStateOf({ phase: 'current' });
  await button('Try again').click();
  await main.getByText('Tarrowind is up to date').waitFor();
  expect(await alerts()).toEqual([]);
});

test("a Beta's upgrade keeps its progress through a new state, and tells how it ended", async () => {
  const { main, answers, push, become, button, buttons, alerts } = await openUpdates({
    ...AVAILABLE,
    channel: 'beta-test',
    installMode: 'manual-download',
  });
  const outcome = Promise.withResolvers<BetaUpgradeResult>();
  answers.upgradeBeta = () => outcome.promise;
  await button('Upgrade').click();
  // Progress counts only while isUpgrading is set, so this push has to follow the click.
  await push('onAppUpgradeProgress', { received: 1024, total: 4096 });
  // During the upgrade this state reaches only the snapshot and not shownState, so the progress
  // line below must survive it.
  await become({ phase: 'checking' });
  await main.getByText('Downloading… 1.0 KB of 4.0 KB').waitFor();
  expect(await buttons()).toEqual([`(${CHECK})`, '(Upgrading…)']);

  outcome.resolve({ status: 'hash-mismatch' });
  await expect.poll(alerts).toEqual(['Tarrowind couldn’t verify the installer and deleted the download. Try again.']);
  // upgradeBeta drops its progress as soon as the request settles, before it raises the alert.
  expect(await main.getByRole('progressbar').count()).toBe(0);

  answers.upgradeBeta = () => ({ status: 'opened', file: '/Downloads/setup.exe', version: '2.0.0' });
  await button('Upgrade').click();
  await main.getByText(/Installer 2\.0\.0 was saved to Downloads .* Windows may still warn/).waitFor();
  // isUpgrading is false again once the installer has opened, so the upgrade can be started anew.
  expect([await alerts(), await buttons()]).toEqual([[], [CHECK, 'Upgrade']]);
});
