import type { RememberCatalog } from '../bridge/records/capture.ts';

/** Where a note can go. Its value is an account's id, "|" and a project's id; an empty id means the default. */
interface Scope {
  value: string;
  label: string;
}

export const defaultScope: Scope = { value: '', label: 'Team-wide (default account)' };

/** The scopes on offer and the one that is chosen at first. None, when no account of the user's can take a note. */
export function scopesOf(catalog: RememberCatalog): { scopes: Scope[]; chosen: Scope | undefined } {
  const { accounts, defaultAccountId, defaultAccountFeryl, ferylNotice } = catalog;
  const named = accounts.flatMap(({ id, name, projects }) => [
    { value: `${id}|`, label: `${name} — team-wide` },
    ...projects.map((project) => ({ value: `${id}|${project.id}`, label: `${name} / ${project.name}` })),
  ]);
  const defaultRefuses = ferylNotice && (defaultAccountFeryl || accounts.length === 0);
  const scopes = defaultRefuses ? named : [defaultScope, ...named];
  return { scopes, chosen: scopes.find(({ value }) => value === `${defaultAccountId}|`) ?? scopes[0] };
}

export function idsOf(value: string): { accountId: string | null; projectId: string | null } {
  const [accountId, ...rest] = value.split('|');
  return { accountId: accountId || null, projectId: rest.join('|') || null };
}
