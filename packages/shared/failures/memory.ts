import { buildSettings } from '../build-settings.ts';
import { sentences, template } from './sentence.ts';

/** Why memory sync or the takeover refuses what the user asked. */
export const memoryFailures = sentences({
  notSetUp: 'Vextal Feryl is not set up on this device. Sign in and link the Feryl folder.',
  notRunning: 'Vextal Feryl sync is not running.',
  busy: 'Feryl sync is already running on this device.',
  ownFilesBlocked:
    'Memory sync needs real folders and files, but a link or something else lies where Vextal keeps them in your project or your home. Put real ones in its place, then try again.',
  signInForWeb: `Sign in to open Vextal Feryl on ${buildSettings.siteName}.`,
  noTitle: 'A note needs a title of at most 256 characters.',
  noText: 'A note needs some text.',
  noteTooLarge: 'A Feryl note is at most 16 KiB.',
  unreachable: 'Vextal is unreachable. Try again shortly.',
  notEnrolled: 'Add a note is part of Vextal Feryl. This account is not enrolled.',
  cannotForget: 'Vextal is unreachable or this account is not on Feryl.',
  notForgotten: 'Only a changed forgotten item can be included again.',
  noLongerForgotten: 'That forgotten item is no longer on the list.',
  notFrozen: 'Only a frozen note whose source changed can resume.',
  nothingToResume: 'This suggestion has no note to resume.',
  notAnExport: 'Choose a Cursor memories export (.mdc or .md).',
  rulesAreNoExport: 'That file is in .cursor/rules/. Rules are instructions, so Feryl does not import them.',
  emptyExport: 'No memories found in that file.',
  unreadableExport: 'That file can’t be read. Check who may read it, or export your memories again.',
  linkedExport: 'That file is a link, which Feryl does not follow. Choose the file that it leads to.',
  largeExport: 'That file is too large. Export fewer memories at a time.',
  paused: 'Private mode is on, so nothing is saved to Vextal. Turn it off in Settings, then try again.',
  readOnly: 'Read-only mode is on, so nothing is saved to Vextal. Turn it off in Settings, then try again.',
  notShared: 'Memory sharing didn’t finish. Try Sync now again.',
  claudeSettingsDamaged: 'Claude Code’s settings.json isn’t valid JSON. Correct it, then try again.',
  claudeSettingsLocked:
    'Tarrowind isn’t allowed to change Claude Code’s settings.json. Check who may write it, then try again.',
  notArchived: 'These memories are no longer in the archive, so there is nothing to restore.',
});

/** By the service's code for the mode that is on. */
export const modeRefusals = { private_mode: memoryFailures.paused, read_only_mode: memoryFailures.readOnly };

/** By the service's code for a refusal. Those that only a fault of ours causes have none. */
export const syncRefusals = sentences({
  feryl_lease_lost: 'Another device is syncing this project right now. Wait a moment, then try again.',
  feryl_version_conflict: 'This was changed in Vextal in the meantime. Look at it there, then try again.',
  feryl_upgrade_required:
    'Vextal asks for an upgrade before it saves this. Check your plan on the Vextal website, and whether Tarrowind is up to date.',
  feryl_owner_required: 'Only the owner of this Vextal Feryl project can change it. Ask them to do this.',
  feryl_file_too_large: 'This is too large for Vextal Feryl. Shorten it, then try again.',
  feryl_write_limit: 'All saves of this month are used. Vextal Feryl saves again after the monthly reset.',
  feryl_file_limit: 'Vextal Feryl has no room for another note. Forget or delete one, then try again.',
  feryl_plan_limit: 'Vextal Feryl has no room for another plan. Leave one out, then try again.',
  feryl_skill_limit: 'Vextal Feryl has no room for another skill.',
  feryl_path_conflict: 'Vextal already has something else under this name. Rename one of the two, then sync again.',
  feryl_sync_unavailable: 'Memory sync isn’t available in Vextal right now. Try again later.',
  'project not bound': 'This project is no longer part of Vextal Feryl. Sign in and link the Feryl folder again.',
});

/** Why a one-line memory was neither saved nor queued, by its outcome or the service's reason. */
export const noteRefusals = sentences({
  ...modeRefusals,
  suppressed_tombstone: 'Matches a previously rejected memory',
  ai_access_blocked: 'AI access is blocked for this workspace',
});

/** What Vextal Feryl offers in place of the features that it lacks. The Memory screen shows these too. */
export const editionSentences = {
  keepsOwnMemory: "Feryl keeps your agents' own memory on and syncs it.",
  addANote: 'To save something yourself, use "Add a note" in Vextal Feryl.',
};

const lacks = (feature: string, instead = '') =>
  `${feature} isn't part of Vextal Feryl.${instead && ` ${instead}`} ${editionSentences.addANote}`;

/** The features that the edition Vextal Feryl lacks. */
export const editionRefusals = sentences({
  takeover: lacks('Moving memory into Vextal', editionSentences.keepsOwnMemory),
  disable_native: lacks("Turning off your agent's native memory", editionSentences.keepsOwnMemory),
  ingest_native: lacks('Importing native memory into Vextal', editionSentences.keepsOwnMemory),
  report: lacks('The usage report'),
  remember: lacks('Remember'),
  plans: lacks('Plan sync'),
  realtime: lacks('Live sync'),
});

/** A file of the project, without its folders. */
const FILE = { file: '[\\w.-]+' };
const AGENT = { agent: '[\\w ()]+' };

/** @example lockedIndex.of({ file: 'AGENTS.md', agent: 'Codex' }) */
export const lockedIndex = template(
  'Tarrowind isn’t allowed to write {file} in your project, which holds the shared memory for {agent}. Check who may write there, then press Sync now.',
  { ...FILE, ...AGENT },
);

/** What keeps shared memory from an agent, by what is wrong with the file that would hold it. */
export const unusableIndex = {
  'not a regular file': template(
    '{file} in your project is a link or a folder. Put a file in its place, then press Sync now.',
    FILE,
  ),
  'too large to edit safely': template(
    '{file} in your project is too large for Tarrowind to change. Shorten it, then press Sync now.',
    FILE,
  ),
  'not saved as UTF-8': template(
    '{file} in your project isn’t saved as UTF-8. Save it that way, then press Sync now.',
    FILE,
  ),
  'not ours': template(
    '{file} in your project isn’t from Vextal, or was changed. Move it away, then press Sync now.',
    FILE,
  ),
};

export const indexBehindLink = template(
  'The folder for {agent}’s rules in your project is a link, or lies behind one. Put a real folder in its place, then press Sync now.',
  AGENT,
);

/** @example openElsewhere.of({ path: '.git/info/exclude' }) */
export const openElsewhere = template(
  '{path} in your project is open in another program, so Tarrowind couldn’t change it. Close it there, then press Sync now, or wait for the next sync.',
  { path: '[\\w./-]+' },
);

export const savedMeanwhile = template(
  '{file} in your project was saved while Tarrowind was changing it. Check its text: some of what was saved may be missing.',
  FILE,
);
