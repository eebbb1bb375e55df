/** Leads the keyboard to an agent's card, and back to it after a reload has drawn the cards anew. */
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { focusHeading } from '../../frame/navigation.ts';

let lastFocusedId: string | undefined;

export const cardId = (hostId: IntegrationHostId) => `agent-${hostId}`;

/** Brings a card to the middle of the view and focuses its action. */
export function showCard(hostId: IntegrationHostId): void {
  const name = document.getElementById(cardId(hostId));
  const card = name?.closest('li');
  card?.scrollIntoView({
    block: 'center',
    behavior: matchMedia('(prefers-reduced-motion)').matches ? 'auto' : 'smooth',
  });
  (card?.querySelector<HTMLElement>('.agent-action') ?? name)?.focus({ preventScroll: true });
}

export function noteFocus({ target }: FocusEvent): void {
  lastFocusedId = (target as Element).closest('li')?.querySelector('h2')?.id;
}

/** Does nothing unless the control that had the focus is gone. */
export function recoverFocus(): void {
  if (document.activeElement !== document.body) return;
  const name = lastFocusedId && document.getElementById(lastFocusedId);
  if (name) name.focus();
  else focusHeading();
}
