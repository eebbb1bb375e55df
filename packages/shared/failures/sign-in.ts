import { sentences } from './sentence.ts';

/** Why a sign-in did not come about, or does not reach an account. */
export const signInFailures = sentences({
  unconfirmed: 'Sign-in didn’t finish. Sign in again and complete the confirmation in your browser.',
  incomplete: 'Sign-in could not be completed. Check your connection and try again.',
  unreachable: 'Sign-in could not reach Vextal. Check your connection and try again.',
  notSaved: 'Sign-in could not be saved safely. Restart Tarrowind and try again.',
  beingSaved: 'Another Vextal sign-in is still being saved on this computer. Wait a moment, then try again.',
  accountMissing: 'Finish Vextal account setup in your browser, then try again.',
  accountNotReady: 'Finish Vextal account setup before continuing to integrations.',
  notAMember:
    'You’re not a member of this Vextal account. Ask one of its owners or admins to add you, or use another account.',
});
