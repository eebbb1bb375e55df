/** Puts the exchange monitor around the tools of a flow's chat. */
import type { FlowChatMessage } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import type { ModelTool, ToolContext } from '../../agent/run-loop/tool.ts';
import {
  type PeerExchangeMonitor,
  type PeerObservation,
  type RepeatedStepsNotice,
  repeatedStepsNotice,
} from './exchange-monitor.ts';

export interface PeerGuard {
  monitor: PeerExchangeMonitor;
  /** Once for each conversation. */
  onStop(notice: RepeatedStepsNotice): void;
}

/** Only the tools that send take these. */
interface Said {
  recipientId?: string;
  body?: string;
}

/** A question's answer, or a page of the channel. */
interface Heard {
  reply?: FlowChatMessage;
  messages?: { message: FlowChatMessage }[];
}

export function guardPeerTools(tools: readonly ModelTool[], { monitor, onStop }: PeerGuard): ModelTool[] {
  const noticed = new Set<string>();

  /** Undefined while the conversation is open. */
  async function stopReply(conversationId: string, message: PeerObservation) {
    const { stopped, repeats } = await monitor.observe(conversationId, message);
    if (!stopped) return undefined;
    if (!noticed.has(conversationId)) {
      noticed.add(conversationId);
      onStop(repeatedStepsNotice(repeats));
    }
    return {
      status: 'stopped',
      guard: 'repeated_steps',
      nextAction: 'none',
      message: `These two agents exchanged ${repeats} messages in a row without a new result or artifact. The exchange was stopped.`,
      guidance:
        'Do not send it again in other words. Finish with what you have and say that the exchange was stopped for repeating without progress.',
    };
  }

  async function guarded(tool: ModelTool, input: unknown, call: ToolContext): Promise<unknown> {
    const { recipientId, body } = input as Said;
    if (recipientId && body && recipientId !== 'human') {
      const messageId = `operation:${call.operationId}`;
      const stop = await stopReply(recipientId, { messageId, direction: 'out', content: body });
      if (stop) return stop;
    }
    const result = (await tool.execute(input, call)) as Heard;
    const heard = result.reply ? [result.reply] : (result.messages ?? []).map(({ message }) => message);
    for (const { sender, id, body: content } of heard) {
      // The tool has done its work: the agent gets its result whatever becomes of the count.
      await stopReply(sender.handoffId, { messageId: id, direction: 'in', content }).catch(() => {});
    }
    return result;
  }

  return tools.map((tool) => ({ ...tool, execute: (input, call) => guarded(tool, input, call) }));
}
