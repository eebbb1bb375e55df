import { sentences } from './sentence.ts';

/** What can go wrong in any part of the app. */
export const appFailures = sentences({
  outage: 'Check your internet connection, then try again.',
  wrongClock: 'This computer’s clock seems to be wrong. Set it to the right time, then try again.',
  untrustedNetwork:
    'This computer doesn’t trust your network’s certificate. Open the sign-in page of the Wi-Fi, or install your VPN’s certificate, then try again.',
  proxyClosed:
    'The proxy that HTTPS_PROXY names is down or refuses Tarrowind. Try again later, or correct HTTPS_PROXY and restart Tarrowind.',
  signInEnded: 'Your sign-in needs attention. Open Account and sign in again, then retry.',
  notPermitted:
    'Tarrowind doesn’t have permission to finish this action. Check your account or folder access, then retry.',
  diskFull: 'There isn’t enough free space. Free up some space on this computer, then retry.',
  replaced: 'Tarrowind was updated while it was running. Quit Tarrowind, then start it again.',
  previewExpired: 'This preview has expired. Try again to prepare a fresh preview.',
  stopping: 'Tarrowind is shutting down. Open it again to continue.',
  uninstalling: 'Wait for Tarrowind uninstall to finish before changing the app.',
});

/** Says nothing of the cause. A window puts its own sentence in its place, which tells at least what was not done. */
export const { UNEXPLAINED } = sentences({ UNEXPLAINED: 'Tarrowind couldn’t finish this action. Try again.' });
