interface Text {
  title: string;
  body: string;
}

const FILLER_WORDS = new Set(
  'a an and are as at be by can do for from how i in is it me my of on or our please that the this to we what why with you'.split(
    ' ',
  ),
);
const BODY_WEIGHT = 0.6;
const MOST_KNOWN = 5000;

const knownStems = new Map<string, Set<string>>();

/**
 * The documents that share a word with the task, best first. The similarity is the share of the task's words that a
 * document has, from 0 to 1, a rare word counting more than a common one and the title more than the body.
 */
export function rank<T extends Text>(task: string, documents: T[]): { document: T; similarity: number }[] {
  const indexed = documents.map((document) => ({ document, title: stems(document.title), body: stems(document.body) }));
  const terms = [...stems(task)].map((stem) => {
    const holders = indexed.filter(({ title, body }) => title.has(stem) || body.has(stem)).length;
    return { stem, rarity: Math.log(1 + documents.length / Math.max(holders, 1)) };
  });
  const most = terms.reduce((sum, { rarity }) => sum + rarity, 0);
  return indexed
    .map(({ document, title, body }) => {
      const weight = (stem: string) => (title.has(stem) ? 1 : body.has(stem) ? BODY_WEIGHT : 0);
      return { document, similarity: terms.reduce((sum, { stem, rarity }) => sum + rarity * weight(stem), 0) / most };
    })
    .filter(({ similarity }) => similarity > 0)
    .sort((a, b) => b.similarity - a.similarity);
}

/** Most documents are asked about again and again. */
function stems(text: string): Set<string> {
  const known = knownStems.get(text);
  if (known) return known;
  const found = findStems(text);
  if (knownStems.size === MOST_KNOWN) knownStems.clear();
  knownStems.set(text, found);
  return found;
}

/** Crude, but enough for "caches", "cached" and "caching" to meet. */
function findStems(text: string): Set<string> {
  const words = new Set(text.toLowerCase().match(/[\p{L}\p{N}]+/gu)).difference(FILLER_WORDS);
  return new Set([...words].map((word) => word.replace(/(?<=.{3})(ing|ed|es|e|(?<!s)s)$/, '')));
}
