/** Checks what an agent passes to the delegation tool. Each error tells it how to do better. */
import { Sha256Hex, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { NativeChildTarget } from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import { hasExactKeys, isRecord } from '@tarrowind/shared/json.ts';
import type { ToolValidation } from '../../agent/run-loop/tool.ts';

/**
 * Counted in characters for reviewed children and in bytes for granted ones, see `readRequest`.
 */
export const MAX_TASK = 8000;

export interface GrantedTarget {
  kind: 'granted_native';
  grant_id: string;
  policy_id: string;
  policy_digest: string;
}

export type Delegation<Target> =
  { action: 'observe'; requestId: string } | { action: 'request'; target: Target; task: string };

/**
 * Checks one thing at a time and reports the first that is wrong. The id comes before surplus
 * fields, so an observe with a bad id and an extra field hears about the id first.
 */
export function readDelegation(input: unknown): ToolValidation<Delegation<NativeChildTarget>> {
  if (!isRecord(input)) return wrong('Send one object with action "request" or "observe".');
  const { action, requestId } = input;
  if (action === 'observe') {
    if (!isUuid(requestId))
      return wrong('requestId must be the request ID string returned by an earlier request, unchanged.');
    if (!hasExactKeys(input, ['action', 'requestId']))
      return wrong('An observe takes only action and requestId. Remove the other fields.');
    return { success: true, data: { action, requestId } };
  }
  if (action !== 'request') return wrong('action must be "request" or "observe".');
  // A target that does not parse becomes `undefined` here and is reported last, after faults in
  // the task or surplus fields.
  const request = readRequest(input, 'characters', NativeChildTarget.safeParse(input.target).data);
  if (!request.success) return request;
  const { target } = request.data;
  if (target) return { success: true, data: { ...request.data, target } };
  return wrong(
    'target must be one object from the targets array returned by list_native_child_agents, copied exactly: every field it has and no others.',
  );
}

/** Undefined unless the input is a request whose target is meant as a granted one. */
export function readGrantedRequest(input: unknown): ToolValidation<Delegation<GrantedTarget>> | undefined {
  // `undefined` means that the input is not for this reader, which differs from an error: the
  // caller can then try another one.
  if (!isRecord(input) || input.action !== 'request' || !isRecord(input.target)) return undefined;
  const { kind, grant_id, policy_id, policy_digest } = input.target;
  const hasGrantedField = [grant_id, policy_id, policy_digest].some((field) => field !== undefined);
  // Without a `kind`, a single granted field is enough to count as meant that way, so `{ grant_id
  // }` gets an error that names `kind` among the missing parts. A target with `kind`
  // `same_host_native` is left alone, whatever else it holds.
  if (kind === undefined ? !hasGrantedField : kind !== 'granted_native') return undefined;

  // `kind` need only be present, as any other value has already returned above.
  const wellFormed = {
    kind: kind !== undefined,
    grant_id: isUuid(grant_id),
    policy_id: isUuid(policy_id),
    policy_digest: Sha256Hex.safeParse(policy_digest).success,
  };
  const malformed = Object.entries(wellFormed).flatMap(([name, isWell]) => (isWell ? [] : name));
  if (malformed.length > 0) {
    return wrong(
      `target is missing or has a malformed ${malformed.join(', ')}. Copy kind, grant_id, policy_id and policy_digest unchanged from the target of one grantedAgents entry returned by list_native_child_agents.`,
    );
  }
  // Copies the four checked fields, so anything else in the target is dropped and not reported.
  return readRequest(input, 'bytes', { kind, grant_id, policy_id, policy_digest } as GrantedTarget);
}

/** The call only looked at that request, and found it in one of these states. */
export function observedOneOf(input: Delegation<unknown>, result: unknown, admission: string, statuses: string[]) {
  // All conditions must hold together. A reply about another id, or one with a final status,
  // counts as more than a look.
  return (
    input.action === 'observe' &&
    isRecord(result) &&
    result.requestId === input.requestId &&
    statuses.some((status) => status === result.status) &&
    result.admission === admission &&
    result.nextAction === 'observe'
  );
}

/**
 * The caller has checked `action`, and the target is passed through unchecked. Surplus fields are
 * looked for last, so the agent first hears what is wrong with its task.
 */
function readRequest<Target>(
  input: Record<string, unknown>,
  unit: 'characters' | 'bytes',
  target: Target,
): ToolValidation<{ action: 'request'; target: Target; task: string }> {
  const { task } = input;
  if (typeof task !== 'string')
    return wrong(
      'task must be a string: the plain text to give the child agent. It must not be an object or an array.',
    );
  // Trimming serves the test alone; the task is handed on with its spaces.
  if (task.trim() === '') return wrong('task must not be empty.');
  // The unit matters beyond plain ASCII: 5000 times "é" is 5000 characters and passes, but is
  // 10000 bytes and fails.
  if ((unit === 'bytes' ? Buffer.byteLength(task) : task.length) > MAX_TASK)
    return wrong(`task must be at most ${MAX_TASK} ${unit} of text.`);
  if (!hasExactKeys(input, ['action', 'target', 'task']))
    return wrong('A request takes only action, target and task. Remove the other fields.');
  return { success: true, data: { action: 'request', target, task } };
}

/** Of any version: the service's ids are its own affair. */
function isUuid(value: unknown): value is string {
  return Uuid.safeParse(value).success;
}

function wrong(error: string): { success: false; error: string } {
  return { success: false, error };
}
