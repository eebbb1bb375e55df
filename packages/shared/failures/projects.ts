/*
 * Holds the texts for trouble with project folders: accounts, links, phone access, local sources
 * and scans. Most are fixed entries of one frozen table, read by key, as the advice on other
 * programs' messages does for `accountChanged`, `nameLength` and `noAccount`. Several entries
 * describe the same event but advise a different next step: `folderGone`, `linkedFolderGone` and
 * `sourceGone` all report a vanished folder, so the key has to follow from what the person was
 * doing. Two texts depend on names or a count and are templates instead, which write the text and
 * carry a pattern to recognise it.
 */
import { sentences, template } from './sentence.ts';

/** Why a folder cannot be linked, scanned or opened to the phone as the person asked. */
export const projectFailures = sentences({
  signedOut: 'Sign in to Vextal to load your Personal and Organization projects.',
  noAccount: 'No account is available. Go back to sign in, or set up a project later.',
  accountChanged: 'Your account changed during setup. Sign in again to continue.',
  accountNotYours: 'Choose an account you belong to.',
  nameLength: 'Enter a project name between 2 and 64 characters, then try again.',
  projectNotYours: 'The selected project is not available to this Vextal account.',

  folderGone: 'This folder is no longer there. Choose another one.',
  linkedFolderGone: 'This folder is no longer there. Choose “Scan again” to bring the list up to date.',
  sourceGone:
    'This folder is no longer there. Put it back, or disconnect it. If you moved it, link it at its new place and choose “Add as local source” there.',
  folderTooBroad: 'This is your home folder or a folder above it. Choose a project folder inside it instead.',
  gitUnreadable: 'This folder’s Git data can’t be read. Repair its .git folder, then try again.',
  linkFileBlocked:
    'Tarrowind keeps this folder’s project link in .vextal/config.json, but something else is in its place. Move .vextal away, then try again.',
  ignoreFileBlocked:
    'Tarrowind keeps its files in this project out of Git by .vextal/.gitignore, but a link, a folder or a file of more than 64 KiB is in its place. Move that away, then try again.',
  linkInherited: 'This folder has its project from another folder. Unlink that one instead.',
  noLinkOfItsOwn:
    'This workspace has no direct local Vextal binding to remove. Automatic project resolution is not changed by unlink.',
  folderStillThere: 'This workspace still exists. Tarrowind only forgets missing folders; no files were changed.',
  alreadyForgotten: 'This missing workspace is no longer in Tarrowind. Refresh Projects.',

  phoneUnavailable: 'Remote control is unavailable in this Tarrowind build.',
  phoneSignedOut: 'Sign in to Vextal before enabling phone access.',
  phoneOtherAccount:
    'Phone access is not yet supported for a project owned by another account. Your local project link can stay unchanged.',
  phoneNeedsLink: 'Link this exact folder to a project in your signed-in Vextal workspace first.',
  phoneFoldersFull: 'Phone access is on in as many folders as it can be. Turn it off in one of them, then try again.',
  phoneNotSaved: 'Phone access wasn’t changed, because this computer couldn’t save its settings. Try again.',

  sourcesSignedOut: 'Sign in to Vextal before linking a local source.',
  sourceRemoved:
    'Vextal didn’t find this folder’s source. Try “Scan now” once more. If it was removed there, choose “Scan again” at the top, then “Add as local source” to make a new one.',
  sourceNotHere: 'This local source is not connected on this device.',
  documentsSignedOut: 'Sign in to Vextal before syncing selected knowledge.',
  documentNotOffered: 'One of these files is not in the latest scan. Scan the folder again, then choose your files.',

  scanUnavailable: 'Local scanning is not available in this build.',
  scanRunning: 'This local source is already being scanned.',
  scansBusy: 'Two local scans are already running on this device. Try again shortly.',
  notScanning: 'This local source is not currently scanning.',
  movedInScan: 'This folder was moved or replaced during the scan, so nothing was sent. Scan it again.',
  switchedInScan: 'This folder switched to another branch during the scan, so nothing was sent. Scan it again.',
  scanLost: 'The prepared scan is gone. Scan again.',
  scanTooLarge: 'This folder’s scan is too large for Vextal. Add a smaller folder inside it instead.',
  scanRefused: 'Vextal didn’t accept this folder’s scan. Update Tarrowind if an update is available, then scan again.',
  scannedWithoutDocuments: 'Local scan completed; selected knowledge refresh needs review',
});

/** @example accountsUnread.of({ accounts: 'Acme, Harbor' }) */
export const accountsUnread = template(
  'The projects of {accounts} can’t be read right now. Check your access, or try again later.',
  { accounts: '.+' },
);

/**
 * The caller supplies both the number and the matching word, since nothing here derives one from
 * the other. `of({ count: 3, files: 'files' })` gives 'Local scan completed; 3 selected knowledge
 * files need review'. For recognition, the text is split at its places and each is replaced by its
 * pattern, which yields `Local scan completed; (?:\d+) selected knowledge (?:files?) need review`.
 * So 'file' and 'files' both fit, and the count must be plain digits, with no sign or separator.
 * `scannedWithoutDocuments` in the table above opens with the same words but has no number, and is
 * a separate text to keep in step.
 */
export const documentsToReview = template('Local scan completed; {count} selected knowledge {files} need review', {
  count: '\\d+',
  files: 'files?',
});
