/** An item's texts as they may leave the computer. Secrets go before any cut or slug, which would disguise them. */
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import { KeptValues } from './kept-values.ts';
import { contentHash, slugify } from './text-identity.ts';

export const TITLE_UNITS = 200;

interface SecretFree {
  text: string;
  redactions: number;
}

const titles = new KeptValues<SecretFree>();
const bodies = new KeptValues<SecretFree & { hash: string; bytes: number }>();

export function secretFreeTitle(title: string): SecretFree {
  return titles.getOrMake(title, () => redact(title));
}

export function secretFreeBody(body: string): SecretFree & { hash: string; bytes: number } {
  return bodies.getOrMake(body, () => {
    const { text, redactions } = redact(body);
    return { text, redactions, hash: contentHash(text), bytes: Buffer.byteLength(text) };
  });
}

export function cutTitle(title: string, limit = TITLE_UNITS): string {
  return title.length <= limit ? title : firstUnits(secretFreeTitle(title).text, limit);
}

/** For an item's key, which is stored and sent too. */
export function titleSlug(title: string, max: number): string {
  return slugify(secretFreeTitle(title).text, max);
}

function redact(text: string): SecretFree {
  const { redacted, hits } = redactSecrets(text);
  return { text: redacted, redactions: hits.reduce((sum, { count }) => sum + count, 0) };
}
