import type { ReadinessContext } from '@tarrowind/shared/agent/views/readiness.ts';
import type { CaptureMode } from '@tarrowind/shared/app-records/private-mode.ts';
import type { ServiceResponse } from '@tarrowind/shared/network/service-fetch.ts';
import type { ApiClient } from '../api/client.ts';

export interface CreditGateway {
  baseUrl: string;
  /** The raw reply, for the caller to stream. */
  send(
    path: string,
    options: { method: string; body?: string | undefined; signal?: AbortSignal | undefined },
  ): Promise<ServiceResponse>;
}

/** What the client of the workflow executor API is built with. */
export interface WorkflowClientOptions {
  baseUrl: string;
  accountId: string;
  getCredential(): Promise<string>;
}

/**
 * Who works in a folder, on which project and under which privacy. Each of its functions checks the sign-in and the
 * folder's link again before it acts, so that a change of either stops the work at its next step.
 */
export interface FolderIdentity {
  /** The account that owns the project. */
  accountId: string;
  loginAccountId: string;
  projectId: string;
  subject: string;
  /** The stricter of the two accounts' policies. */
  captureMode: CaptureMode;
  /** Whose policy that is; empty when it is "normal". */
  capturePolicyScopes: ('project' | 'login')[];
  context: ReadinessContext & { projectAccountName: string; projectName: string };
  api: ApiClient;
  /** Whether the same user is still signed in, as far as this computer can tell without the service. */
  authorizeLiveStop(): Promise<boolean>;
  /** Fails when the sign-in or the folder's link has changed. Asks no server. */
  assertDeviceSession(): Promise<void>;
  workflowClient(getCredential: () => Promise<string>): WorkflowClientOptions;
  /** A request to the service's agent endpoints; a POST unless told otherwise. The reply is unchecked JSON. */
  request(path: string, body?: unknown, method?: string, deviceToken?: string): Promise<unknown>;
  /** Only where credit funding is built in. */
  creditGateway?: CreditGateway;
}

export type IdentifyFolder = (folder: string) => Promise<FolderIdentity>;

export function sameLoginAccount(a: Login, b: Login): boolean {
  return loginAccountOf(a) === loginAccountOf(b);
}

function loginAccountOf({ loginAccountId, accountId }: Login): string {
  return loginAccountId ?? accountId;
}

interface Login {
  accountId: string;
  loginAccountId?: string | undefined;
}
