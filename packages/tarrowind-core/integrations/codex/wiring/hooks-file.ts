/** Recognises the handlers that the early installer put into Codex's `hooks.json`, exactly, and nothing else. */
import { hasExactKeys, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { type JsonNode, parseJsonWithPositions } from '../../files/json-positions.ts';
import { fingerprintJson } from '../../inventory/fingerprint-json.ts';
import {
  jsonMentionsLegacyCodexCache,
  legacyCacheVersion,
  mentionsLegacyCodexCache,
} from '../../inventory/legacy-cache-paths.ts';
import { ascendingVersions } from '../../versions.ts';

/**
 * What a handler and its group must look like under one event to count as ours.
 */
interface HookEvent {
  event: string;
  script: string;
  /**
   * Any one of these is accepted. They are `unknown` so that an unchecked value from the file can
   * be looked up among them.
   */
  timeouts: unknown[];
  /** The event's name in the trust tables of `config.toml`. */
  trust: string;
  /**
   * The matchers that a group may have. Where this is missing, the group must have no `matcher`
   * key at all.
   */
  matchers?: unknown[];
}

/**
 * Matchers are compared as whole strings, so the same tools in another order count as a change by
 * the user.
 */
const SHORT_MATCHER = 'Edit|Write|MultiEdit|Bash';
const LONG_MATCHER = 'Edit|Write|MultiEdit|NotebookEdit|ApplyPatch|Bash|apply_patch';

/**
 * A script is recognised only under its own event. One of ours under any other event stays in the
 * text, and the check after the removal refuses the file.
 */
const codexLegacyHookEvents: HookEvent[] = [
  { event: 'SessionStart', script: 'session-start.js', timeouts: [10], trust: 'session_start' },
  { event: 'UserPromptSubmit', script: 'user-prompt-submit.js', timeouts: [10, 12], trust: 'user_prompt_submit' },
  { event: 'PreToolUse', script: 'pre-tool-use.js', timeouts: [5], trust: 'pre_tool_use' },
  {
    event: 'PostToolUse',
    script: 'post-tool-use.js',
    timeouts: [10],
    trust: 'post_tool_use',
    matchers: [SHORT_MATCHER, LONG_MATCHER],
  },
  {
    event: 'PostToolUseFailure',
    script: 'post-tool-use-failure.js',
    timeouts: [5],
    trust: 'post_tool_use_failure',
    matchers: [LONG_MATCHER],
  },
  { event: 'Stop', script: 'stop.js', timeouts: [15], trust: 'stop' },
];

/**
 * `analyzeCodexConfig` needs the `trustReferences` from here, so the hooks have to be analysed
 * before `config.toml`.
 */
export interface HooksAnalysis {
  /** The text without our handlers. Their groups stay, empty, because Codex trusts the user's hooks by position. */
  migrated: string;
  matched: boolean;
  versions: string[];
  /** Such as "session_start:0:0". */
  trustReferences: Set<string>;
  /**
   * Holds the event, both positions and the version of each handler, so it changes if one of them
   * is moved.
   */
  ownedFingerprint: string;
}

/** A prompt's handler came in two later forms as well, which stood alone or as a pair. */
type HandlerForm = 'plain' | 'limited' | 'background';

/**
 * The handlers are the group's whole list, never a part of it, so their index here is also their
 * index in the file.
 */
interface OwnedGroup {
  row: HookEvent;
  groupIndex: number;
  handlers: { version: string; form: HandlerForm }[];
}

/** Fails where something of ours is present in a shape that cannot be taken out safely. */
export function analyzeCodexHooks(text: string, codexHome: string): HooksAnalysis {
  const isMentioned = mentionsLegacyCodexCache(text, codexHome) || jsonMentionsLegacyCodexCache(text, codexHome);
  if (!isMentioned) return analysisOf(text, []);
  // Comes before the plain parse because it refuses duplicate keys, which would leave in doubt
  // which of the two lists is meant.
  const positions = parseJsonWithPositions(text, 'Codex hooks.json');
  const file = parseJson(text);
  if (!isRecord(file) || !isRecord(file.hooks)) {
    if (!jsonMentionsLegacyCodexCache(text, codexHome)) return analysisOf(text, []);
    throw new Error('Codex hooks.json contains legacy Vextal paths in an unsupported shape');
  }

  const { hooks } = file;
  const owned = codexLegacyHookEvents.flatMap((row) => ownedGroups(hooks[row.event], row, codexHome));
  // Replaces from the end of the text backwards, so that the positions of earlier lists stay
  // right. Of lists at 40 to 90 and 200 to 260, the later goes first, and the earlier is still at
  // 40.
  const migrated = owned
    .map((group) => placeOfHandlers(positions, group))
    .sort((a, b) => b.start - a.start)
    .reduce((rest, { start, end }) => `${rest.slice(0, start)}[]${rest.slice(end)}`, text);
  // A handler that came close but did not match, say with a timeout of 11, is still in the text
  // and is caught here.
  if (jsonMentionsLegacyCodexCache(migrated, codexHome)) {
    throw new Error('Codex hooks.json has legacy Vextal references that are not exact Tarrowind-owned hooks');
  }
  return analysisOf(migrated, owned);
}

function analysisOf(migrated: string, groups: OwnedGroup[]): HooksAnalysis {
  const entries = groups.flatMap(({ row, groupIndex, handlers }) =>
    handlers.map(({ version }, handlerIndex) => ({ event: row.event, groupIndex, handlerIndex, version })),
  );
  // One handler in the second group of `Stop` gives "stop:1:0".
  const references = groups.flatMap(({ row, groupIndex, handlers }) =>
    handlers.map((_, handlerIndex) => `${row.trust}:${groupIndex}:${handlerIndex}`),
  );
  return {
    migrated,
    matched: entries.length > 0,
    versions: ascendingVersions(entries.map(({ version }) => version)),
    trustReferences: new Set(references),
    ownedFingerprint: fingerprintJson({ role: 'hooks', entries }),
  };
}

function ownedGroups(groups: unknown, row: HookEvent, codexHome: string): OwnedGroup[] {
  if (!Array.isArray(groups)) return [];
  // The index counts entries that are skipped as well, since it has to be the group's position in
  // the file.
  return groups.flatMap((group: unknown, groupIndex) => {
    if (!isRecord(group) || !Array.isArray(group.hooks)) return [];
    const handlers = group.hooks.flatMap((handler) => matchLegacyHookHandler(handler, row, codexHome) ?? []);
    if (handlers.length === 0) return [];
    // The whole list is emptied later, which would take the user's handlers with it.
    if (handlers.length < group.hooks.length) {
      throw new Error(`Codex hooks.json mixes a legacy Vextal handler with user handlers in one ${row.event} group`);
    }
    const isExact = row.matchers
      ? hasExactKeys(group, ['matcher', 'hooks']) && row.matchers.includes(group.matcher)
      : hasExactKeys(group, ['hooks']);
    if (!isExact) throw new Error(`Codex hooks.json has a user-modified legacy Vextal wrapper for ${row.event}`);
    // Of several handlers in one group, only the pair is accepted, and only in this order. Two
    // plain ones are refused.
    if (handlers.length > 1 && handlers.map(({ form }) => form).join() !== 'limited,background') {
      throw new Error(`Codex hooks.json has duplicate legacy Vextal handlers for ${row.event}`);
    }
    return [{ row, groupIndex, handlers }];
  });
}

/**
 * Undefined means "not ours". The pattern spans the whole command, so one with `&& mine` behind it
 * does not match.
 */
function matchLegacyHookHandler(handler: unknown, row: HookEvent, codexHome: string) {
  if (!isRecord(handler) || handler.type !== 'command' || typeof handler.command !== 'string') return undefined;
  const form = formOf(handler, row);
  const [, path, background] = /^node "([^"\r\n]+)"( --background)?$/.exec(handler.command) ?? [];
  // The flag in the command and the form told by the keys must agree. A handler with `async: true`
  // but no `--background` is not ours.
  if (!form || !path || Boolean(background) !== (form === 'background')) return undefined;
  const version = legacyCacheVersion(path, codexHome, ['dist', 'hooks', row.script]);
  return version ? { version, form } : undefined;
}

/**
 * The form follows from the exact set of keys. Three keys are plain, a fourth for the context
 * limit makes it limited, and a fifth, `async: true`, makes it background. The last two exist only
 * for prompts, with a timeout of 12.
 */
function formOf(handler: Record<string, unknown>, { event, timeouts }: HookEvent): HandlerForm | undefined {
  const keys = ['type', 'command', 'timeout'];
  if (hasExactKeys(handler, keys)) return timeouts.includes(handler.timeout) ? 'plain' : undefined;
  if (event !== 'UserPromptSubmit' || handler.timeout !== 12 || handler.additionalContextLimit !== 2400)
    return undefined;
  keys.push('additionalContextLimit');
  if (hasExactKeys(handler, keys)) return 'limited';
  return hasExactKeys(handler, [...keys, 'async']) && handler.async === true ? 'background' : undefined;
}

/**
 * Follows the same path through the tree of positions as was taken through the parsed value. If
 * the two disagree on the number of handlers, it throws, as the wrong span might be cut out.
 */
function placeOfHandlers(root: JsonNode, { row, groupIndex, handlers }: OwnedGroup): JsonNode {
  const list = root.properties?.get('hooks')?.properties?.get(row.event)?.items?.[groupIndex]?.properties?.get('hooks');
  if (list?.items?.length !== handlers.length) {
    throw new Error(`Codex hooks.json source positions are unsafe for ${row.event}`);
  }
  return list;
}
