/*
 * Lists and creates the projects of the calling account, and finds the project that a folder or a
 * git remote belongs to. Only that search crosses accounts; it leaves the comparison to
 * `matchProject` and adds the owner's settings to the result.
 */
import { z } from 'zod';
import { accountsOf } from '../data/accounts.ts';
import { json, type Reply } from '../http/route.ts';
import type { AccountCall, Endpoint } from './rules/access.ts';
import { matchProject, placeSchema } from './rules/project-match.ts';

const newProject = z.object({
  name: z.string().trim().min(2).max(64),
  kind: z.string().default('code'),
  git_remote: z.string().nullable().default(null),
  local_paths: z.array(z.string().min(1)).default([]),
});

export const projectEndpoints: Endpoint[] = [
  { method: 'GET', path: '/projects', handle: listProjects },
  { method: 'POST', path: '/projects', writes: 'work', handle: createProject },
  { method: 'POST', path: '/projects/resolve', handle: resolveProject },
];

function listProjects({ store, account }: AccountCall): Reply {
  return json({ projects: store.list('projects', { account_id: account.id }) });
}

function createProject({ store, account, body }: AccountCall): Reply {
  // The account is written after the parsed members, so a body cannot put the project into another
  // account.
  return json(store.put('projects', { ...newProject.parse(body), account_id: account.id }), 201);
}

/** Looks through all of the user's accounts, the calling one first: a folder does not know whose it is. */
function resolveProject({ store, user, account, body }: AccountCall): Reply {
  // The order decides ties: a shared remote or an equally deep path goes to the earlier project,
  // so the calling account wins. The filter keeps it from being searched twice.
  const accounts = [account, ...accountsOf(store, user.id).filter(({ id }) => id !== account.id)];
  const projects = accounts.flatMap(({ id }) => store.list('projects', { account_id: id }));
  const match = matchProject(projects, placeSchema.parse(body));
  // Without a match this compares with undefined and finds no owner, which leads to the nulls and
  // "none" below.
  const owner = accounts.find(({ id }) => id === match?.project.account_id);
  return json({
    project_id: match?.project.id ?? null,
    name: match?.project.name ?? null,
    account_id: owner?.id ?? null,
    reason: match?.reason ?? 'none',
    enforce_done_deployed: owner?.enforce_done_deployed ?? false,
  });
}
