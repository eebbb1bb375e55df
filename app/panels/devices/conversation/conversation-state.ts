/** The one open conversation, and what the user has typed into it. */
import { computed } from '@preact/signals';
import type { Status } from '../../models/folder/status-lines.ts';
import { shownProject } from '../panel/panel-state.ts';
import type { OpenConversation } from './pages.ts';

const MAX_MESSAGE_BYTES = 8000;

export const conversation = shownProject.state<OpenConversation | null>(() => null);
/** A new record at every opening, so that opening the same one again brings it into sight too. */
export const conversationOpening = shownProject.state<object | undefined>(() => undefined);
export const conversationStatus = shownProject.state<Status | null>(() => null);

/** It stays until the conversation shows the message, so it covers one that is on its way too. */
export const typedMessage = shownProject.state(() => '');
export const isTooLarge = computed(
  () => new TextEncoder().encode(typedMessage.value.trim()).length > MAX_MESSAGE_BYTES,
);

export function hasUnsent(): boolean {
  return typedMessage.value !== '';
}
