/** What the user decided on other computers, to which a cloud carries the same folder. */
import { memoryHosts } from '@tarrowind/shared/memory-agents.ts';
import { shareAgain, tellApart } from './held-texts.ts';
import { emptyState, isHostIncluded, type MemorySyncChoices } from './state.ts';

const SETTINGS = ['plansEnabled', 'skillsEnabled', 'delivery', ...memoryHosts] as const;
type Setting = (typeof SETTINGS)[number];

/** The item key of all that stands on another computer: where, is nobody else's concern. */
const ELSEWHERE = 'elsewhere:';
const standsThere = (itemKeys: string[]) => itemKeys.some((key) => key !== ELSEWHERE);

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

/** Of two decisions the later holds. If both were made at once, it is the one that leaves a text out, or says "false". */
export function takeUpDecisions<State extends MemorySyncChoices>(ours: State, theirs: MemorySyncChoices): State {
  const lead = (name: string) => (theirs.decided[name] ?? 0) - (ours.decided[name] ?? 0);
  const later = Object.keys(theirs.decided).filter((name) => lead(name) > 0);
  // An earlier version counted none.
  const isDecided = (name: Setting) => theirs.decided[name] || answerIn(theirs, name) !== answerIn(emptyState(), name);
  const comesFirst = (name: Setting) =>
    lead(name) === 0 && answerIn(theirs, name) < answerIn(ours, name) && isDecided(name);
  const settings = SETTINGS.filter((name) => lead(name) > 0 || comesFirst(name));
  for (const name of settings) placeOf(ours, name)[name] = placeOf(theirs, name)[name];

  const shared = later.filter((hash) => !theirs.heldTexts[hash]?.left_out);
  shareAgain(ours, shared);
  for (const hash of shared) if (theirs.sharedAgain[hash]) ours.sharedAgain[hash] ??= [];
  for (const [hash, { item_keys, from }] of Object.entries(theirs.toldApart))
    if (standsThere(item_keys)) tellApart(ours, { item_key: ELSEWHERE, content_hash: hash }, from);

  let news = later.length + settings.length;
  for (const [hash, { of, left_out, item_keys, trace }] of Object.entries(theirs.heldTexts)) {
    const known = ours.heldTexts[hash];
    const isReplaced = !standsThere(item_keys) && of !== hash;
    if (known?.item_keys[0] === ELSEWHERE && item_keys.length === 0) known.item_keys = [];
    if (!left_out || known?.left_out || isReplaced || lead(hash) < 0) continue;
    const places = standsThere(item_keys) ? [ELSEWHERE] : [];
    ours.heldTexts[hash] = { of, item_keys: places, trace, ...known, left_out };
    delete ours.sharedAgain[hash];
    news += 1;
  }
  for (const name of later) ours.decided[name] = theirs.decided[name] as number;
  if (news > 0) ours.choicesRevision += 1;
  return ours;
}
