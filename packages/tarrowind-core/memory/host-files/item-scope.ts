import type { ItemScope } from '@tarrowind/shared/app-records/agent-files.ts';
import { lastComponent } from './display-paths.ts';
import { withoutTrailing } from './text-identity.ts';

/** The higher, the surer. */
export const scopeRank: Readonly<Record<ItemScope, number>> = Object.freeze({ unscoped: 0, suggested: 1, in_root: 2 });

const SHORTEST_NAME = 3;

/** How surely an item belongs to the workspace: it lies there, it speaks of it, or neither. */
export function rateItemScope(
  { title, body, inWorkspace }: { title?: string | null; body: string; inWorkspace: boolean },
  { root, ceiling = 'in_root' }: { root: string; ceiling?: ItemScope },
): ItemScope {
  let scope: ItemScope = 'unscoped';
  if (inWorkspace) scope = 'in_root';
  else if (speaksOf(withoutTrailing(root, '/\\'), `${title ?? ''}\n${body}`)) scope = 'suggested';
  return scopeRank[scope] > scopeRank[ceiling] ? ceiling : scope;
}

function speaksOf(root: string, text: string): boolean {
  if (root.length > 1 && (text.includes(root) || text.includes(root.replaceAll('\\', '/')))) return true;
  const name = lastComponent(root).trim();
  const literal = name.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  return name.length >= SHORTEST_NAME && new RegExp(`(?<![\\w-])${literal}(?![\\w-])`, 'i').test(text);
}
