/** How a run is found by callers who do not know its turn. */
import { resolve } from 'node:path';
import { CODEX_HOOK_RESOLVE_PROFILE } from '@tarrowind/shared/control-socket/protocol.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { ContextOwner, ResolveStartRequest } from './start-request.ts';
import type { WorkspaceSignals } from './workspace-signals.ts';

/** One session of one agent in one folder. */
export interface LookupScope {
  account_id: string;
  project_id: string | null;
  host: string;
  session_id: string;
  cwd: string;
  workspace_fingerprint: string;
}

/**
 * Adds what was asked to where it was asked. In a search by scope, a run from another scope is a
 * miss, while one that differs only in these two members is a mismatch.
 */
export interface ResolveLookupKey extends LookupScope {
  task_hash: string;
  request_profile: string;
}

/**
 * The order enters scopeHash: moving a member would give the same scope another hash.
 */
const SCOPE_MEMBERS = ['account_id', 'host', 'session_id', 'project_id', 'cwd', 'workspace_fingerprint'] as const;
/**
 * The project is left out because it may be null; isLookupKey checks it separately.
 */
const TEXT_MEMBERS = [
  'account_id',
  'host',
  'session_id',
  'cwd',
  'workspace_fingerprint',
  'task_hash',
  'request_profile',
];

/** A run without a session has no key. */
export function lookupKeyOf(
  request: ResolveStartRequest,
  context: ContextOwner & { workspaceSignals: WorkspaceSignals },
): ResolveLookupKey | undefined {
  // A session of blanks counts as none.
  const session = request.session_id?.trim();
  if (!session) return undefined;
  return {
    account_id: context.accountId,
    project_id: context.projectId,
    host: request.host,
    session_id: session,
    cwd: resolve(request.cwd),
    workspace_fingerprint: workspaceFingerprint(context.workspaceSignals),
    task_hash: taskHash(request.task),
    request_profile: CODEX_HOOK_RESOLVE_PROFILE,
  };
}

export function isLookupKey(stored: unknown): stored is ResolveLookupKey {
  const key = fieldsOf(stored);
  return (
    TEXT_MEMBERS.every((member) => typeof key[member] === 'string') &&
    (key.project_id === null || typeof key.project_id === 'string')
  );
}

export function workspaceFingerprint({ git_remotes }: WorkspaceSignals): string {
  // Branch and changed files are left out, so work in the folder does not change its fingerprint.
  // The remotes must be normalised already, since their spelling and order count.
  return sha256Hex(JSON.stringify(git_remotes));
}

export function taskHash(task: string): string {
  // Trimmed, so " Fix the cart\n" and "Fix the cart" give one hash.
  return sha256Hex(task.trim());
}

export function isInScope(key: LookupScope | undefined, scope: LookupScope): boolean {
  // Without a key every member reads as undefined, which no scope holds for its account, so the
  // answer is false.
  return SCOPE_MEMBERS.every((member) => key?.[member] === scope[member]);
}

export function scopeHash(scope: LookupScope): string {
  // JSON keeps the borders between members and tells a null project from one called "null".
  return sha256Hex(JSON.stringify(SCOPE_MEMBERS.map((member) => scope[member])));
}
