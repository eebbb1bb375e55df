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
  /** Whether it has just gone from this checkout, or may have from another. */
  went: 'from here' | 'elsewhere' | undefined;
  /** It was forgotten on another computer, so the user is asked about what says much the same. */
  isAsked: boolean;
  /** The files in which it stood until now. */
  leftFiles: readonly string[];
}

export interface SharedText extends Said {
  hasJustGone: boolean;
  /** The decisions about texts that it may tell. */
  mayTell: readonly string[];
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
  hasIt: boolean;
  saysTheSame: boolean;
  /** Whether it is what the held text says by now, or says the very same. */
  isLater: boolean;
}

export function fateOf(text: Candidate, held: readonly HeldWording[], shared: readonly SharedText[]): Fate {
  const alike = held.flatMap((one) => (text.apart.includes(one.of) ? [] : (likenessOf(text, one) ?? [])));
  alike.sort((a, b) => Number(b.isLater) - Number(a.isLater) || b.told - a.told);
  const claims = alike.filter((one) => {
    // What was here before it was left out, and has never been shared, waits only if it has all of it.
    if (text.wasHere && (text.isShared || one.told < 1 || !one.hasIt)) return false;
    if (text.isShared && !one.isLater) return false;
    return text.waitsFor.includes(one.held.hash) || !shared.some((other) => isRatherOf(text, other, one));
  });
  const like = (claims.length > 0 ? claims : alike).map((one) => one.held);
  const [best] = claims;
  if (!best) return { is: 'shared', like, isWording: false };

  // It may also be a shared text that has come to tell the held one.
  const hasShared = text.followsShared || shared.some(({ words }) => shareKept(words, text.words) >= REWORDED);
  const isSure = text.waitsFor.length === 0 && (text.isShared || !hasShared);
  return { is: best.isLater && isSure ? 'held' : 'waiting', like, isWording: best.saysTheSame && !hasShared };
}

/** Undefined if they have too little in common. */
function likenessOf(text: Candidate, held: HeldWording): Likeness | undefined {
  const told = shareTold(held.words, text.passages);
  const taken = shareTaken(held.words, text.words);
  // In its own file it may have been cut short, or have grown.
  const isInItsFile = text.sharedFile !== undefined && held.leftFiles.includes(text.sharedFile);
  const saysTheSame = (isInItsFile ? Math.max(told, taken) : Math.min(told, taken)) >= REWORDED;
  const hasIt = told >= QUOTED && Math.round(told * held.words.size) >= FEWEST_QUOTED;
  if (!saysTheSame && !hasIt && !text.waitsFor.includes(held.hash)) return undefined;
  const isNow = held.went === 'from here' || held.isAsked || told + taken === 2;
  return { held, told, taken, hasIt, saysTheSame, isLater: saysTheSame && isNow && !text.wasHere };
}

/** Whether a text is as much like a shared one, which tells no less of the held one. */
function isRatherOf(text: Candidate, shared: SharedText, { held, told, taken }: Likeness): boolean {
  const share = shareTaken(shared.words, text.words);
  const isCloser = held.went ? shared.hasJustGone && share > taken : share >= taken;
  const tells = () => shared.mayTell.includes(held.of) || shareTold(held.words, shared.passages) >= REWORDED;
  return isCloser && (told < REWORDED || tells());
}
