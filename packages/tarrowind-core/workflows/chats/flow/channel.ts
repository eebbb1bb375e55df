import type {
  WorkflowChatPage,
  WorkflowChatRequest,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import type { ModelTool } from '../../../agent/run-loop/tool.ts';
import type { RelayMessage } from '../../../devices/sealed/envelope.ts';
import { Conversation, type FlowChatOptions } from './conversation.ts';
import { chatPage } from './history.ts';
import { appendHuman } from './person.ts';
import { receive } from './receive.ts';
import { flowChatTools } from './tools.ts';

/** Lets the agent of one running handoff talk with the other agents of its flow, and with the person. */
export class FlowChatChannel {
  readonly #chat: Conversation;

  constructor(options: FlowChatOptions) {
    this.#chat = new Conversation(options);
  }

  /** The agent's side. */
  tools(): ModelTool[] {
    return flowChatTools(this.#chat);
  }

  /** The other agents' side. True once the message is stored, false when it is not for this handoff. */
  receive(message: RelayMessage): Promise<boolean> {
    return receive(this.#chat, message);
  }

  /** The person's side: stores their message, if there is one, and gives a page. */
  async human(
    request: Pick<WorkflowChatRequest, 'message' | 'after' | 'peers'>,
    source: 'local' | 'paired',
  ): Promise<WorkflowChatPage> {
    const chat = this.#chat;
    if (request.message) await appendHuman(chat, request.message, source);
    const membership = await chat.membership();
    const state = await chat.load(membership);
    await chat.membership(membership);
    return chatPage(state, membership.projectId, request);
  }

  /** Ends every wait, and refuses whatever comes later. What was said stays stored. */
  close(): void {
    this.#chat.close();
  }
}
