import { sentences } from './sentence.ts';

/** Why the first-run setup does not go on. */
export const setupFailures = sentences({
  signInFirst: 'Sign in to continue setup.',
  accountChanged: 'The signed-in account changed. Reopen setup.',
  agentsLeft: 'Install the selected agents, or explicitly choose to set them up later.',
  agentsUnreadable: 'Could not read your agents. Choose Recheck to try again.',
  noFolder: 'Choose and link a folder, or select Set up later.',
  projectGone: 'This project is no longer available to your account. Choose another project.',
  notReviewed: 'Review setup before finishing.',
  notSaved: 'Review and save setup before opening Tarrowind.',
  notLoaded: 'Tarrowind could not load setup. Quit and reopen the app, then try again.',
});
