/** The agent as the control socket offers it, that is, to every program of the user, its own commands included. */
import { errorCode } from '@tarrowind/shared/errors.ts';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import type { MethodFamily, SocketHandlers } from '../../engine/control-socket/server.ts';

const ANSWER = 'agent.approval.answer';

/** A failure may name a path or quote a task, so the caller learns only that a run is unknown, or nothing. */
const family: MethodFamily = {
  prefix: 'agent.',
  describeFailure(error) {
    const code = errorCode(error);
    if (code === 'NATIVE_RUN_UNAVAILABLE') return { reply: { error: agentCodeMessages[code], code } };
    return { reply: { error: 'Native agent request could not be completed' } };
  },
};

export function agentSocket(table: SocketHandlers): { methods: SocketHandlers; family: MethodFamily } {
  const methods: SocketHandlers = {
    ...table,
    // Or a command that an agent was allowed to run could allow its next one.
    [ANSWER](body) {
      if (!isRecord(body) || body.decision !== 'deny') throw new Error('Only the user can allow an action.');
      return table[ANSWER]?.(body);
    },
  };
  return { methods, family };
}
