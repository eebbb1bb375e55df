/** A refusal in fixed words, as for what none of our pages asks. Of all other failures a window gets only the sentence. */
export class FixedRefusal extends Error {}

export function refuse(words: string): never {
  throw new FixedRefusal(words);
}
