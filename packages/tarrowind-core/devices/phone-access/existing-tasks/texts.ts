/** How an agent's texts are made fit for the phone. */
import { isFilled } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';

const MAX_TITLE_LENGTH = 200;
const MAX_MESSAGE_LENGTH = 8000;
/** A shorter id may be an ordinary word. */
const MIN_HIDDEN_ID_LENGTH = 8;

/** With its white space collapsed; empty for what is no text. */
export function oneLine(value: unknown): string {
  return typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '';
}

/** The first line that is not blank, as a title; empty when there is none. */
export function firstLine(value: unknown): string {
  const line = typeof value === 'string' ? /\S[^\r\n]*/.exec(value)?.[0] : undefined;
  return firstUnits(oneLine(line), MAX_TITLE_LENGTH).trim();
}

export function latestMessage(value: unknown): string | null {
  return isFilled(value) ? firstUnits(value, MAX_MESSAGE_LENGTH) : null;
}

export function hideIds(text: string, ids: readonly string[]): string {
  return ids.reduce((rest, id) => (id.length < MIN_HIDDEN_ID_LENGTH ? rest : rest.replaceAll(id, '[id]')), text);
}
