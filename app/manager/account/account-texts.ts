/*
 * Turns an account status into the words, tone and flags of the screen, without state or calls of
 * its own. `accountTexts` tries its cases in a fixed order: a usable account, an error, a missing
 * sign-in, and last a sign-in that isn't confirmed. `uncheckedTexts` serves when no status came at
 * all, by laying a failure banner over the texts already shown.
 */
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import type { AccountStatus } from '../../windows/bridge/records/account.ts';
import type { Tone } from '../../windows/look/tone.ts';

/** All that the Account screen says. */
export interface AccountTexts {
  name: string;
  secondLine: string;
  workspace?: string | undefined;
  /** There is a sign-in to sign out of. */
  ready?: true;
  setupLabel: string;
  /** Setup is the way on. */
  setupIsDue?: true;

  tone: Tone;
  /** Interrupts a screen reader. */
  alarming?: boolean;
  title: string;
  sentence?: string;
}

/**
 * Also a marker: `uncheckedTexts` recognises this very object by identity, so a copy of it would
 * keep saying "Checking" after a failure.
 */
export const CHECKING: AccountTexts = {
  name: 'Checking signed-in account…',
  secondLine: 'Tarrowind never shows your credential in this window.',
  setupLabel: 'Run setup again',
  tone: 'muted',
  title: 'Checking account…',
};

const ACCOUNT_MISSING =
  'Your account setup couldn’t be completed. Open Vextal account setup, finish the required steps, then retry.';
/**
 * For the cases in which nothing is known of the person: an error, an unconfirmed account and a
 * first check that failed.
 */
const NO_DETAILS = { name: 'Vextal on this device', secondLine: 'Account details are unavailable.' };

const READY = {
  tone: 'ok',
  title: 'Signed in and ready',
  sentence: 'Your Vextal account is configured for Tarrowind and can be shared with installed agents.',
} as const;
const LEFT = {
  tone: 'warn',
  title: 'You’re no longer a member of this Vextal account',
  sentence:
    'Tasks can’t start while this computer uses it. Sign out, then sign in again to use an account that you belong to.',
} as const;

/**
 * A usable account wins over an error, which then only sets `alarming`. The order of the later
 * cases counts as well: a signed-out status with an error tells of the error and offers "Retry
 * setup" instead of "Sign in".
 */
export function accountTexts({ state, accountReady, error, identity }: AccountStatus): AccountTexts {
  if (state === 'ok' && accountReady) {
    const { ready, displayName, email, accountName, role } = identity;
    // Without an address, the service has told nothing of the person.
    const hasLeft = !ready && email;
    // `||` passes over empty strings too, so the name falls from display name to address to a
    // fixed text. The account "Harbor" with the role "admin" gives "Harbor · admin", without a
    // role just "Harbor"; a role without an account name isn't shown.
    return {
      name: displayName || email || 'Signed-in Vextal account',
      secondLine: email || 'Signed in on this computer',
      workspace: accountName && (role ? `${accountName} · ${role}` : accountName),
      ready: true,
      setupLabel: 'Run setup again',
      alarming: Boolean(error),
      ...(hasLeft ? LEFT : READY),
    };
  }
  // `accountMissing` is swapped for a sentence that says what to do; other errors are shown in
  // their own words.
  if (error) {
    return {
      ...NO_DETAILS,
      setupLabel: 'Retry setup',
      setupIsDue: true,
      tone: 'danger',
      alarming: true,
      title: 'Account setup needs attention',
      sentence: error === signInFailures.accountMissing ? ACCOUNT_MISSING : error,
    };
  }
  if (state === 'signed-out' || state === 'reauth-required') {
    return {
      name: 'Not signed in',
      secondLine: 'Sign in once to use Vextal across supported agents.',
      setupLabel: 'Sign in',
      setupIsDue: true,
      tone: 'warn',
      title: 'Sign in required',
      sentence: 'Open setup to sign in with your browser before connecting agents or linking projects.',
    };
  }
  // Reached, for example, with the state `ok`, `accountReady` false and no error.
  return {
    ...NO_DETAILS,
    setupLabel: 'Finish setup',
    setupIsDue: true,
    tone: 'warn',
    title: 'Finish account setup',
    sentence:
      'A local sign-in may exist, but Tarrowind has not confirmed a usable Vextal account yet. Open Vextal account setup, then retry.',
  };
}

/** After a check that failed: what was known of the account stays, but nothing goes on saying "Checking". */
export function uncheckedTexts(shown: AccountTexts): AccountTexts {
  // Later keys win, so the banner texts replace the old ones while name, workspace and `ready`
  // stay, and with `ready` the Sign out button. Spreading `false` adds nothing, so `NO_DETAILS`
  // comes in only when no check has succeeded or failed before.
  return {
    ...shown,
    ...(shown === CHECKING && NO_DETAILS),
    tone: 'danger',
    alarming: true,
    title: 'Could not check the account',
    sentence: 'You can keep using Tarrowind and retry this check.',
  };
}
