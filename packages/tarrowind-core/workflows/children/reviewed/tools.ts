/** The two tools with which a stage's agent hands parts of its work to other agents. */

import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import type { NativeChildTarget } from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import { hasExactKeys, isRecord } from '@tarrowind/shared/json.ts';
import { DELEGATION_TOOL } from '../../../agent/run-loop/delegated-checkpoint.ts';
import type { ModelTool, ToolContext } from '../../../agent/run-loop/tool.ts';
import { type Delegation, MAX_TASK, observedOneOf, readDelegation } from '../tool-input.ts';
import { REVIEWED_ADMISSION } from './replies.ts';
import { type NativeChildToolOptions, ReviewedChildren } from './reviewed-children.ts';

const SAME_HOST_NOTE =
  'Same-computer children require a different saved agent, the same approved browser, and capacity for the parent plus a child. Two coding CLIs cannot share the parent working folder.';

export interface ListTool extends ModelTool {
  /**
   * Narrows what `execute` gives, so that callers can read and extend both lists without checking
   * their shape first.
   */
  execute(data: unknown, call: ToolContext): Promise<{ targets: object[]; requests: object[] }>;
}

/**
 * `Required` turns the optional members of a tool into mandatory ones. The run loop can thus rely
 * on `pendingWork` and `isPendingObservation` for delegation.
 */
export type DelegateTool<Target> = Required<ModelTool<Delegation<Target>>>;

/**
 * Both tools work on one `ReviewedChildren`, so an id recovered through the list can be observed
 * with the other tool.
 */
export function nativeChildTools(options: NativeChildToolOptions): [ListTool, DelegateTool<NativeChildTarget>] {
  const children = new ReviewedChildren(options);
  return [
    {
      name: 'list_native_child_agents',
      description:
        'List compatible reviewed personas. Same-computer targets appear only under an explicit local-child policy; other targets use distinct paired computers. Also recover your original request IDs and statuses after lost replies. Observe those IDs rather than creating replacements. Each child needs exact human review; listing grants no execution authority.',
      inputSchema: { type: 'object', properties: {}, additionalProperties: false },
      validate: (input) =>
        isRecord(input) && hasExactKeys(input, [])
          ? { success: true, data: {} }
          : { success: false, error: 'This tool takes no arguments. Send an empty object: {}.' },
      // The agent gets id, target and status of each request. Envelopes, hashes and review details
      // are left out. `sameHostNote` is absent without a local-child policy, since spreading
      // `undefined` adds nothing.
      async execute(_, { signal }) {
        const { targets, requests } = await withRequestMemo(() => children.list(signal));
        return {
          targets,
          ...(options.sameHost && { sameHostNote: SAME_HOST_NOTE }),
          requests: requests.map(({ id, target, status }) => ({ requestId: id, target, status })),
        };
      },
    },
    {
      name: DELEGATION_TOOL,
      description:
        'Use action request with an exact target and task to save a human-reviewed native child request and return its requestId immediately. You may request multiple independent children before observing any. Use action observe with that original requestId to check progress (a 15-second polling budget, plus bounded transport time) or consume its reviewed encrypted result. Keep the parent active; do not replace pending requests, infer approval, or finish while children are unresolved. Normal provider turn/time limits still apply.',
      inputSchema: {
        type: 'object',
        properties: {
          action: { type: 'string', enum: ['request', 'observe'] },
          target: { type: 'object' },
          task: { type: 'string', minLength: 1, maxLength: MAX_TASK },
          requestId: { type: 'string' },
        },
        required: ['action'],
        additionalProperties: false,
      },
      validate: readDelegation,
      // `readDelegation` has already settled the shape, so the action alone decides which fields
      // exist. The whole `call` goes to `request`, because the request's id is derived from its
      // `operationId`; an observation needs just the signal.
      execute: (input, call) =>
        withRequestMemo<unknown>(() =>
          input.action === 'observe'
            ? children.observe(input.requestId, call.signal)
            : children.request(input.target, input.task, call),
        ),
      // Asks the service afresh for the children that are still open, without an abort signal of
      // its own.
      pendingWork: () => withRequestMemo(() => children.pending()),
      // True for a look that found the child still in review or at work. A reply with the status
      // `relayed` or `consumed` does not count, nor does any `request` call.
      isPendingObservation: (input, result) =>
        observedOneOf(input, result, REVIEWED_ADMISSION, ['pending_review', 'dispatched']),
    },
  ];
}
