/** The checks of memory sync's requests. Each gives the request in its type, or throws the sentence for its first fault. */
import type { ForgetRequest, MemorySyncSuggestion } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { NewNote } from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import { memoryHosts, syncHostNames } from '@tarrowind/shared/memory-agents.ts';
import { type Check, oneOf, optional, requireObject, requireOnOff, text } from '../../gate/argument-checks.ts';
import { refuse } from '../../gate/refusal.ts';
import { WEB_TABS } from './web-app-link.ts';

/**
 * Hex digits in groups of 8, 4, 4, 4 and 12, in either case. The anchors refuse any text around
 * them.
 */
const IDENTIFIER = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export const requirePreviewHost = oneOf(memoryHosts, 'Unknown host.');
export const requireWebTab = oneOf(WEB_TABS, 'Invalid tab.');
export const requireSuppressionId = matching(IDENTIFIER, 'Invalid suppression id.');
/**
 * Null passes as an answer of its own. A missing value does not count as null and is refused.
 */
export const requireConsent = oneOfOrNull([true, false], 'Invalid setting.');

const requireMemoryHost = oneOf(syncHostNames, 'Unknown host.');
const requireKind = oneOf(['memory', 'plan', 'skill'], 'Invalid kind.');
const requirePick = oneOfOrNull(['include', 'exclude'], 'Invalid pick.');
/**
 * Lower case only, unlike the identifiers: the same hash in capitals is refused, not converted.
 */
const requireHash = matching(/^[0-9a-f]{64}$/, 'Invalid hash.');
/** Keys are made from file names, with spaces, accents and all. They are only ever looked up, never taken for paths. */
const requireItemKey = text(1, 512, 'Invalid item key.');

/**
 * The first step of the checks below. The fields come back as unknown, so each caller still has to
 * check every field it reads. An array is refused here as well.
 */
export function requireRequest(value: unknown): Record<string, unknown> {
  return requireObject(value, 'Invalid request.');
}

/**
 * An absent `includeGlobal` stays out of the result instead of turning into false, so the engine
 * can tell "not said" from "no".
 */
export function requireHostInclusion(value: unknown) {
  const request = requireRequest(value);
  return {
    host: requirePreviewHost(request.host),
    included: requireOnOff(request.included, 'Invalid included.'),
    ...flagIfPresent(request, 'includeGlobal'),
  };
}

/**
 * When both are given, `itemKeys` wins and `itemKey` is not looked at. One key comes back as a
 * string and a list as an array, both under the name `itemKeys`.
 */
export function requirePicks(value: unknown) {
  const request = requireRequest(value);
  // The pick is checked before the keys, so a request with both faults is refused for its pick.
  // Null is a valid pick; leaving it out is not.
  const pick = requirePick(request.pick);
  if (request.itemKeys === undefined) return { itemKeys: requireItemKey(request.itemKey), pick };
  // `listOf` lets an empty list through, so the next line has to refuse it.
  const itemKeys = listOf(100, requireItemKey, 'Invalid item keys.')(request.itemKeys);
  return itemKeys.length > 0 ? { itemKeys, pick } : refuse('Invalid item key.');
}

/**
 * Both flags may be absent, so `{}` passes and gives `{}`. Null does not count as absent: `{
 * plans: null }` is refused with 'Invalid plans.'
 */
export function requireKinds(value: unknown) {
  const request = requireRequest(value);
  return { ...flagIfPresent(request, 'plans'), ...flagIfPresent(request, 'skills') };
}

/**
 * Title and body may be empty but have to be there: a request with a title alone is refused with
 * 'Invalid note.'
 */
export function requireNote(value: unknown): NewNote {
  const request = requireRequest(value);
  return {
    title: text(0, 256, 'Invalid title.')(request.title),
    body: text(0, 65_536, 'Invalid note.')(request.body),
    host: optional(requireMemoryHost)(request.host),
  };
}

export function requireResume(value: unknown) {
  const request = requireRequest(value);
  return { ...ifPresent(request, 'kind', requireKind), key: requireItemKey(request.key) };
}

/**
 * Fields left out of the request stay out of the result. The first fault met decides the sentence,
 * in the order list length, kind, key, single items, reason, flag.
 */
export function requireForgetting(value: unknown): ForgetRequest {
  const request = requireRequest(value);
  // Only the length of the list is judged here, and its entries pass as they are. They are checked
  // further down, after the kind and the key.
  const { items } = ifPresent(
    request,
    'items',
    listOf(50, (item) => item, 'Invalid items.'),
  );
  // An absent `items` is undefined and spreads to nothing, while an empty list is truthy and is
  // kept as `[]`.
  return {
    ...ifPresent(request, 'kind', requireKind),
    ...ifPresent(request, 'key', requireItemKey),
    ...(items && { items: items.map(requireForgottenItem) }),
    ...ifPresent(request, 'reason', oneOf(['forget', 'stop_sharing', 'archive', 'delete'], 'Invalid reason.')),
    ...flagIfPresent(request, 'deleteDocument'),
  };
}

/**
 * Builds each item anew from three fields, so anything else the page put in it goes no further.
 */
function requireForgottenItem(value: unknown) {
  const { host, content_hash, item_key } = requireRequest(value);
  return { host: requireMemoryHost(host), content_hash: requireHash(content_hash), item_key: requireItemKey(item_key) };
}

export function requireSuggestionAnswer(value: unknown) {
  const request = requireRequest(value);
  return {
    action: oneOf(['include_again', 'resume', 'dismiss'], 'Invalid action.')(request.action),
    suggestion: validateSyncSuggestion(request.suggestion),
  };
}

/** Keeps only what an answer needs. */
function validateSyncSuggestion(value: unknown): MemorySyncSuggestion {
  // `ifPresent` takes only undefined for absent, so null fields are removed first. Without this,
  // `key: null` would reach the key check and be refused.
  const given = Object.fromEntries(Object.entries(requireRequest(value)).filter(([, field]) => field !== null));
  // Fields not named here are dropped. The title is mended instead of refused: 7 becomes an empty
  // title, and a text of 300 characters is cut to 256. A missing kind is refused as an invalid
  // suggestion, a wrong one as an invalid kind.
  return {
    reason: oneOf(['suppressed_changed', 'source_drift'], 'Invalid suggestion.')(given.reason),
    kind: requireKind(given.kind ?? refuse('Invalid suggestion.')),
    content_hash: requireHash(given.content_hash),
    title: typeof given.title === 'string' ? given.title.slice(0, 256) : '',
    ...ifPresent(given, 'host', requireMemoryHost),
    ...ifPresent(given, 'id', matching(IDENTIFIER, 'Invalid suggestion id.')),
    ...ifPresent(given, 'key', requireItemKey),
    ...ifPresent(given, 'item_key', requireItemKey),
    ...ifPresent(given, 'document_id', matching(IDENTIFIER, 'Invalid document id.')),
    ...ifPresent(given, 'suppression_id', requireSuppressionId),
    ...ifPresent(given, 'suppression_ids', listOf(20, requireSuppressionId, 'Invalid suppression ids.')),
    ...ifPresent(given, 'suppressed_hashes', listOf(20, requireHash, 'Invalid hashes.')),
  };
}

/** The checked field, to spread into a record; nothing when it is absent. */
function ifPresent<Name extends string, Value>(request: Record<string, unknown>, name: Name, check: Check<Value>) {
  // An absent field gives an empty record and its check does not run. The cast is needed because
  // TypeScript widens a computed key to any string, which would lose the field's name.
  return (request[name] === undefined ? {} : { [name]: check(request[name]) }) as { [Field in Name]?: Value };
}

/**
 * The refusal is built from the field's name, so a faulty `skills` reads 'Invalid skills.'
 * Renaming a field changes its sentence too.
 */
function flagIfPresent<Name extends string>(request: Record<string, unknown>, name: Name) {
  return ifPresent(request, name, (flag) => requireOnOff(flag, `Invalid ${name}.`));
}

function oneOfOrNull<const Choice>(choices: readonly Choice[], refusal: string): Check<Choice | null> {
  return (value) => (value === null ? null : oneOf(choices, refusal)(value));
}

function matching(form: RegExp, refusal: string): Check<string> {
  // The type is tested first because `RegExp.test` turns its argument into a string, and an array
  // holding one valid id would match. The pattern is kept between calls, so it must not carry the
  // `g` flag: `test` would then start from where the last match ended.
  return (value) => (typeof value === 'string' && form.test(value) ? value : refuse(refusal));
}

function listOf<Entry>(most: number, check: Check<Entry>, refusal: string): Check<Entry[]> {
  // The length is measured before any entry is checked, so an overlong list costs no further work.
  // `map` also hands each check an index and the array, so a check used here may rely on its first
  // argument alone.
  return (value) => (Array.isArray(value) && value.length <= most ? value.map(check) : refuse(refusal));
}
