/*
 * Opens, refreshes and sends to the one open task conversation. Each of these ends in readPage,
 * which asks for what lies beyond the held cursors and folds the answer into the shared signals. A
 * send is the same request with a message attached, so its reply can bring other new messages too.
 * The object in conversation.value is also the token by which a late reply is told apart.
 */
import { batch } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { askToConfirm } from '../../../windows/look/overlays/ask-to-confirm.tsx';
import type { Status } from '../../models/folder/status-lines.ts';
import { act, call } from '../panel/act.ts';
import { shownProject } from '../panel/panel-state.ts';
import { peerChat } from '../roles/roles-state.ts';
import {
  conversation,
  conversationOpening,
  conversationStatus,
  hasUnsent,
  isTooLarge,
  typedMessage,
} from './conversation-state.ts';
import { type ConversationTarget, type OpenConversation, unread, withPage } from './pages.ts';

/** Whether the conversation may be left. Unsent text is given up only on the user's word. */
export async function mayLeaveConversation(switching: 'tasks' | 'projects'): Promise<boolean> {
  if (!hasUnsent()) return true;
  // Obtained before the dialog and called after it, so a yes counts only if isCurrent still holds
  // once the user has answered.
  const isCurrent = shownProject.ask();
  const agreed = await askToConfirm({
    title: `Discard the unsent conversation message before switching ${switching}?`,
    confirmLabel: 'Discard message',
    dangerous: true,
  });
  return agreed && isCurrent();
}

export async function openConversation(target: ConversationTarget): Promise<void> {
  // Opening the same task again skips the reset, so messages, cursors and typed text stay and the
  // read goes on from there.
  if (conversation.value?.handoffId !== target.handoffId) {
    if (!(await mayLeaveConversation('tasks'))) return;
    batch(() => {
      conversation.value = unread(target);
      conversationStatus.value = null;
      typedMessage.value = '';
    });
  }
  conversationOpening.value = {};
  await refreshConversation();
}

export function refreshConversation(): Promise<void> {
  return act(async (cwd) => {
    if (conversation.value) await readPage(cwd, conversation.value, null);
  });
}

export async function sendMessage(): Promise<void> {
  const open = conversation.value;
  const body = typedMessage.value.trim();
  if (!open || open.readOnly || !body || isTooLarge.value) return;
  await act((cwd) => {
    // A message still pending wins over the typed text, so a retry repeats its id and body.
    const pending = open.pending ?? { id: crypto.randomUUID(), body };
    // Stored before the request, so that a lost reply leaves it pending.
    conversation.value = { ...open, pending };
    return readPage(cwd, conversation.value, pending);
  });
}

async function readPage(cwd: string, open: OpenConversation, message: OpenConversation['pending']): Promise<void> {
  const { approvalId, handoffId, cursor: after, sentCursor: sentAfter, receivedCursor: receivedAfter } = open;
  const page = await call(
    bridge.nativeDevices.workflowChat({
      cwd,
      approvalId,
      handoffId,
      after,
      ...(peerChat.value && { peers: { sentAfter, receivedAfter } }),
      ...(message && { message }),
    }),
  ).catch(() => null);
  // Compared by reference: a reply is dropped even for the same task if a newer record took its
  // place meanwhile.
  if (conversation.value !== open) return;
  if (!page) {
    conversationStatus.value = failureOf(open);
  } else if (page.handoffId === handoffId) {
    const read = withPage(open, page);
    batch(() => {
      conversation.value = read;
      conversationStatus.value = { text: progressOf(read), tone: 'muted' };
      // Only a confirmed message clears the text; a plain refresh leaves a draft alone.
      if (open.pending && !read.pending) typedMessage.value = '';
    });
  }
}

function progressOf({ hasMore, readOnly }: OpenConversation): string {
  if (hasMore) return 'More saved messages are available.';
  return readOnly
    ? 'This task has ended. Saved messages are read-only. Any unsent text is retained below for copying.'
    : 'Up to date. The agent reads messages when it checks its conversation.';
}

function failureOf({ pending }: OpenConversation): Status {
  return pending
    ? { text: 'Delivery is unconfirmed. Refresh or retry this same message; your text is retained.', tone: 'warn' }
    : { text: 'Conversation unavailable. Check the active task and its connection.', tone: 'danger' };
}
