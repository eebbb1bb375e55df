declare const own: unique symbol;

/** A text that was written, whole, for a person. A failure's message is none, so the types keep it from the windows. */
export type Sentence = string & { readonly [own]: true };

/** A table of what the app says of failures. `catalogue.ts` has to know it, or no window shows its sentences. */
export function sentences<Key extends PropertyKey>(texts: Record<Key, string>): Readonly<Record<Key, Sentence>> {
  return Object.freeze(texts) as Readonly<Record<Key, Sentence>>;
}

export interface Template<Place extends string> {
  /** The pattern of all that it can write. */
  source: string;
  of(values: Record<Place, string | number>): Sentence;
}

/**
 * A sentence with places for a few numbers or names. It writes such texts and knows them again.
 *
 * @param places by name, the pattern of what may stand there
 * @example template('Wait {minutes} minutes.', { minutes: '\\d{1,3}' }).of({ minutes: 5 }) // 'Wait 5 minutes.'
 */
export function template<Place extends string>(text: string, places: Record<Place, string>): Template<Place> {
  const source = text
    .split(/\{(\w+)\}/)
    .map((part, index) => (index % 2 ? `(?:${places[part as Place]})` : literally(part)))
    .join('');
  return {
    source,
    of: (values) => text.replace(/\{(\w+)\}/g, (_, place: Place) => String(values[place])) as Sentence,
  };
}

/** As a pattern that only this text fits. */
export function literally(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
}
