/*
 * Reads again the agents' sources that the given item keys point to, judged by the `agent:kind:`
 * start of each key, and then keeps the items with exactly those keys.
 */
import { memoryHosts } from '@tarrowind/shared/memory-agents.ts';
import type { HostItem, HostReadResult } from '../host-files/host-items.ts';
import { readSkills } from '../skills/read-skills.ts';
import { readClaudeSettings } from './claude/settings.ts';
import { readAllPlans, readHostMemory } from './read-agents.ts';

/** What the agents' files now say under some item keys, which begin with the agent and the kind. */
export async function readItems(home: string, root: string, itemKeys: readonly string[]): Promise<HostItem[]> {
  const named = (start: string) => itemKeys.some((key) => key.startsWith(start));
  const reads: Pick<HostReadResult, 'items'>[] = [];
  for (const host of memoryHosts.filter((name) => named(`${name}:memory:`))) {
    reads.push(await readHostMemory(host, { home, root, includeGlobal: true }));
  }
  // One plan key of any agent makes the plans of all be read. The pattern looks at the second part
  // alone, so `claude:memory:a:plan:b` does not count as a plan.
  if (itemKeys.some((key) => /^[^:]*:plan:/.test(key))) {
    reads.push(...(await readAllPlans(home, root, await readClaudeSettings(home, root))));
  }
  if (itemKeys.some((key) => /^[^:]*:skill:/.test(key))) reads.push(await readSkills(home, root));
  const wanted = new Set(itemKeys);
  // A key whose item is gone yields nothing, and the result follows the order of the reads, not
  // that of `itemKeys`.
  return reads.flatMap(({ items }) => items).filter(({ item_key }) => wanted.has(item_key));
}
