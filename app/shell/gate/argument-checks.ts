/** Each check returns the value in its type, or throws the one sentence that a window gets for it. */

import { privateModeDurations } from '@tarrowind/shared/app-records/private-mode.ts';
import type { RememberRequest } from '@tarrowind/shared/app-records/remember.ts';
import { codingAgentIds, codingCliIds } from '@tarrowind/shared/coding-agents.ts';
import { copyFailures } from '@tarrowind/shared/failures/tasks.ts';
import { isAbsolutePath } from '@tarrowind/shared/files/paths.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { refuse } from './refusal.ts';

export type Check<Value> = (value: unknown) => Value;

/**
 * Counted in UTF-16 units, as `length` does. A text of exactly this length still passes.
 */
const MAX_COPIED_LENGTH = 1_000_000;

/**
 * These constants are made while the module loads, above the functions that make them. That works
 * because function declarations are hoisted; `oneOf` or `text` as a `const` further down would
 * throw on load.
 */
export const requireIntegrationHost = oneOf(codingAgentIds, 'Unknown integration host.');
export const requireAutoUpdateHost = oneOf(codingAgentIds, 'Auto-update is not supported for this integration.');
export const requireCodingCli = oneOf(codingCliIds, 'Unknown coding CLI.');
export const requireIntegrationAction = oneOf(
  ['install', 'update', 'repair', 'uninstall'],
  'Unknown integration action.',
);
export const requireUninstallMode = oneOf(
  ['tarrowind-only', 'tarrowind-and-integrations'],
  'Unknown Tarrowind uninstall option.',
);
export const requirePrivateModeChoice = oneOf(privateModeDurations, 'Invalid private mode choice.');
export const requirePrivateModeLevel = oneOf(['private', 'read_only'], 'Invalid private mode level.');

/**
 * Only the length of an identifier is checked, both ends included: 8 and 128 characters pass, 7
 * and 129 do not. Its characters are not looked at.
 */
export const requireAccountId = text(8, 128, 'Invalid Vextal account identifier.');
export const requireProjectId = text(8, 128, 'Invalid Vextal project identifier.');
export const requireIntegrationPlanId = text(8, 128, 'Invalid integration plan identifier.');
export const requireUninstallPlanId = text(8, 128, 'Invalid Tarrowind uninstall plan identifier.');
export const requireLinkPreviewId = text(8, 128, 'Invalid local source preview identifier.');
export const requireMemoryDirectory = text(1, 4096, 'Invalid native memory directory.');
export const requireDismissal = text(1, 128, 'Invalid start-at-login dismissal.');

export const requireMemoryText = trimmedText(4000, 'Memory text must be 1-4000 characters.');
export const requireProjectName = trimmedText(64, 'Project name must be 1-64 characters.');

export function requireWorkspaceRoot(value: unknown): string {
  return isAbsolutePath(value) ? value : refuse('Invalid workspace root.');
}

export function requireLocalSourceId(value: unknown): string {
  return isUuid(value) ? value : refuse('Invalid local source identifier.');
}

export function requireDocumentSelection(value: unknown): string[] {
  // An empty list passes, and so does an empty path, since the least length is 0. The list is
  // returned itself, not copied.
  const isSelection = Array.isArray(value) && value.length <= 30 && value.every((path) => isText(path, 0, 512));
  return isSelection ? value : refuse('Invalid local document selection.');
}

export function requireTextToCopy(value: unknown): string {
  // Blanks count as nothing to copy, but other text is returned untrimmed. `refuse` never returns,
  // which is why the lines below may treat the value as a string.
  if (typeof value !== 'string' || value.trim() === '') refuse(copyFailures.nothing);
  if (value.length > MAX_COPIED_LENGTH) refuse(copyFailures.tooLong);
  return value;
}

/**
 * The fields stay `unknown`, so the caller must check each one that it reads.
 */
export function requireObject(value: unknown, refusal: string): Record<string, unknown> {
  return isRecord(value) ? value : refuse(refusal);
}

/**
 * Nothing is converted: the string 'true' and the number 1 are refused.
 */
export function requireOnOff(value: unknown, refusal: string): boolean {
  return typeof value === 'boolean' ? value : refuse(refusal);
}

/** @param checkAccount the manager must name the account; a quick note may go to the default one */
export function requireMemory(value: unknown, checkAccount: Check<string | null>): RememberRequest {
  // The fields are checked in the order they are written, so the first wrong one picks the
  // sentence: account, project, then text. The result is a new object, and other fields that the
  // page sent are dropped.
  const memory = requireObject(value, 'Invalid remember request.');
  return {
    accountId: checkAccount(memory.accountId),
    projectId: optional(requireProjectId)(memory.projectId),
    text: requireMemoryText(memory.text),
  };
}

/** The same check, but for a value that is absent or null. */
export function optional<Value>(check: Check<Value>): Check<Value | null> {
  // An empty string is not absent. It goes on to the check, and `requireProjectId` refuses it.
  return (value) => (value === undefined || value === null ? null : check(value));
}

export function oneOf<const Choice>(choices: readonly Choice[], refusal: string): Check<Choice> {
  // Strict equality keeps `['cursor']` from passing for 'cursor'. Because of `??`, a list must not
  // offer null or undefined as a choice: it would be found and still refused.
  return (value) => choices.find((choice) => choice === value) ?? refuse(refusal);
}

export function text(least: number, most: number, refusal: string): Check<string> {
  return (value) => (isText(value, least, most) ? value : refuse(refusal));
}

/** The limit is on the text as it came, blanks and all. */
function trimmedText(most: number, refusal: string): Check<string> {
  // Blank text has a fitting length but trims to an empty string, which is falsy and so falls
  // through to the refusal. ' a ' comes back as 'a'.
  return (value) => (isText(value, 1, most) && value.trim()) || refuse(refusal);
}

/**
 * Both ends are included. The type is asked first, as arrays and other objects can have a `length`
 * too.
 */
function isText(value: unknown, least: number, most: number): value is string {
  return typeof value === 'string' && value.length >= least && value.length <= most;
}
