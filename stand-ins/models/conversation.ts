/** What a request of any protocol comes down to. */
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';

export interface Message {
  role: 'user' | 'assistant';
  text: string;
  /** What the model thought before it answered, where the protocol has the client send it back. */
  thinking?: string | undefined;
  /** Gemini's calls may have no id; then their name stands for it. */
  calls: { id: string; name: string; input: unknown }[];
  results: { callId: string; text: string }[];
}

export interface Asked {
  model: string;
  system: string;
  messages: Message[];
  tools: string[];
  maxOutputTokens: number;
}

/** Where a task stands. It is counted from the conversation, so the server keeps no state. */
export interface Scene {
  task: string;
  /** How many replies the task has had. */
  turn: number;
  /** What its calls gave so far, in order. A result that is no object is under `value`. */
  results: Record<string, unknown>[];
  asked: Asked;
}

export function emptyMessage(role: Message['role']): Message {
  return { role, text: '', calls: [], results: [] };
}

export function sceneOf(asked: Asked): Scene {
  const start = asked.messages.findLastIndex(
    ({ role, results, text }) => role === 'user' && results.length === 0 && !text.startsWith('Host completion check:'),
  );
  const later = asked.messages.slice(start + 1);
  const results = later.flatMap((message) => message.results.map(({ text }) => parseJson(text) ?? text));
  return {
    task: asked.messages[start]?.text ?? '',
    turn: later.filter(({ role }) => role === 'assistant').length,
    results: results.map((value) => (isRecord(value) ? value : { value })),
    asked,
  };
}

/** Every provider refuses a call without its result, and a result without its call. */
export function checkCallsAreAnswered(messages: readonly Message[]): void {
  for (let index = 0; index <= messages.length; index++) {
    const called = messages[index - 1]?.calls.map(({ id }) => id) ?? [];
    const answered = messages[index]?.results.map(({ callId }) => callId) ?? [];
    if (called.toSorted().join() !== answered.toSorted().join()) {
      throw new Error(`The calls [${called}] were followed by results for [${answered}].`);
    }
  }
}
