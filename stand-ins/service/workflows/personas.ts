/*
 * Answers which personas an account can use in a project, by joining its stored ones with the
 * built-in catalogue. The signed-in user gets them as a list, and a role gets the one definition
 * that it names. Both go through the same join, so a role can only name what the list would show.
 */
import { builtInPersonas } from '@tarrowind/shared/contracts/workflows/built-in-personas/catalogue.ts';
import type { PersonaDefinition } from '@tarrowind/shared/contracts/workflows/steps/personas.ts';
import { z } from 'zod';
import type { AccountCall } from '../api/rules/access.ts';
import type { Store } from '../data/store.ts';
import type { Row } from '../data/tables.ts';
import { found, json, type Reply } from '../http/route.ts';

type Listed = Pick<Row<'personas'>, 'definition' | 'skill_snapshots'>;
type Role = Pick<Row<'executors'>, 'account_id' | 'project_id' | 'persona_id' | 'persona_revision'>;

const personaQuery = z.object({ project_id: z.string(), persona_id: z.string().optional() });

export function listPersonas({ store, account, query }: AccountCall): Reply {
  const { project_id, persona_id } = personaQuery.parse(query);
  // Only the refusal matters here: a project of another account counts as not found.
  found(store.list('projects', { id: project_id, account_id: account.id })[0], 'project');
  const all = personasOf(store, account.id, project_id);
  // Without a `persona_id` each definition is compared with its own id, so all pass.
  return json({ personas: all.filter(({ definition }) => definition.id === (persona_id ?? definition.id)) });
}

/**
 * Id and revision must both match; another revision of the same persona does not stand in.
 */
export function personaOf(store: Store, role: Role): PersonaDefinition {
  const definitions = personasOf(store, role.account_id, role.project_id).map(({ definition }) => definition);
  return found(
    definitions.find(({ id, revision }) => id === role.persona_id && revision === role.persona_revision),
    'persona',
  );
}

/** The account's own first. Where it has a revision of its own, the built-in one is left out. */
function personasOf(store: Store, accountId: string, projectId: string): Listed[] {
  // A persona with a null `project_id` belongs to all of the account's projects.
  const own = store
    .list('personas', { account_id: accountId })
    .filter(({ project_id }) => project_id === null || project_id === projectId)
    .map(({ definition, skill_snapshots }) => ({ definition, skill_snapshots }));
  // An own `tester` at revision 2 hides the built-in revision 2, but a built-in revision 1 stays
  // listed.
  const builtIn = builtInPersonas.filter(
    ({ id, revision }) => !own.some(({ definition }) => definition.id === id && definition.revision === revision),
  );
  return [...own, ...builtIn.map((definition) => ({ definition }))];
}
