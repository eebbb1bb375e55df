/*
 * Turns the unchecked body of a start call into a typed request, or into an error value in place
 * of an exception. readStartRequest tests the turn first, then the other required members, then
 * the deadline, and copies only the members it knows. The account is not part of the request:
 * requestHash takes it, with the project, from a ContextOwner, so it can be called only once the
 * owner is known.
 */
import type { ResolveError } from '@tarrowind/shared/control-socket/resolve-replies.ts';
import { fieldsOf, isFilled } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { isOptionalText, textOf } from './fields.ts';
import { normaliseWorkspaceSignals } from './workspace-signals.ts';

export interface ResolveStartRequest {
  turn_id: string;
  /** The user's prompt. */
  task: string;
  cwd: string;
  host: string;
  session_id: string | null | undefined;
  deadline_at: string;
  plugin_version: string | undefined;
  /** When given, also as null, it wins over the folder's binding. */
  project_id: string | null | undefined;
  /**
   * Kept as it was sent; requestHash normalises it.
   */
  workspace_signals: unknown;
  join_only: boolean;
}

/** Whose context a run fetches. */
export interface ContextOwner {
  accountId: string;
  projectId: string | null;
}

/** The request in the body of `resolve.start`, or the first rule that it breaks. */
export function readStartRequest(body: unknown): ResolveStartRequest | ResolveError {
  const fields = fieldsOf(body);
  const { turn_id, task, session_id, project_id, plugin_version, workspace_signals } = fields;
  const cwd = textOf(fields.cwd);
  const host = textOf(fields.host);
  const deadline_at = textOf(fields.deadline_at);
  // Comes before the other checks, so a body that is no object at all is also reported as lacking
  // its turn.
  if (!isFilled(turn_id)) return refusal('TURN_ID_REQUIRED', 'Codex turn_id is required');
  // Session and project may be missing or null, but not of another type. A cwd or host that is not
  // text has become empty above and fails here too.
  if (!isFilled(task) || !cwd || !host || !isOptionalText(session_id) || !isOptionalText(project_id)) {
    return refusal('INVALID_REQUEST', 'Resolve request is incomplete');
  }
  // Only the form is checked; a deadline in the past passes.
  if (Number.isNaN(Date.parse(deadline_at))) return refusal('INVALID_DEADLINE', 'Resolve deadline is invalid');
  return {
    turn_id,
    task,
    cwd,
    host,
    session_id,
    deadline_at,
    plugin_version: typeof plugin_version === 'string' ? plugin_version : undefined,
    project_id,
    workspace_signals,
    join_only: fields.join_only === true,
  };
}

/** Equal for two starts that ask the same thing, whatever their deadlines. */
export function requestHash(request: ResolveStartRequest, { accountId, projectId }: ContextOwner): string {
  // The project is the owner's and not the one in the request. The signals are normalised, so
  // remotes listed in another order give the same hash.
  return sha256Hex(
    JSON.stringify({
      account_id: accountId,
      turn_id: request.turn_id,
      task: request.task,
      host: request.host,
      session_id: request.session_id,
      plugin_version: request.plugin_version ?? null,
      project_id: projectId,
      workspace_signals: normaliseWorkspaceSignals(request.workspace_signals, request.cwd),
    }),
  );
}

function refusal(code: string, message: string): ResolveError {
  return { code, message, retryable: false };
}
