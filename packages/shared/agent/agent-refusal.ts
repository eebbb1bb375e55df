import { Failure } from '../failures/failure.ts';
import { agentCodeMessages, hostCodeMessages } from '../failures/host-code-messages.ts';
import { isKeyOf } from '../json.ts';
import { failureFacts } from './errors.ts';

type AgentCode = keyof typeof agentCodeMessages;

/** A refusal of what the user asked of the local agent or of paired devices. Its code brings them the sentence. */
export class AgentRefusal extends Failure {
  readonly code: keyof typeof hostCodeMessages;

  constructor(code: keyof typeof hostCodeMessages, message?: string, options?: ErrorOptions) {
    super(hostCodeMessages[code], message, options);
    this.code = code;
  }
}

/** What a failed request tells the agent panels; nothing when there is no code for it. */
export function agentCodeOf(failure: unknown): AgentCode | undefined {
  const { code, status } = failureFacts(failure);
  if (isKeyOf(agentCodeMessages, code)) return code;
  // A model's provider may answer so too, but a connection's check only reports that.
  return status === 401 ? 'NATIVE_SIGN_IN_REQUIRED' : undefined;
}
