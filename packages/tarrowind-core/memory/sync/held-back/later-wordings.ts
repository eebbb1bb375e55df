/** What has become of the held-back texts: each other text is a later wording of one, waits for the user, or is another. */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { REWORDED, shareKept, shareTaken, shareTold } from '../../consolidation/rewording.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import { fileOf, sharesItsFile } from '../../host-files/item-keys.ts';
import { tellApart } from '../../store/held-texts.ts';
import { type HeldText, lastSourceHash } from '../../store/state.ts';
import type { Run } from '../run-record.ts';
import {
  type HeldWords,
  heldWords,
  knownTextOf,
  type LostText,
  lostTexts,
  ownTexts,
  saidIn,
  sharedTexts,
} from './earlier-texts.ts';
import type { Here, LaterWording } from './held-places.ts';

type Answer = LaterWording | 'waits' | 'another';

/** What a text has of a held one. */
interface Likeness {
  held: HeldWords;
  /** The share of the held text's words that stands in a passage as long as it. */
  told: number;
  /** The share of the text's own words that were in the held one. */
  taken: number;
  /** Whether it may be a later wording, or tells what the held one says. */
  isWording: boolean;
  isTold: boolean;
}

/** A long text may well have fewer words than these side by side by chance. */
const FEWEST_TOLD = 5;

/** @param gone the hashes of the held texts that left a place */
export async function findLaterWordings(run: Run, here: Here, gone: ReadonlySet<string>): Promise<LaterWording[]> {
  const { heldTexts, sharedAgain, undecided } = run.state;
  const isFromElsewhere = (hash: string) => {
    const { of, left_out } = heldTexts[hash] as HeldText;
    return !left_out && heldTexts[of]?.elsewhere === true;
  };
  const others = here.items.filter(({ content_hash }) => !heldTexts[content_hash]);
  const judge = new Judge(run, here, gone);
  const alike: LaterWording[] = [];
  for (const item of others) {
    await restWhenDue();
    const answer = await judge.answerFor(item);
    if (answer !== 'waits') delete undecided[item.content_hash];
    if (typeof answer === 'object') alike.push(answer);
  }
  // A file is the same memory whatever it says now, unless the user wants that, or the memory has gone to another file or
  // was only like one that was forgotten elsewhere.
  const found = new Set(
    alike.flatMap(({ item, earlier }) => (sharesItsFile(item.item_key) ? [item] : [item, earlier])),
  );
  const rewritten = others.flatMap((item): LaterWording[] => {
    const earlier = here.stoodAt.get(item.item_key);
    const isAnother = sharesItsFile(item.item_key) || item.content_hash in sharedAgain;
    const isSame = earlier && gone.has(earlier) && !isAnother && !isFromElsewhere(earlier);
    return isSame && !found.has(item) && !found.has(earlier) ? [{ item, earlier }] : [];
  });
  return [...alike, ...rewritten];
}

class Judge {
  readonly #run: Run;
  readonly #here: Here;
  readonly #known: ReadonlySet<string>;
  readonly #held: readonly HeldWords[];
  readonly #own: ReadonlySet<string>;
  readonly #shared: ReadonlySet<string>;
  /** The held texts that came together with others in what waited, and is gone. */
  readonly #merged: ReadonlySet<string>;
  /** By item key, the decisions that were not about the text which has just gone from there. */
  readonly #apart = new Map<string, string[]>();
  #lost: Promise<LostText[]> | undefined;

  constructor(run: Run, here: Here, gone: ReadonlySet<string>) {
    const { knownTexts, toldApart, undecided } = run.state;
    this.#run = run;
    this.#here = here;
    // Until the user has seen to a text that waits, it counts as new in each checkout, and what came together there as
    // just gone.
    const merged = Object.values(undecided).flatMap(({ from }) => from.map(knownTextOf));
    const waiting = new Set(Object.keys(undecided).map(knownTextOf));
    this.#known = new Set([...(knownTexts ?? []), ...merged]).difference(waiting);
    this.#held = heldWords(run, here, gone, this.#stoodHere);
    this.#own = ownTexts(run, this.#stoodHere);
    this.#shared = sharedTexts(run);
    const changed = Object.entries(undecided).filter(([hash]) => here.copiesOf(hash).length === 0);
    this.#merged = new Set(changed.flatMap(([, { from }]) => from));
    // Unless what they were about has just left its place too: then that may be what stands there now.
    const moving = new Set(this.#held.flatMap(({ of, hasJustLeft }) => (hasJustLeft ? of : [])));
    for (const [hash, { item_keys, from }] of Object.entries(toldApart)) {
      const decisions = from.filter((of) => !moving.has(of));
      const hasJustGone = this.#stoodHere(hash) && here.copiesOf(hash).length === 0;
      if (hasJustGone) for (const itemKey of item_keys) this.#apart.set(itemKey, decisions);
    }
  }

  async answerFor(item: HostItem): Promise<Answer> {
    if (this.#held.length === 0) return 'another';
    const { kind, item_key, content_hash } = item;
    const { state } = this.#run;
    const { words } = saidIn(item);
    const others = this.#decisionsAboutOthers(item);
    const alike = this.#held.flatMap((held) => (others.includes(held.of) ? [] : (this.#compare(item, held) ?? [])));

    const isKnown = this.#stoodHere(content_hash);
    const isShared = this.#own.has(content_hash) || (isKnown && this.#shared.has(content_hash));
    const waitsFor = state.undecided[content_hash]?.from ?? [];
    const claims = isShared
      ? []
      : alike.filter(({ held, isWording, isTold }) => isWording || isTold || waitsFor.includes(held.hash));

    // It may rather be what became of a shared text, which said no less of the held one, or of both.
    const lost = claims.length > 0 ? await this.#lostTexts(kind) : [];
    const saidSo = (one: LostText, { told, held }: Likeness) =>
      told < REWORDED || shareTold(held.words, one.passages) >= REWORDED;
    const isOf = (one: LostText, claim: Likeness) => shareTaken(one.words, words) > claim.taken && saidSo(one, claim);
    const open = claims.filter((claim) => !lost.some((one) => isOf(one, claim)));
    const isMerged =
      open.some(({ held }) => this.#merged.has(held.hash)) ||
      lost.some((one) => shareKept(one.words, words) >= REWORDED && open.some((claim) => !saidSo(one, claim)));

    const [best] = open.toSorted((a, b) => b.told - a.told || Number(b.held.hasLeft) - Number(a.held.hasLeft));
    if (!best) {
      const decisions = alike.map(({ held }) => held.of);
      // To a pass in another checkout it would be new, and what became of the held text.
      if (isShared || isKnown) tellApart(state, item, decisions);
      return 'another';
    }
    const isUnsure = isMerged || content_hash in state.undecided || this.#mayBeAnotherSkill(item, best.held);
    if (best.isWording && !isUnsure) return { item, earlier: best.held.hash };
    state.undecided[content_hash] = { item_keys: [item_key], from: open.map(({ held }) => held.hash) };
    return 'waits';
  }

  /** Undefined if they have too little in common. */
  #compare(item: HostItem, held: HeldWords): Likeness | undefined {
    const { item_key, content_hash } = item;
    const { words, passages } = saidIn(item);
    const isInItsFile = sharesItsFile(item_key) && held.leftFiles.includes(fileOf(item_key));
    const told = shareTold(held.words, passages);
    if (told < REWORDED && !isInItsFile) return undefined;
    const taken = shareTaken(held.words, words);
    if (told < REWORDED && taken < REWORDED) return undefined;

    // What is shared already may have come from another checkout, unless the held text has gone from this one.
    const isNew = !this.#stoodHere(content_hash) && (!this.#shared.has(content_hash) || this.#stoodHere(held.hash));
    const mayFollow = isNew && held.hasLeft;
    // In its own file it may have been cut short, or have grown. Elsewhere both texts must consist of the same words. And
    // one that still stands has a copy only in what says the very same, such as under another heading.
    const isWording = mayFollow ? isInItsFile || taken >= REWORDED : told === 1 && taken === 1;
    // Claude Code has a folder for each checkout, so what is new in this one's did not come from the other's.
    const isApart = held.isOutOfReach && item_key.startsWith('claude:memory:');
    const enough = mayFollow && held.hasJustLeft && !isApart ? REWORDED : 1;
    const isTold = told >= enough && Math.round(told * held.words.size) >= FEWEST_TOLD;
    return { held, told, taken, isWording, isTold };
  }

  #decisionsAboutOthers({ item_key, content_hash }: HostItem): string[] {
    const { toldApart } = this.#run.state;
    if (!toldApart[content_hash] && !this.#stoodHere(content_hash)) {
      // What was said of the text before it holds on, for the service need not tell what that was.
      tellApart(this.#run.state, { item_key, content_hash }, this.#apart.get(item_key) ?? []);
    }
    return toldApart[content_hash]?.from ?? [];
  }

  /** Of a skill the service need not tell whether it is shared, nor what it said before. */
  #mayBeAnotherSkill({ kind, item_key, content_hash }: HostItem, { hash }: HeldWords): boolean {
    if (kind !== 'skill') return false;
    const { docs, heldTexts } = this.#run.state;
    const wasShared = Object.values(docs.skill).some((record) => {
      const before = lastSourceHash(record);
      return record.item_keys?.includes(item_key) && before !== content_hash && !heldTexts[before];
    });
    const isOfSkill = heldTexts[hash]?.item_keys.some((itemKey) => itemKey.includes(':skill:'));
    return wasShared || (!this.#stoodHere(hash) && !isOfSkill);
  }

  readonly #stoodHere = (hash: string): boolean => this.#known.has(knownTextOf(hash));

  async #lostTexts(kind: string): Promise<LostText[]> {
    this.#lost ??= lostTexts(this.#run, this.#here, this.#stoodHere);
    return (await this.#lost).filter((one) => one.kind === kind);
  }
}
