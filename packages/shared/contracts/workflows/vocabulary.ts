/** The field types that several workflow records share. */
import { z } from 'zod';
import { closed, int, text, trimmedText, Uuid } from '../fields.ts';

export const Identifier = z.string().regex(/^[A-Za-z0-9_-]{1,100}$/);
export const EpochMilliseconds = int(0);
export const PinnedDocument = closed({ document_id: Uuid, version_id: Uuid, revision: int(1) });

export const ExecutionStatus = z.enum(['completed', 'unable', 'interrupted']);
export type ExecutionStatus = z.output<typeof ExecutionStatus>;

export const CheckStatus = z.enum(['passed', 'failed', 'not_run']);
export type CheckStatus = z.output<typeof CheckStatus>;

/** What one agent or person says to another. */
export const ChatBody = trimmedText(1, 4000).refine(fitsMessage, 'Message is too large.');
export const UntrimmedChatBody = text(1, 4000).refine(fitsMessage, 'Message is too large.');

function fitsMessage(body: string): boolean {
  // Not `Buffer`: the windows check these records too.
  return new TextEncoder().encode(body).length <= 8000;
}
