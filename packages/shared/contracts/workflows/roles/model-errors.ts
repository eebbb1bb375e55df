/** Why a saved agent's model cannot take a workflow role. */
import { workflowModelErrorTexts } from '../../../failures/host-code-messages.ts';

export type WorkflowModelErrorCode = keyof typeof workflowModelErrorTexts;

export function workflowModelError(code: WorkflowModelErrorCode): Error & { code: WorkflowModelErrorCode } {
  return Object.assign(new Error(workflowModelErrorTexts[code]), { code });
}
