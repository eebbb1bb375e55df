/** Whether a text may leave this computer, decided from plain records of what it says and what is known of it. */
import { REWORDED, shareKept, shareTaken, shareTold } from '../../consolidation/rewording.ts';

/** With this share of its words side by side, a text stands in another one. Fewer than five may well do so by chance. */
const QUOTED = 0.6;
const FEWEST_QUOTED = 5;

/** The words of a text, and its passages in their order. */
export interface Said {
  words: ReadonlySet<number>;
  passages: readonly number[][];
}

/** One of the wordings in which the user has left a text out, or forgotten it. */
export interface HeldWording {
  hash: string;
  /** What the decision was about. */
  of: string;
  words: ReadonlySet<number>;
  /** The files in which it stood last, if it has just gone from there or may have. */
  goneFrom: readonly string[] | undefined;
  /** What says much the same is taken for it: it has gone from this checkout, or was forgotten on another computer. */
  isKnownAgain: boolean;
}

export interface SharedText extends Said {
  /** The decisions that were not about it, though it may tell what they were about. */
  apart: readonly string[];
  hasJustGone: boolean;
}

export interface Candidate extends Said {
  /** Undefined if it has one of its own. */
  sharedFile: string | undefined;
  wasHere: boolean;
  /** In Vextal, by whichever computer. */
  isShared: boolean;
  /** A shared skill stood in its place, of which nobody tells what it said. */
  followsShared: boolean;
  /** The decisions that were not about it. */
  apart: readonly string[];
  /** The held wordings for which it waits already. */
  waitsFor: readonly string[];
}

export interface Fate {
  is: 'held' | 'waiting' | 'shared';
  /** The held texts that it is like, the most likely one first. */
  like: HeldWording[];
  /** Whether that may be all that it says. */
  isWording: boolean;
}

interface Likeness {
  held: HeldWording;
  /** The share of the held text's words that stands in a passage as long as it. */
  told: number;
  /** The share of the text's own words that were in the held one. */
  taken: number;
  saysTheSame: boolean;
  /** It is what the held text says by now, or says the very same. */
  isSameMemory: boolean;
}

export function fateOf(text: Candidate, held: readonly HeldWording[], shared: readonly SharedText[]): Fate {
  const alike = held.flatMap((one) => (text.apart.includes(one.of) ? [] : (likenessOf(text, one) ?? [])));
  alike.sort((a, b) => Number(b.isSameMemory) - Number(a.isSameMemory) || b.told - a.told);
  const claims = alike.filter((one) => {
    // What was here before, and has never been shared, waits only if it has all of what was left out since.
    if (text.isShared ? !one.isSameMemory : text.wasHere && one.told < 1) return false;
    return text.waitsFor.includes(one.held.hash) || !shared.some((other) => mayComeFrom(other, text, one));
  });
  const like = (claims.length > 0 ? claims : alike).map((one) => one.held);
  const [best] = claims;
  if (!best) return { is: 'shared', like, isWording: false };

  // It may also be a shared text that has come to tell the held one.
  const hasShared = text.followsShared || shared.some(({ words }) => shareKept(words, text.words) >= REWORDED);
  const isSure = text.waitsFor.length === 0 && (text.isShared || !hasShared);
  return { is: best.isSameMemory && isSure ? 'held' : 'waiting', like, isWording: best.saysTheSame && !hasShared };
}

/** Undefined if they have too little in common. */
function likenessOf(text: Candidate, held: HeldWording): Likeness | undefined {
  const told = shareTold(held.words, text.passages);
  const taken = shareTaken(held.words, text.words);
  // In its own file it may have been cut short, or have grown.
  const isInItsFile = text.sharedFile !== undefined && held.goneFrom?.includes(text.sharedFile);
  const saysTheSame = (isInItsFile ? Math.max(told, taken) : Math.min(told, taken)) >= REWORDED;
  const hasIt = told >= QUOTED && Math.round(told * held.words.size) >= FEWEST_QUOTED;
  if (!saysTheSame && !hasIt && !text.waitsFor.includes(held.hash)) return undefined;
  const isNow = held.isKnownAgain || told + taken === 2;
  return { held, told, taken, saysTheSame, isSameMemory: saysTheSame && isNow && !text.wasHere };
}

/** Whether a text may as well come from a shared one, which has then told what the text tells of the held one. */
function mayComeFrom(shared: SharedText, text: Candidate, { held, told, taken }: Likeness): boolean {
  const share = shareTaken(shared.words, text.words);
  const isCloser = held.goneFrom ? shared.hasJustGone && share > taken : share >= taken;
  const tells = () => shared.apart.includes(held.of) || shareTold(held.words, shared.passages) >= REWORDED;
  return isCloser && (told < REWORDED || tells());
}
