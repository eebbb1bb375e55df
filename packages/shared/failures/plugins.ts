/*
 * Holds the texts for a plugin change that came to nothing: fixed sentences, one table per coding
 * agent, and templates for texts that name an agent, folder or file. The agent tables come from
 * one function that runs while the module loads, so a new entry there reaches them all. A caller
 * that has only a host id goes through the lookup, which falls back to wording for an unknown
 * agent. The templates take their agent and folder patterns from the shared agent names, so a text
 * filled with such a name also fits the template's own pattern.
 */
import { codingAgentNames } from '../coding-agents.ts';
import { isKeyOf } from '../json.ts';
import { sentences, template } from './sentence.ts';

/** Why nothing came of a change to the plugin, whichever agent it was for. */
export const pluginFailures = sentences({
  interrupted: 'The last update was interrupted when Tarrowind closed. Try again to finish it.',
  downloadDamaged: 'The download couldn’t be verified. Try again.',
  releaseUntrusted:
    'This release of Vextal couldn’t be verified, so nothing was changed. Update Tarrowind, or try again later.',
  releaseOutOfDate:
    'The published release of Vextal doesn’t fit this computer’s date and time. Correct them if they are wrong, or try again later.',
  releaseMissing: 'Vextal isn’t available for this agent on this computer yet. Try again later.',
  nodeRequired:
    'Vextal needs a newer Node.js than this computer has. Install the latest one from nodejs.org, restart Tarrowind, then try again.',
  runtimeRepair: 'Tarrowind needs a quick repair before you can continue.',
  updateInstead: 'A newer Vextal is published. Update Vextal instead of repairing it.',
  tookTooLong: 'The coding agent took too long to answer. Wait a moment, then try again.',
  updatesStayOn: 'Vextal was not removed, because its automatic updates couldn’t be turned off first. Try again.',
});

/**
 * Each call puts the name into the texts at once and returns a finished, frozen table, so no
 * placeholder is left for a caller to fill. For 'your agent', `notInstalled` becomes 'Vextal is no
 * longer installed in your agent.' The keys written here are also the return type of the lookup
 * further down.
 */
const failuresOf = (agent: string) =>
  sentences({
    busy: `${agent} is busy. Wait a moment, then try again.`,
    changed: `${agent} changed after this preview. Try again to prepare a fresh preview.`,
    notFound: `Tarrowind can’t find ${agent}. Install it or choose its location, then try again.`,
    notRunnable: `Tarrowind couldn’t run ${agent} from there. Choose its application or command-line program.`,
    unconfirmed: `${agent} didn’t confirm the change. Try again.`,
    blocked: `Something in ${agent}’s folders keeps Tarrowind from managing Vextal there. Check the file or folder under “Needs attention”, then try again.`,
    heldUp: `An earlier change of Vextal in ${agent} isn’t finished, because something was edited meanwhile. Move the file or folder under “Needs attention” somewhere else, then try again.`,
    stillActive: `Vextal is still active in ${agent}. Quit ${agent}, then try again.`,
    turnedOff: `Vextal is turned off in ${agent}. Turn it on in ${agent}’s plugin settings, then try again.`,
    alreadyInstalled: `Vextal is already installed in ${agent}.`,
    notInstalled: `Vextal is no longer installed in ${agent}.`,
    newerInstalled: `${agent} already has a newer Vextal than the published one, so it was left as it is.`,
    updateFirst: `${agent} still has an earlier setup of Vextal. Update Vextal in ${agent} first.`,
    updateThenRemove: `Update Vextal in ${agent} first, then remove it.`,
    otherCopy: `${agent} has a copy of Vextal that Tarrowind doesn’t manage. Remove that copy in ${agent}, then try again.`,
    oldExtension: `${agent} still has the old Vextal extension. Uninstall it in ${agent}, then try again.`,
    installedTwice: `Vextal is installed twice in ${agent}. Remove one of the copies in ${agent}, then try again.`,
    managerMissing: `Vextal was installed by ${agent}’s command-line program, which Tarrowind can’t find. Install that program again, then try again.`,
    partMissing: `Tarrowind couldn’t find a required part of ${agent}. Open ${agent} once, then try again.`,
    unprepared: `Couldn’t prepare the Vextal update for ${agent}.`,
    unfetched: `Couldn’t get the Vextal files for ${agent}. Try again.`,
  });

/** The same where the agent must be named. */
export const agentFailures = {
  'claude-code': failuresOf(codingAgentNames['claude-code']),
  codex: sentences({
    ...failuresOf(codingAgentNames.codex),
    hooksUnapproved:
      'After an update, Codex leaves out Vextal’s context until you approve its hooks again. Restart Codex to be asked.',
  }),
  cursor: failuresOf(codingAgentNames.cursor),
  antigravity: failuresOf(codingAgentNames.antigravity),
} satisfies Record<keyof typeof codingAgentNames, object>;

/**
 * The order of the spreads matters: the later `busy` replaces the one made from 'your agent',
 * while the other keys stay. Swapped, the general sentence about another operation would be lost.
 */
const unknownAgent = {
  ...failuresOf('your agent'),
  ...sentences({ busy: 'Another operation is busy. Wait a moment, then try again.' }),
};

/**
 * The result is a table for any input, so callers can read a key such as `busy` straight away. The
 * type covers the shared keys only; `hooksUnapproved` has to be read from `agentFailures.codex`.
 */
export function failuresOfAgent(hostId: string | undefined): ReturnType<typeof failuresOf> {
  // The id may be undefined or a string that is no agent, and the check narrows it before it
  // serves as an index. 'codex' gives the Codex table, undefined gives `unknownAgent`. Indexed
  // unchecked, an unknown id could yield undefined, and reading a sentence from that would throw.
  return isKeyOf(agentFailures, hostId) ? agentFailures[hostId] : unknownAgent;
}

/** Our own copy for an agent that installs from it. Once it is gone, an install lays it out anew. */
export const releaseChanged = template(
  'The files of Vextal that Tarrowind keeps for {agent} were changed, so nothing was installed. Move .config/vextal/native-marketplaces/{folder} out of your home folder, then try again.',
  { agent: Object.values(codingAgentNames).join('|'), folder: Object.keys(codingAgentNames).join('|') },
);

/** `place` is a setting such as `CODEX_HOME`, or a folder, be it the agent's or the one where we keep its plugin. */
const placeOfAgent = {
  agent: Object.values(codingAgentNames).join('|'),
  place: '(?:[A-Z_]+|\\.[a-z]+)(?:/[a-z-]+)*',
};

/**
 * One value fills both occurrences of `{place}`. `of` doesn't compare it with the pattern, so the
 * caller must pass a form that fits: `CODEX_HOME` and `.config/vextal` do, an absolute path such
 * as `/home/x` doesn't. A misfit would still be written, but `source` would not match the text.
 */
export const agentFolderOutside = template(
  'Tarrowind can manage Vextal in {agent} only while {place} is a folder of its own inside your home folder. Change {place}, restart Tarrowind, then try again.',
  placeOfAgent,
);

/** Where a link is refused wherever it leads. */
export const agentFolderLinked = template(
  'Tarrowind can’t manage Vextal in {agent} while {place} is a link. Replace the link with the folder that it leads to, then try again.',
  placeOfAgent,
);

/**
 * Shared by the two templates below. The file pattern wants a lower-case name, one dot and an
 * ending in lower-case letters: `mcp.json` fits, while `.gitignore` has nothing before its dot and
 * a full path has slashes. Pass the bare file name.
 */
const fileOfAgent = { agent: Object.values(codingAgentNames).join('|'), file: '[a-z0-9_-]+\\.[a-z]+' };

/** A file in which the user has settings too, such as `mcp.json`. */
export const settingsInTheWay = template(
  'Tarrowind can’t safely change {agent}’s {file}. Correct the file, or remove its Vextal entries, then try again.',
  fileOfAgent,
);

/** One that has the name of a file of ours, but not its contents. */
export const fileInTheWay = template(
  '{agent} has a file {file} that Tarrowind didn’t write. Move it somewhere else, then try again.',
  fileOfAgent,
);

/** Of an app that was deleted, for example. */
export const marketplaceGone = template(
  'Codex lists no plugins while it can’t load its marketplace “{name}”. Bring that back, or take it away with “codex plugin marketplace remove {name}” in a terminal, then try again.',
  { name: '[\\w-]+' },
);
