/** What the search lets through, and which groups stand open. A search opens groups without changing the user's own choice. */
import { batch, computed, signal } from '@preact/signals';
import { projectTree } from './load-projects.ts';
import type { LogicalWorkspace } from './model/logical-workspace.ts';
import { projectRepositorySources } from './model/names.ts';
import type { TreeAccount, TreeProject } from './model/project-tree.ts';

export const searchText = signal('');
/**
 * Blank text splits into empty strings, which the filter drops, so spaces alone don't count as a
 * search. "Work  shop" gives the terms "work" and "shop", and matches asks for both, in whatever
 * order they stand.
 */
const terms = computed(() => searchable(searchText.value).split(/\s+/).filter(Boolean));
export const isSearching = computed(() => terms.value.length > 0);

const openedByUser = signal<Record<string, boolean>>({});
const openedInSearch = signal<Record<string, boolean>>({});

export function applyProjectFilter(text: string): void {
  batch(() => {
    searchText.value = text;
    // Choices made under the previous text are dropped, so groups stand open again for the new
    // one. The batch lets readers see both changes at once, never the new text with old choices.
    openedInSearch.value = {};
  });
}

export function isOpen(group: string): boolean {
  // A group without an entry is open during a search and closed outside one; `??` keeps a stored
  // false from falling back to that default.
  return isSearching.value ? (openedInSearch.value[group] ?? true) : (openedByUser.value[group] ?? false);
}

export function toggle(group: string): void {
  const choices = isSearching.value ? openedInSearch : openedByUser;
  // The first toggle during a search therefore stores false. The record is copied because a signal
  // only tells its readers when it gets a new value, not when a key inside it changes.
  choices.value = { ...choices.value, [group]: !isOpen(group) };
}

export function projectMatches(account: TreeAccount, project: TreeProject): boolean {
  return matches([
    project.name,
    account.name,
    account.kind === 'personal' ? 'personal workspace' : 'organization',
    ...projectRepositorySources(project),
    ...project.linkedWorkspaces.map(({ owner_root }) => owner_root),
    ...project.sources.flatMap(({ displayName, local }) => [displayName, local?.root]),
  ]);
}

export function workspaceMatches({ owner_root, consensus_project_name, checkouts }: LogicalWorkspace): boolean {
  return matches([owner_root, consensus_project_name, ...checkouts.map(({ canonical_root }) => canonical_root)]);
}

function matches(parts: (string | null | undefined)[]): boolean {
  // A term holds no whitespace, so the line breaks keep it from matching across the end of one
  // part and the start of the next. join turns null and undefined into nothing.
  const filterText = searchable(parts.join('\n'));
  return terms.value.every((term) => filterText.includes(term));
}

/** Letters stand apart from their marks, as a Mac may have stored them in a folder's name. */
function searchable(text: string): string {
  return text.toLowerCase().normalize('NFD');
}

/** Undefined while nothing is searched for. */
export const searchCounts = computed(() => {
  const tree = projectTree.value;
  if (!tree || !isSearching.value) return undefined;
  const items = [
    ...tree.accounts.flatMap((account) => account.projects.map((project) => projectMatches(account, project))),
    ...[...tree.unreadWorkspaces, ...tree.unlinkedWorkspaces].map(workspaceMatches),
  ];
  return { shown: items.filter(Boolean).length, total: items.length };
});
