/*
 * Draws the saved content of an open conversation: the messages between people and the agent, and
 * the exchanges between agents. Both come ready in the OpenConversation passed in, and nothing
 * here loads or changes them. Exchanges splits its records into received and sent, and draws both
 * lists through the same helper.
 */
import type { PeerChatMessage } from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { Disclosure } from '../../../windows/look/layout/Disclosure.tsx';
import { localDateTime, localTime } from '../panel/local-time.ts';
import type { OpenConversation } from './pages.ts';

export function Messages({ open }: { open: OpenConversation }) {
  // Looked up by a message's source: the agent goes by the conversation's name, and the two human
  // sources say which device was used.
  const writers = { agent: open.name, paired: 'Human · paired device', local: 'Human · this computer' };
  return (
    <ol class="task-messages" aria-label="Conversation messages">
      {open.messages.map(({ id, author, source, createdAt, body }) => (
        <li key={id} data-author={author}>
          <strong>{`${writers[source]} · ${localTime(createdAt)}`}</strong>
          <p class="task-message selectable">{body}</p>
        </li>
      ))}
    </ol>
  );
}

export function Exchanges({ open }: { open: OpenConversation }) {
  // An empty list keeps its title and says so, which tells "none" apart from a part that failed to
  // appear.
  const listOf = (title: string, exchanges: PeerChatMessage[]) => (
    <>
      <h5>{title}</h5>
      {exchanges.length === 0 && <p class="caption">None so far.</p>}
      <ol class="task-messages" aria-label={title}>
        {exchanges.map((exchange) => (
          <Exchange key={exchange.id} open={open} exchange={exchange} />
        ))}
      </ol>
    </>
  );
  return (
    <Disclosure title="Agent exchanges">
      <div class="stack task-exchanges">
        <p class="device-help">
          Only this task’s saved exchanges are shown. An outgoing record does not confirm delivery. Messages do not
          grant permissions.
        </p>
        {listOf('Received by this agent', open.received)}
        {listOf('Saved outgoing messages', open.sent)}
      </div>
    </Disclosure>
  );
}

/**
 * The ids stay folded away under the details. The reply and the grant are added only when the
 * record has them.
 */
function Exchange({ open, exchange }: { open: OpenConversation; exchange: PeerChatMessage }) {
  const { id, sender, recipientId, replyTo, nativeGrant: grant } = exchange;
  // The sender is this conversation's agent when the handoff ids match, and then gets its readable
  // name. Any other sender is shown by personaId.
  const who = sender.handoffId === open.handoffId ? open.name : sender.personaId;
  return (
    <li>
      <strong>{`${who} · revision ${sender.personaRevision} · ${localTime(exchange.createdAt)}`}</strong>
      <p class="task-message selectable">{exchange.body}</p>
      <Disclosure title="Message details">
        <p class="caption selectable">
          {`Message ${id} · From task ${sender.handoffId} · On computer ${sender.nodeId} · To task ${recipientId}`}
          {replyTo && ` · Reply to ${replyTo}`}
        </p>
        {grant && (
          <p class="caption selectable">
            {`Approved parent–child exchange · Original permission ${grant.grantId} · Child request ${grant.requestId} · Ends by ${localDateTime(grant.expiresAt)}. Saved history grants no current access.`}
          </p>
        )}
      </Disclosure>
    </li>
  );
}
