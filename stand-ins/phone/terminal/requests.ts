import { toDeviceRefusal } from '@tarrowind/shared/agent/device-refusal.ts';
import { WorkflowStatus } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import type { PairedPhone } from '../paired-phone.ts';

/** Fails with the computer's own sentence. */
export async function resultOf<Result>(
  phone: PairedPhone,
  action: string,
  input: object = {},
  project?: string,
): Promise<Result> {
  const reply = await phone.ask(action, input, { project });
  if (!reply.ok) throw new Error(reply.error);
  return reply.result as Result;
}

/** In all of the computer's folders. It refuses a phone that has no role. */
export async function rolesOf(phone: PairedPhone): Promise<WorkflowStatus> {
  const reply = await phone.ask('workflow_status');
  return WorkflowStatus.parse(reply.ok ? reply.result : { enabled: false, state: 'disabled' });
}

/** The phone's own failures are written for a person. Those of the app's device client only have a code for one. */
export function told(failure: unknown): string {
  return errorMessage(errorCode(failure) ? toDeviceRefusal(failure) : failure);
}
