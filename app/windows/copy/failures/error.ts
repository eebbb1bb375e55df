import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { isOwnSentence } from '@tarrowind/shared/failures/catalogue.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { hostCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { adviceFor } from '@tarrowind/shared/failures/program-advice.ts';
import {
  copyFailures,
  modelFailures,
  nativeCodeMessages,
  signInRefusals,
  signInRefusalsOnMac,
  taskFailures,
} from '@tarrowind/shared/failures/tasks.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { rowOf } from '../row-of.ts';

export interface ErrorOptions {
  /** The sentence for a failure that is not recognised. */
  fallback?: string | undefined;
  /** The coding agent that the action was about. */
  hostId?: string | undefined;
  /** A machine code that the caller already has, such as a blocked plan's. */
  code?: string | undefined;
}

/** The way from the main process may put a prefix in front of a message, which ends in "Error: ". */
const thrownMessages = [
  hostCodeMessages,
  memoryFailures,
  nativeCodeMessages,
  signInRefusals,
  signInRefusalsOnMac,
  modelFailures,
]
  .flatMap((table): string[] => Object.values(table))
  .concat(taskFailures.cliStopUnconfirmed);

/** Of drafts, continued conversations and copied answers: known behind any prefix. */
const localTaskMessages = Object.entries(hostCodeMessages)
  .filter(([code]) => /^NATIVE_(?:VIEW|CONTINUATION)_/.test(code))
  .map(([, sentence]): string => sentence)
  .concat(Object.values(copyFailures));

const codeSuffix = / \[((?:NATIVE|TARROWIND)_[A-Z0-9_]{1,80})\]$/;

/**
 * The sentence to show for a failure or a failure's text. It is always the app's own: what arrived is shown only when
 * it is, whole, one of the app's sentences.
 *
 * @example
 * error(new Error('connect ECONNRESET 10.0.0.1')) // 'Check your internet connection, then try again.'
 */
export function error(detail: unknown, { fallback, hostId, code }: ErrorOptions = {}): string {
  const text = messageOf(detail).replace(codeSuffix, '');
  const known = rowOf(hostCodeMessages, hostCode(detail)) ?? ownSentenceIn(text);
  if (known) return known;
  if (code === 'RUNTIME_REPAIR_REQUIRED') return pluginFailures.runtimeRepair;
  return adviceFor(text, hostId) ?? (fallback || UNEXPLAINED);
}

/** The code in square brackets that ends a failure's message; empty unless it is a known one. */
export function hostCode(detail: unknown): string {
  const code = codeSuffix.exec(messageOf(detail))?.[1] ?? '';
  return Object.hasOwn(hostCodeMessages, code) ? code : '';
}

/** The sentence for a failed update of an agent's plugin. */
export function updateError(hostId: string | undefined, detail: unknown): string {
  return error(detail, { hostId, fallback: 'The Vextal update didn’t finish. Try again.' });
}

function messageOf(detail: unknown): string {
  if (detail instanceof Failure) return detail.sentence;
  const message = isRecord(detail) ? detail.message : detail;
  return typeof message === 'string' ? message : '';
}

function ownSentenceIn(text: string): string | undefined {
  if (isOwnSentence(text)) return text;
  return (
    thrownMessages.find((sentence) => text.endsWith(`Error: ${sentence}`)) ??
    localTaskMessages.find((sentence) => text.endsWith(sentence))
  );
}
