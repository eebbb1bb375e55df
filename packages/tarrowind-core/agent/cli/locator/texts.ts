/** What the user is told of a coding CLI's state. */
import type { CliNames } from './cli-names.ts';

/** What a look at an installed CLI finds. "refused": it thinks itself signed in, but a task saw its provider say no. */
export type Finding = 'ready' | 'sign-in-required' | 'refused' | 'unavailable';

/**
 * Linux and Windows share this sentence, so a change to it shows in WINDOWS_STATUS and in every
 * text of linuxStatusMessage.
 */
const notSupportedOn = (system: string) => `Coding CLI agents are not supported on ${system} yet.`;
const ON_LINUX = notSupportedOn('Linux');
/**
 * Starts in lower case because it ends a sentence: both users put it after "with the … program,"
 * and a comma.
 */
const MACOS_ONLY = 'then use Check again; the Sign in button opens on macOS only.';

export const WINDOWS_STATUS = `${notSupportedOn('Windows')} Choose Direct API or Local model server for this agent instead.`;

/**
 * Says outright that the sign-in may still be good, since a check that failed tells nothing about
 * it.
 */
export function unavailableMessage({ displayName }: CliNames): string {
  return `${displayName} could not be checked. Retry when the CLI is available; this does not mean your sign-in expired.`;
}

/**
 * Gives the cause without any advice. Its three callers each add their own next step, which
 * differs between the status texts, Linux and a task that cannot start.
 */
function refusedMessage({ displayName }: CliNames): string {
  return `The provider refused ${displayName}’s saved sign-in when a task ran: it was revoked or has expired.`;
}

function signInMessage({ displayName }: CliNames): string {
  return `Sign in to ${displayName} in the current Tarrowind profile.`;
}

/**
 * Builds all four texts and then picks one by its key, so each finding needs an entry here. A new
 * member of Finding also needs one in linuxStatusMessage and notReadyMessage.
 */
export function statusMessage(names: CliNames, finding: Finding): string {
  return {
    unavailable: unavailableMessage(names),
    refused: `${refusedMessage(names)} Choose Sign in to sign in again in the current Tarrowind profile. If you already signed in again elsewhere, use Check again.`,
    'sign-in-required': `${signInMessage(names)} An isolated preview does not borrow another profile’s credentials.`,
    ready: `${names.displayName} is installed and signed in for this Tarrowind profile. Its own model and billing settings apply.`,
  }[finding];
}

/**
 * Takes 'missing' as well, which statusMessage has no text for. The two sign-in cases are worded
 * anew instead of being taken from statusMessage, because that one points to a Sign in button that
 * Linux does not have. Only 'ready' reuses it, with the warning put after the good news.
 */
export function linuxStatusMessage(names: CliNames, finding: Finding | 'missing'): string {
  const { displayName, program } = names;
  return {
    missing: `${ON_LINUX} The ${program} program was not found on this computer. You can install it and use Check again or Choose CLI location, but tasks are untested here.`,
    unavailable: `${ON_LINUX} ${unavailableMessage(names)}`,
    refused: `${ON_LINUX} ${refusedMessage(names)} Sign in again from a terminal with the ${program} program, ${MACOS_ONLY}`,
    'sign-in-required': `${ON_LINUX} ${displayName} is installed but not signed in. Sign in from a terminal with the ${program} program, ${MACOS_ONLY}`,
    ready: `${statusMessage(names, 'ready')} ${ON_LINUX} Tasks may not work as expected.`,
  }[finding];
}

/** Why a task cannot start. */
export function notReadyMessage(names: CliNames, finding: Exclude<Finding, 'ready'> | 'missing'): string {
  return {
    missing: `Install ${names.displayName} on this computer.`,
    unavailable: unavailableMessage(names),
    refused: `${refusedMessage(names)} Sign in again in the current Tarrowind profile.`,
    'sign-in-required': signInMessage(names),
  }[finding];
}

/** Why no program was found, from the most telling cause to the least. */
export const missingMessages = {
  // The reason may be left out, which leaves two spaces in a row: "cannot be used.  Use Choose".
  // The replacement turns each run of white space into one space, including line breaks that come
  // with a reason.
  badChoice: ({ displayName, program }: CliNames, reason = '') =>
    `The CLI location chosen for ${displayName} cannot be used. ${reason} Use Choose CLI location to select the ${program} program itself, or use Install CLI.`.replace(
      /\s+/g,
      ' ',
    ),
  // Names the desktop app and the program side by side, since the advice is to pick the second and
  // not the first.
  badConnection: ({ desktopApp, program }: CliNames) =>
    `The location saved for ${desktopApp} is not the ${program} command-line program that Vextal Agent tasks run. Use Choose CLI location to select the ${program} program itself, not the desktop app, or use Install CLI.`,
  // Meant for the case in which the app was found and the program was not, so it does not tell the
  // user to install the app.
  onlyDesktopApp: ({ desktopApp, program }: CliNames) =>
    `The ${desktopApp} desktop app is installed, but its separate command-line program (${program}) was not found. Use Install CLI, or Choose CLI location if ${program} is installed in another folder.`,
  notInstalled: ({ displayName, program }: CliNames) =>
    `Install ${displayName} on this computer to use this agent. If it is already installed in another folder, use Choose CLI location to select the ${program} program.`,
};
