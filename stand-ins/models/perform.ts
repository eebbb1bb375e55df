/** Answers one model call: reads it as its provider would, asks the play, and streams the reply with its faults. */
import { once } from 'node:events';
import { setImmediate as letOthersRun, setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { type Call, type Reply as HttpReply, json } from '../service/http/route.ts';
import { type Asked, checkCallsAreAnswered, sceneOf } from './conversation.ts';
import { plan } from './plan.ts';
import type { Frame, Protocol } from './protocols/protocol.ts';
import type { Play, Refused, Reply } from './reply.ts';

/**
 * Compared with the string's length before a frame is added, so a single write can be longer than
 * this.
 */
const WRITE_LENGTH = 16_384;

type IsRefused = (body: Record<string, unknown>, asked: Asked) => boolean;

/** By the member that they name: what single hosts refuse, and in which words. */
const REFUSALS: Record<Refused, [status: number, message: string, isRefused: IsRefused]> = {
  include: [400, 'Encrypted content is not supported with this model.', (body) => 'include' in body],
  stream_options: [422, 'Extra inputs are not permitted', (body) => 'stream_options' in body],
  max_tokens: [
    400,
    "Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead.",
    (body) => 'max_tokens' in body,
  ],
  reasoning_effort: [
    400,
    "Function tools with reasoning_effort are not supported. Use /v1/responses or set reasoning_effort to 'none'.",
    ({ reasoning_effort }, { tools }) => tools.length > 0 && reasoning_effort !== 'none',
  ],
  reasoning_content: [
    400,
    'The `reasoning_content` in the thinking mode must be passed back to the API.',
    (_, { tools, messages }) =>
      tools.length > 0 && messages.some(({ role, thinking }) => role === 'assistant' && !thinking),
  ],
};

/**
 * The order of the steps decides which answer wins: an unreadable request gets its 400 before the
 * model is looked up, and the play's delay, redirect and status come before the refusals.
 * Streaming begins only when none of them has answered.
 */
export async function perform(
  protocol: Protocol,
  call: Call,
  playOf: (asked: Asked) => Play | undefined,
): Promise<HttpReply> {
  const refuse = (status: number, message: string, member?: string) =>
    json(protocol.errorBody(status, message, member), status);
  let asked: Asked;
  try {
    asked = protocol.read(call);
    checkCallsAreAnswered(asked.messages);
  } catch (error) {
    return refuse(400, errorMessage(error));
  }
  const play = playOf(asked);
  if (!play) return refuse(404, `The model ${asked.model} does not exist.`);

  const scene = sceneOf(asked);
  const reply = await play(scene);
  const { headersAfterMs, redirect, status, refused = [] } = reply.fault ?? {};
  if (headersAfterMs) await sleep(headersAfterMs, undefined, { signal: call.signal });
  if (redirect) return { status: 307, headers: { location: redirect }, body: '' };
  if (status) return refuse(status, 'As the play asks.');
  // A member is refused only if the play lists it, the protocol knows it and the request breaks
  // its rule. The first match answers, so a client that breaks two rules hears of the second only
  // on its next try.
  for (const member of refused) {
    const [refusal, message, isRefused] = REFUSALS[member];
    if (protocol.refused?.includes(member) && isRefused(fieldsOf(call.body), asked))
      return refuse(refusal, message, member);
  }

  // A generator runs only when it is read, so whatever fails inside it comes after the status 200
  // and can no longer change it.
  const body = stream(protocol, protocol.frames(plan(scene, reply, call.bytes.length)), reply, call.signal);
  const size = reply.fault?.pieceBytes;
  return {
    status: 200,
    headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' },
    body: size ? inPieces(body, size) : body,
  };
}

async function* stream(protocol: Protocol, frames: Frame[], reply: Reply, hangUp: AbortSignal): AsyncGenerator<string> {
  const { midway, lineEnd = protocol.lineEnd } = reply.fault ?? {};
  const written = ({ lines }: Frame) => `${lines}\n\n`.replaceAll('\n', lineEnd);
  const pauses = pausesOf(reply);
  // A midway fault keeps the frames up to and including the first text. Without any text
  // `findIndex` gives -1, the slice is empty, and the fault comes at once.
  const sent = midway ? frames.slice(0, frames.findIndex(({ isText }) => isText) + 1) : frames;
  let unsent = '';
  let pieces = 0;
  for (const frame of sent) {
    const pause = pauses.get(pieces);
    // What was gathered goes out before the pause, or the client would get the earlier text only
    // after the wait.
    if (pause || unsent.length >= WRITE_LENGTH) {
      yield unsent;
      unsent = '';
    }
    if (pause) await sleep(pause, undefined, { signal: hangUp });
    // Frames without text leave `pieces` as it is, so a pause that stayed in the map would be
    // repeated for each of them.
    pauses.delete(pieces);
    unsent += written(frame);
    if (frame.isText) pieces++;
  }
  yield unsent;
  if (midway === 'error') yield written(protocol.errorFrame('As the play asks.'));
  if (midway === 'garbage') yield written({ lines: 'data: {not json' });
  // `once` would wait forever for an abort that has already happened, hence the check.
  if (midway === 'silence' && !hangUp.aborted) await once(hangUp, 'abort');
  if (midway === 'break') throw new Error('The play breaks the connection.');
}

/** How long to pause, by the number of pieces sent until then. */
function pausesOf({ text }: Reply): Map<number, number> {
  const pauses = new Map<number, number>();
  let pieces = 0;
  for (const step of Array.isArray(text) ? text : []) {
    // Neighbouring pauses add up: ['a ', 250, 500, 'b'] gives 750 at 1, after the first piece.
    // Empty pieces are not counted, because `plan` drops them too.
    if (typeof step === 'number') pauses.set(pieces, (pauses.get(pieces) ?? 0) + step);
    else if (step) pieces++;
  }
  return pauses;
}

async function* inPieces(body: AsyncIterable<string>, size: number): AsyncGenerator<Uint8Array> {
  for await (const text of body) {
    // The cut is made in bytes, not characters, so a piece may end inside a character and the
    // reader has to join them.
    const bytes = Buffer.from(text);
    for (let at = 0; at < bytes.length; at += size) {
      yield bytes.subarray(at, at + size);
      await letOthersRun();
    }
  }
}
