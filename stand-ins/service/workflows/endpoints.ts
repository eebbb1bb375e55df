/*
 * Binds the workflow paths to their handlers in two groups, one for a signed-in account and one
 * for executors. In the second group `shownCredential` runs before the answer, which receives the
 * credential along with the call and the service. Paths that name a handoff also load its stage
 * and compare the credentials, so the operations behind them can take `stage` as the caller's own.
 */
import { API_PATH, type Endpoint } from '../api/rules/access.ts';
import { found, json, type Route } from '../http/route.ts';
import type { Service } from '../service.ts';
import { channel, workerChat } from './chats.ts';
import { grantedChildren } from './children/granted.ts';
import { publishPolicy } from './children/policies.ts';
import { reviewedChildren } from './children/reviewed.ts';
import { deleteCredential, issueCredential, refreshCredential, shownCredential } from './credentials.ts';
import { claim, inbox, register, renew } from './executors.ts';
import { listPersonas } from './personas.ts';
import { listAssignments, readRun, takeResult } from './results.ts';
import { type ExecutorCall, type StageCall, stageOf } from './stages.ts';

/** Under the user's own sign-in. */
export const workflowEndpoints: Endpoint[] = [
  { method: 'GET', path: '/workflows/personas', handle: listPersonas },
  { method: 'POST', path: '/workflow-executors/credential', writes: 'memory', handle: issueCredential },
  { method: 'POST', path: '/workflow-executors/credential/refresh', writes: 'memory', handle: refreshCredential },
  { method: 'DELETE', path: '/workflow-executors/credential', handle: deleteCredential },
  { method: 'GET', path: '/workflow-runs/:id', handle: readRun },
  { method: 'GET', path: '/workflow-runs/:id/native-assignments', handle: listAssignments },
];

/**
 * Each key becomes the last segment of a path: `result` is served at
 * `/workflow-handoffs/:id/result`. An entry added here gets the ownership check below without more
 * code.
 */
const STAGE_OPERATIONS: Record<string, (call: StageCall) => unknown> = {
  claim,
  renew,
  result: takeResult,
  'granted-channel': channel,
  'worker-chat': workerChat,
  'native-children': reviewedChildren,
  'granted-native-children': grantedChildren,
};

/** Under a role's credential, which reaches only that role's own handoffs. */
export function executorRoutes(service: Service): Route[] {
  const route = (method: string, path: string, answer: (call: ExecutorCall, id: string) => unknown): Route => ({
    method,
    path: API_PATH + path,
    // `credential` comes last in the object, so no field of the call or the service can replace
    // it.
    handle: (call, id) => json(answer({ ...call, ...service, credential: shownCredential(service, call) }, id)),
  });
  return [
    route('POST', '/workflow-executors', register),
    route('GET', '/workflow-executors', inbox),
    route('POST', '/workflow-executors/native-child-policies', publishPolicy),
    ...Object.entries(STAGE_OPERATIONS).map(([name, answer]) =>
      route('POST', `/workflow-handoffs/:id/${name}`, (call, id) => {
        // A handoff under another credential is answered like one that does not exist, so the
        // caller cannot tell the two apart.
        const stage = stageOf(call.store, id);
        return answer({
          ...call,
          stage: found(stage.executor.credential_id === call.credential.id ? stage : undefined, 'handoff'),
        });
      }),
    ),
  ];
}
