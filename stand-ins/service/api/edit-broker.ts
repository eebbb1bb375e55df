/** Who may change a project's files: a lease on one path, or on "**" for a command, which conflicts with every path. */
import { z } from 'zod';
import type { Row } from '../data/tables.ts';
import { found, json, type Reply } from '../http/route.ts';
import type { AccountCall, Endpoint } from './rules/access.ts';

const EVERYTHING = '**';

const digest = z.hash('sha256');
const scope = z.object({ project_id: z.string(), session_id: z.string() });
const wish = scope.extend({
  worktree_id: digest,
  device_id: digest,
  branch: z.string(),
  head_sha: z.string(),
  ttl_seconds: z.number().positive(),
});
const intent = z.object({
  path: z.string(),
  intent_kind: z.literal('whole_file'),
  base_hash: digest,
  proposed_hash: digest,
  intent_hash: digest,
  ranges: z.array(z.unknown()),
});
const request = z.discriminatedUnion('action', [
  wish.extend({ action: z.literal('prepare'), intents: z.array(intent).min(1) }),
  wish.extend({
    action: z.literal('prepare_repository'),
    command_hash: digest,
    expected_intent_id: z.uuid().optional(),
  }),
  scope.extend({ action: z.literal('complete'), path: z.string(), result_hash: digest }),
  scope.extend({
    action: z.literal('complete_repository'),
    intent_id: z.uuid(),
    command_hash: digest,
    result_hash: digest,
  }),
  scope.extend({ action: z.literal('release'), paths: z.array(z.string()) }),
]);

type Lease = Row<'editLeases'>;

export const editBrokerEndpoints: Endpoint[] = [
  { method: 'POST', path: '/edit-guard', writes: 'work', handle: broker },
];

function broker({ store, account, body }: AccountCall): Reply {
  const asked = request.parse(body);
  const { project_id, session_id } = asked;
  found(store.list('projects', { id: project_id, account_id: account.id })[0], 'project');
  const live = store.list('editLeases', { project_id }).filter((one) => !one.released && one.expires_at > Date.now());
  const held = (path: string) => live.find((lease) => lease.session_id === session_id && lease.path === path);

  /** Asking again for the same change renews the lease under its id. */
  function take(path: string, change_hash: string, ttlSeconds: number) {
    const own = held(path);
    const overlaps = (lease: Lease) => lease.path === path || [lease.path, path].includes(EVERYTHING);
    const isTaken = live.some((lease) => lease.session_id !== session_id && overlaps(lease));
    if (isTaken || (own && own.change_hash !== change_hash)) return { acquired: false };
    const expires_at = Date.now() + ttlSeconds * 1000;
    const { id } = store.put('editLeases', { ...own, project_id, session_id, path, change_hash, expires_at });
    return { acquired: true, intent_id: id, expires_at: new Date(expires_at).toISOString() };
  }

  function complete(lease: Lease | undefined, change_hash: string, result_hash: string): boolean {
    if (lease?.change_hash !== change_hash) return false;
    store.put('editLeases', { ...lease, result_hash });
    return true;
  }

  switch (asked.action) {
    case 'prepare':
      return json({
        prepared: asked.intents.map(({ path, proposed_hash }) => ({
          path,
          ...take(path, proposed_hash, asked.ttl_seconds),
        })),
      });
    case 'prepare_repository': {
      const isLost = asked.expected_intent_id !== undefined && asked.expected_intent_id !== held(EVERYTHING)?.id;
      const answer = isLost ? { acquired: false } : take(EVERYTHING, asked.command_hash, asked.ttl_seconds);
      return json({ repository: { protocol: 1, scope: 'project', ...answer } });
    }
    case 'complete':
      return json({ completed: complete(held(asked.path), asked.result_hash, asked.result_hash) });
    case 'complete_repository': {
      const lease = held(EVERYTHING);
      const completed = lease?.id === asked.intent_id && complete(lease, asked.command_hash, asked.result_hash);
      return json({ protocol: 1, completed });
    }
    case 'release': {
      const leases = asked.paths.flatMap((path) => held(path) ?? []);
      for (const lease of leases) store.put('editLeases', { ...lease, released: true });
      return json({ released: leases.length });
    }
  }
}
