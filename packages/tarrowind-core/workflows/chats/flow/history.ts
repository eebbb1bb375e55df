/** A conversation as the person sees it, while the handoff runs and after it has ended. */
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import type { FlowChatMessage } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import type {
  PeerChatMessage,
  WorkflowChatPage,
  WorkflowChatRequest,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import type { Persistence } from '../../../devices/sealed/crypto-context.ts';
import { conversationKey, FlowChatState, noConversation, pageOf } from './conversation-file.ts';

type Cursors = Pick<WorkflowChatRequest, 'after' | 'peers'>;

export interface EndedConversation extends Cursors {
  store: Pick<Persistence, 'read'>;
  projectId: string;
  handoffId: string;
  nodeId: string;
  historyBinding: string;
}

/** Refuses when nothing was said, or it was said under another approval or device key. */
export async function humanChatHistory(ended: EndedConversation): Promise<WorkflowChatPage> {
  // The ended conversation is passed whole to conversationKey, and the stored record is read
  // against FlowChatState before anything in it is used.
  const state = noConversation.read(FlowChatState, await ended.store.read(conversationKey(ended)));
  const { historyBinding, self, human } = state;
  // A repeated message id refuses the whole conversation, whichever page was asked for.
  noConversation.need(historyBinding === ended.historyBinding && areDistinct(human.map(({ id }) => id)));
  noConversation.need(self.handoffId === ended.handoffId && self.nodeId === ended.nodeId);
  return { ...chatPage(state, ended.projectId, ended), readOnly: true };
}

/**
 * Builds the page for a running conversation as well as for an ended one. The peers part appears
 * only when asked for, and an empty object is enough to ask: both of its cursors then start at 0.
 */
export function chatPage(state: FlowChatState, projectId: string, { after = 0, peers }: Cursors): WorkflowChatPage {
  return {
    handoffId: state.self.handoffId,
    flowId: state.flowId,
    ...(peers && { peers: peerHistoryPage(state, projectId, peers) }),
    ...pageOf(state.human, after),
    authority: 'data_only',
  };
}

function peerHistoryPage(
  state: FlowChatState,
  projectId: string,
  { sentAfter = 0, receivedAfter = 0 }: NonNullable<Cursors['peers']>,
): WorkflowChatPage['peers'] {
  const heard = state.received.map(({ message }) => message);
  // The full lists are checked before they are cut into pages, so one message that does not belong
  // refuses the request even if it would fall on another page.
  noConversation.need(belongTogether(state, heard, projectId));
  const sent = pageOf(state.sent.map(shown), sentAfter);
  const received = pageOf(heard.map(shown), receivedAfter);
  return {
    sent: sent.messages,
    received: received.messages,
    sentCursor: sent.cursor,
    receivedCursor: received.cursor,
    hasMore: sent.hasMore || received.hasMore,
  };
}

/**
 * Each message must name this project and flow, be stored on the side it belongs to, and not be
 * addressed to its own sender. Sequence numbers are unique per sender only: two agents may both
 * have a message 1, but one agent may not have two.
 */
function belongTogether({ sent, self, flowId }: FlowChatState, heard: FlowChatMessage[], projectId: string): boolean {
  const all = [...sent, ...heard];
  return (
    all.every((message) => message.projectId === projectId && message.flowId === flowId) &&
    all.every(({ sender, recipientId }) => sender.handoffId !== recipientId) &&
    areDistinct(all.map(({ id }) => id)) &&
    areDistinct(all.map(({ sender, sequence }) => `${sender.handoffId}:${sequence}`)) &&
    sent.every(({ sender }) => sameRecord(sender, self)) &&
    heard.every(({ recipientId }) => recipientId === self.handoffId)
  );
}

/**
 * Cuts a stored message down to what the person sees. The cursor is the position in the full list
 * plus one, so this must be mapped before paging; mapped over a later page, the numbering would
 * start again at 1.
 */
function shown(
  { id, sender, recipientId, body, createdAt, replyTo, grant }: FlowChatMessage,
  index: number,
): PeerChatMessage {
  const { handoffId, nodeId, personaId, personaRevision } = sender;
  // Only ids and the expiry are copied from the grant, so its byte limits stay out of the page.
  const nativeGrant = grant && {
    grantId: grant.grantId,
    requestId: grant.requestId,
    parentHandoffId: grant.parentHandoffId,
    childHandoffId: grant.childHandoffId,
    expiresAt: grant.expiresAt,
  };
  return {
    id,
    cursor: index + 1,
    sender: { handoffId, nodeId, personaId, personaRevision },
    recipientId,
    body,
    createdAt,
    ...(replyTo && { replyTo }),
    ...(nativeGrant && { nativeGrant }),
  };
}
