/*
 * Shows the button that opens the selected role's conversation and, once one is open, its
 * messages, exchanges, composer and status. The open conversation and the typed text live in
 * signals of conversation-state, which the functions in actions work with, so the components here
 * keep no state of their own.
 */
import { submitTo } from '../../../windows/kit/submit-to.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Field, TextArea } from '../../../windows/look/controls/Field.tsx';
import { PanelPart } from '../panel/PanelPart.tsx';
import { PartStatus } from '../panel/PartStatus.tsx';
import { peerChat, roleOf, workflowStatus } from '../roles/roles-state.ts';
import { openConversation, refreshConversation, sendMessage } from './actions.ts';
import {
  conversation,
  conversationOpening,
  conversationStatus,
  isTooLarge,
  typedMessage,
} from './conversation-state.ts';
import { Exchanges, Messages } from './Messages.tsx';
import type { OpenConversation } from './pages.ts';
import './conversation.css';

/**
 * The button stands outside the check for an open conversation, so the selected role's task can be
 * opened while another one is shown.
 */
export function Conversation() {
  const open = conversation.value;
  return (
    <>
      <OpenButton />
      {open && (
        <PanelPart
          title={`Conversation · ${open.name}`}
          help="Messages stay with this task. They do not approve actions, start another agent or change its limits."
          focusKey={conversationOpening.value}
          actions={
            <Button onClick={refreshConversation}>
              {open.hasMore ? 'Load more messages' : 'Refresh conversation'}
            </Button>
          }
        >
          <Messages open={open} />
          {peerChat.value && <Exchanges open={open} />}
          <Composer open={open} />
          <PartStatus status={conversationStatus.value} />
        </PanelPart>
      )}
    </>
  );
}

/** For the task that the selected role is running. */
function OpenButton() {
  // Without a workflow status there is no role to look up, and the optional access below covers
  // that case together with a role that has no conversation yet.
  const role = workflowStatus.value && roleOf(workflowStatus.value);
  if (!role?.conversationId) return null;
  const target = { approvalId: role.id, handoffId: role.conversationId, name: role.personaName, readOnly: false };
  return (
    <div class="cluster">
      <Button onClick={() => openConversation(target)}>Open conversation</Button>
    </div>
  );
}

/**
 * While a message is pending the field is locked and the button offers to retry, so the text
 * cannot change between the attempts.
 */
function Composer({ open: { readOnly, pending } }: { open: OpenConversation }) {
  // A conversation that can only be read still shows text already typed, so that it can be copied;
  // with nothing typed there is no form.
  if (readOnly && !typedMessage.value) return null;
  // Read-only text cannot be sent, and the line that explains the fault is not drawn then, so the
  // field is not marked invalid either.
  const tooLarge = isTooLarge.value && !readOnly;
  return (
    <form class="stack" onSubmit={submitTo(sendMessage)}>
      <Field label="Message the agent">
        <TextArea
          rows={3}
          maxLength={4000}
          readOnly={readOnly}
          disabled={pending !== null && !readOnly}
          aria-invalid={tooLarge}
          aria-describedby="message-fault"
          value={typedMessage.value}
          onChange={(text) => (typedMessage.value = text)}
        />
      </Field>
      {!readOnly && (
        <div class="cluster">
          <Button type="submit">{pending ? 'Retry same message' : 'Send message'}</Button>
          <p id="message-fault" class="message-fault" aria-live="polite">
            {tooLarge && 'This message is too long to send. Shorten it.'}
          </p>
        </div>
      )}
    </form>
  );
}
