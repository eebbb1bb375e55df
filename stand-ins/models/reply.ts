/** What a play answers, whatever the protocol. */
import type { Scene } from './conversation.ts';

/** A play is listed as a model under its name, so a person can choose it in the window too. */
export type Play = (scene: Scene) => Reply | Promise<Reply>;

export interface Reply {
  /** A text is streamed word by word. A number in a list is a pause of so many milliseconds. */
  text?: string | (string | number)[];
  /** `raw` takes the place of the input's JSON. */
  calls?: { name: string; input?: unknown; raw?: string }[];
  thinking?: string;
  stop?: 'length' | 'refused';
  /** A quarter of the bytes, unless given. */
  usage?: Partial<Usage> | 'none';
  habits?: Habit[];
  fault?: Fault;
}

export interface Usage {
  input: number;
  /** Reasoning included. */
  output: number;
  reasoning: number;
}

/** The ways of single providers. A protocol passes over those that are not its own. */
export type Habit =
  // Chat Completions
  | 'reasoning-counted-apart'
  | 'no-end-mark'
  | 'content-as-list'
  | 'whole-calls'
  | 'calls-without-index'
  | 'null-arguments'
  | 'plain-stop'
  | 'one-index'
  | 'signed'
  // Responses
  | 'empty-output'
  | 'no-index'
  // Anthropic
  | 'empty-first-text'
  | 'null-counts'
  | 'window-exceeded'
  // Gemini
  | 'call-ids'
  | 'empty-last-part';

/** The members for which single hosts refuse a request. */
export type Refused = 'include' | 'stream_options' | 'max_tokens' | 'reasoning_effort' | 'reasoning_content';

export interface Fault {
  /** Answers with this status and an error in the protocol's form. */
  status?: number;
  /** Refuses a request for the first of these that is not as the host wants it, and names only that. */
  refused?: Refused[];
  redirect?: string;
  headersAfterMs?: number;
  /** After the first piece of text: a broken connection, nothing more, an error event, no JSON, or an early end. */
  midway?: 'break' | 'silence' | 'error' | 'garbage' | 'end';
  /** Cuts the body into pieces of this many bytes, through characters and line ends. */
  pieceBytes?: number;
  lineEnd?: '\n' | '\r\n' | '\r';
}
