/**
 * People keep settings and folders of theirs elsewhere, with a link in their place. We read through such a link but never
 * write through one: what it leads to is passed over while nothing there is ours, and else refused.
 */
import { MAX_METADATA_BYTES, readTextWithIdentity } from '../files/bounded-reads.ts';
import { realPathOrNull } from '../files/home-paths.ts';

/** Whether a path leads to nothing, or by a link to settings that never mention us. */
export async function leadsToForeignSettings(path: string, mentionsUs: (text: string) => boolean): Promise<boolean> {
  const target = await realPathOrNull(path);
  if (!target || target === path) return !target;
  const file = await readTextWithIdentity(target, MAX_METADATA_BYTES);
  return file !== null && !mentionsUs(file.text);
}
