import { WorkflowStatus } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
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
