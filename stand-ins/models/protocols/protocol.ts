import type { Call } from '../../service/http/route.ts';
import type { Asked } from '../conversation.ts';
import type { Planned } from '../plan.ts';
import type { Refused } from '../reply.ts';

/** One server-sent event, without its closing blank line. */
export interface Frame {
  lines: string;
  /** It carries a piece of the answer. */
  isText?: boolean;
}

export interface Protocol {
  /** The paths of its model calls. */
  path: RegExp;
  lineEnd: '\n' | '\r\n';
  /** The members for which some of its hosts refuse a request. */
  refused?: Refused[];
  /** Throws where a real provider answers 400. */
  read(call: Call): Asked;
  frames(reply: Planned): Frame[];
  errorBody(status: number, message: string, member?: string): unknown;
  errorFrame(message: string): Frame;
}

/** What single servers of a protocol refuse, by the words in which they do. */
export type Refusals<Request> = Record<string, (request: Request) => boolean>;

/** Gives the request if all of them take it: a client cannot know which one it speaks to. */
export function takenByAll<Request>(request: Request, refusals: Refusals<Request>): Request {
  for (const [words, isRefused] of Object.entries(refusals)) if (isRefused(request)) throw new Error(words);
  return request;
}

/** llama.cpp, LM Studio: no rule of the grammar that they make of the tools may repeat so often. */
export function hasLongText(tools: unknown): boolean {
  return /"m(ax|in)Length":(\d{5,}|[2-9]\d{3})\b/.test(JSON.stringify(tools));
}

export function dataFrame(data: object, isText = false): Frame {
  return { lines: `data: ${JSON.stringify(data)}`, isText };
}

/** An event that is named after its type. */
export function namedFrame(type: string, rest: object = {}, isText = false): Frame {
  return { lines: `event: ${type}\ndata: ${JSON.stringify({ type, ...rest })}`, isText };
}
