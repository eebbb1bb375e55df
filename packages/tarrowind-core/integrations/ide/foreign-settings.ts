/**
 * Settings that never mention us are their owner's alone, and passed over. The agents read comments and stray commas in
 * them, which we could not keep; and people keep them elsewhere, with a link in their place, through which we never write.
 */
import { MAX_METADATA_BYTES, readTextWithIdentity } from '../files/bounded-reads.ts';
import { realPathOrNull } from '../files/home-paths.ts';

/** Also where there are none. */
export async function areForeignSettings(path: string, mentionsUs: (text: string) => boolean): Promise<boolean> {
  const target = await realPathOrNull(path);
  const file = target && (await readTextWithIdentity(target, MAX_METADATA_BYTES));
  return target === null || Boolean(file && !mentionsUs(file.text));
}
