/** Tells whether two messages say the same, without keeping their words. */
import { closed, int, list, Sha256Hex } from '@tarrowind/shared/contracts/fields.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';

const SKETCH_SIZE = 64;
/** In a shorter message one word is a real difference. */
const FUZZY_FROM_WORDS = 12;
const SIMILAR_SHARE = 0.85;

export const MessageFingerprint = closed({
  exact: Sha256Hex,
  /** The smallest hashes of its words: a fair sample of them, and the same sample in every message. */
  sketch: list(z.string().regex(/^[0-9a-f]{8}$/), 0, SKETCH_SIZE),
  size: int(0),
});
export type MessageFingerprint = z.output<typeof MessageFingerprint>;

/** Case, punctuation, numbers and ids make no difference. */
export function normalizePeerText(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g, ' # ')
    .replace(/\b[0-9a-f]{16,}\b/g, ' # ')
    .replace(/\d+/g, ' # ')
    .replace(/[^\p{L}\p{N}#]+/gu, ' ')
    .trim();
}

export function messageFingerprint(text: string): MessageFingerprint {
  const normal = normalizePeerText(text);
  const words = new Set(normal === '' ? [] : normal.split(' '));
  const hashes = [...words].map((word) => sha256Hex(word).slice(0, 8));
  return { exact: sha256Hex(normal), sketch: sketchOf(hashes), size: words.size };
}

export function nearIdentical(one: MessageFingerprint, other: MessageFingerprint): boolean {
  if (one.exact === other.exact) return true;
  if (Math.min(one.size, other.size) < FUZZY_FROM_WORDS) return false;
  const union = sketchOf([...new Set([...one.sketch, ...other.sketch])]);
  const common = union.filter((hash) => one.sketch.includes(hash) && other.sketch.includes(hash));
  return common.length / union.length >= SIMILAR_SHARE;
}

function sketchOf(hashes: string[]): string[] {
  return hashes.toSorted().slice(0, SKETCH_SIZE);
}
