/** What the user decided on other computers, to which a cloud carries the same folder. */
import { textsOf } from '@tarrowind/shared/json.ts';
import { memoryHosts } from '@tarrowind/shared/memory-agents.ts';
import { shareAgain, tellApart } from './held-texts.ts';
import { emptyState, isHostIncluded, type MemorySyncChoices, type MemorySyncState, stateFrom } from './state.ts';

const SETTINGS = ['plansEnabled', 'skillsEnabled', 'delivery', ...memoryHosts] as const;
type Setting = (typeof SETTINGS)[number];

/** The item key of all that stands on another computer: where, is nobody else's concern. */
const ELSEWHERE = 'elsewhere:';
const standsThere = (itemKeys: string[]) => itemKeys.some((key) => key !== ELSEWHERE);

/** What the user has set, and by content hash which texts are left out. */
export function decisionsIn(choices: MemorySyncChoices): Map<string, string> {
  const settings = SETTINGS.map((name) => [name, answerIn(choices, name)] as const);
  const leftOut = Object.keys(choices.heldTexts).filter((hash) => choices.heldTexts[hash]?.left_out);
  return new Map([...settings, ...leftOut.map((hash) => [hash, 'left out'] as const)]);
}

/** Counts those that have changed, so that another computer can tell which of two is the later one. */
export function countDecisions(choices: MemorySyncChoices, before: Map<string, string>): void {
  const after = decisionsIn(choices);
  for (const name of new Set([...before.keys(), ...after.keys()]))
    if (before.get(name) !== after.get(name)) choices.decided[name] = (choices.decided[name] ?? 0) + 1;
}

/** Of two decisions the later holds. If both were made at once, it is the one that shares less. */
export function takeUpDecisions<State extends MemorySyncChoices>(ours: State, theirs: MemorySyncChoices): State {
  const later = Object.keys(theirs.decided).filter((name) => lead(ours, theirs, name) > 0);
  const news = [...later, ...takeUpSettings(ours, theirs), ...takeUpTexts(ours, theirs)];
  for (const name of later) ours.decided[name] = theirs.decided[name] as number;
  if (news.length > 0) ours.choicesRevision += 1;
  return ours;
}

/**
 * Of a state that anybody may have committed, only what it leaves out, for whichever project. It counts no decisions: a
 * stranger could claim more of them than the user has made.
 */
export function withoutPermissions(theirs: MemorySyncState, projectId: string | null): MemorySyncState {
  const { device_id, project_id, plansEnabled, skillsEnabled, knownTexts, docs, delivery, lastReport, damaged } =
    theirs;
  const hosts = memoryHosts.filter((host) => theirs.hosts[host]?.included === false);
  const items = Object.entries(theirs.items).filter(([, pick]) => pick === 'exclude');
  // They go on to every checkout of the project, where a malformed one would end each pass.
  const heldTexts = Object.entries(theirs.heldTexts).filter(
    ([, text]) => textsOf([text?.of, text?.trace]).length === 2 && Array.isArray(text.item_keys),
  );
  return stateFrom({
    ...{ device_id, project_id: projectId, plansEnabled, skillsEnabled, knownTexts, lastReport, damaged },
    hosts: Object.fromEntries(hosts.map((host) => [host, { included: false }])),
    items: Object.fromEntries(items),
    heldTexts: Object.fromEntries(heldTexts),
    delivery: delivery.agentsMd === false && delivery,
    docs: project_id === projectId && docs,
  });
}

/** By how many decisions about it the other computer is ahead. */
function lead(ours: MemorySyncChoices, theirs: MemorySyncChoices, name: string): number {
  return (theirs.decided[name] ?? 0) - (ours.decided[name] ?? 0);
}

function takeUpSettings(ours: MemorySyncChoices, theirs: MemorySyncChoices): Setting[] {
  // An earlier version counted none.
  const isDecided = (name: Setting) => theirs.decided[name] || answerIn(theirs, name) !== answerIn(emptyState(), name);
  const sharesLess = (name: Setting) => isDecided(name) && answerIn(theirs, name) < answerIn(ours, name);
  const changed = SETTINGS.filter((name) => {
    const ahead = lead(ours, theirs, name);
    return ahead > 0 || (ahead === 0 && sharesLess(name));
  });
  for (const name of changed) placeOf(ours, name)[name] = placeOf(theirs, name)[name];
  return changed;
}

function takeUpTexts(ours: MemorySyncChoices, theirs: MemorySyncChoices): string[] {
  const isShared = (hash: string) => lead(ours, theirs, hash) > 0 && !theirs.heldTexts[hash]?.left_out;
  const shared = Object.keys(theirs.decided).filter(isShared);
  shareAgain(ours, shared);
  for (const hash of shared) if (theirs.sharedAgain[hash]) ours.sharedAgain[hash] ??= [];
  for (const [hash, { item_keys, from }] of Object.entries(theirs.toldApart))
    if (standsThere(item_keys)) tellApart(ours, { item_key: ELSEWHERE, content_hash: hash }, from);

  return Object.entries(theirs.heldTexts).flatMap(([hash, { of, left_out, item_keys, trace }]) => {
    const known = ours.heldTexts[hash];
    const isReplaced = !standsThere(item_keys) && of !== hash;
    if (known?.item_keys[0] === ELSEWHERE && item_keys.length === 0) known.item_keys = [];
    if (!left_out || known?.left_out || isReplaced || lead(ours, theirs, hash) < 0) return [];
    const places = standsThere(item_keys) ? [ELSEWHERE] : [];
    ours.heldTexts[hash] = { of, item_keys: places, trace, ...known, left_out };
    delete ours.sharedAgain[hash];
    return hash;
  });
}

/** Of two answers, the one that shares less comes first in the alphabet. That an agent was previewed is none. */
function answerIn(choices: MemorySyncChoices, name: Setting): string {
  const { hosts, delivery } = choices;
  if (name === 'plansEnabled' || name === 'skillsEnabled') return `${choices[name]}`;
  if (name === 'delivery') return delivery.prompt === 'answered' ? `${delivery.agentsMd}` : 'unanswered';
  return `${isHostIncluded(choices, name)}${hosts[name]?.includeGlobal ? ' with global' : ''}`;
}

function placeOf(choices: MemorySyncChoices, name: Setting) {
  return (name in choices ? choices : choices.hosts) as Partial<Record<Setting, unknown>>;
}
