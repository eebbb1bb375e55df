/** Knows every text in which the app tells of a failure. A window shows nothing else. */
import { appFailures, UNEXPLAINED } from './app.ts';
import { creditRefusals, creditStops, creditTexts } from './credit.ts';
import { desktopFailures } from './desktop.ts';
import { hostCodeMessages } from './host-code-messages.ts';
import {
  editionRefusals,
  indexBehindLink,
  lockedIndex,
  memoryFailures,
  noteRefusals,
  openElsewhere,
  savedMeanwhile,
  syncRefusals,
  unusableIndex,
} from './memory.ts';
import {
  agentFailures,
  agentFolderLinked,
  agentFolderOutside,
  fileInTheWay,
  marketplaceGone,
  pluginFailures,
  releaseChanged,
  settingsInTheWay,
} from './plugins.ts';
import { programFailures } from './program-advice.ts';
import { accountsUnread, documentsToReview, projectFailures } from './projects.ts';
import { removalFailures, removalUnsupported } from './removal.ts';
import type { Sentence, Template } from './sentence.ts';
import { settingsFailures } from './settings.ts';
import { setupFailures } from './setup.ts';
import { signInFailures } from './sign-in.ts';
import { contextFailures, inventoryFailureMessages, resolverFailureMessages } from './task-context.ts';
import {
  copyFailures,
  modelFailures,
  nativeCodeMessages,
  signInRefusals,
  signInRefusalsOnMac,
  statusMessages,
  taskFailures,
} from './tasks.ts';
import { betaServerRefused, noBetaInstaller, updateFailures } from './updates.ts';

/**
 * A new table of failures has to be added here, or `isOwnSentence` rejects its texts and
 * `storedSentence` replaces them. Lists that are records of tables are spread, so that each entry
 * is a table of its own.
 */
const tables = [
  appFailures,
  desktopFailures,
  hostCodeMessages,
  ...[memoryFailures, syncRefusals, noteRefusals, editionRefusals],
  projectFailures,
  ...[removalFailures, updateFailures],
  ...[pluginFailures, ...Object.values(agentFailures), programFailures],
  ...[settingsFailures, setupFailures, signInFailures],
  ...[taskFailures, nativeCodeMessages, statusMessages, modelFailures, copyFailures],
  ...[signInRefusals, signInRefusalsOnMac],
  ...[inventoryFailureMessages, resolverFailureMessages],
  ...[creditRefusals, creditTexts],
];
/**
 * Only the texts count, not their keys, and a sentence found in two tables is held once.
 */
export const fixedSentences: ReadonlySet<string> = new Set(tables.flatMap((table): string[] => Object.values(table)));

/**
 * Sentences with varying parts cannot be looked up, so they are recognised by pattern. Only
 * `source` is read from these, which is why templates with different placeholders can share a
 * list. The smaller templates that `creditStops` is built from are not listed: alone, they are not
 * whole sentences of the app.
 */
const templates: Template<never>[] = [
  ...[accountsUnread, documentsToReview],
  ...[lockedIndex, openElsewhere, savedMeanwhile, indexBehindLink, ...Object.values(unusableIndex)],
  ...[betaServerRefused, noBetaInstaller, removalUnsupported],
  ...[settingsInTheWay, fileInTheWay, agentFolderOutside, agentFolderLinked, releaseChanged, marketplaceGone],
  ...Object.values(contextFailures),
  ...Object.values(creditStops),
];
/**
 * The group makes both anchors hold for each alternative. Without it, `^a|b$` would accept any
 * text that merely begins with the first template or ends with the last. There is no `g` flag, so
 * repeated tests keep no position between them.
 */
const varied = new RegExp(`^(?:${templates.map(({ source }) => source).join('|')})$`);

/** Whether the text is, whole, one of the app's sentences about a failure. `UNEXPLAINED` is none: it tells nothing. */
export function isOwnSentence(text: string): text is Sentence {
  // A text counts only if it matches completely; a known sentence with a path or a detail appended
  // is refused.
  return fixedSentences.has(text) || varied.test(text);
}

/** What a record from the disk tells a person. An earlier version may have kept a failure's own message there. */
export function storedSentence(text: string): Sentence {
  // Unknown text is replaced as a whole, never shown in part. A stored `UNEXPLAINED` fails the
  // check as well, but comes out unchanged.
  return isOwnSentence(text) ? text : UNEXPLAINED;
}
