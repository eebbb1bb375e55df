/*
 * Feeds byte chunks through readServerSentEvents and checks the events that come out, or the error
 * that ends the stream. The cases share the helper read, whose limits of 40 bytes an event and 200
 * a response are low enough to be reached with short literals.
 */
import { expect, test } from 'vitest';
import { readServerSentEvents, type SseEvent } from './server-sent-events.ts';
import { responseOf } from './testing/calls.ts';

async function read(chunks: (string | Uint8Array)[]): Promise<SseEvent[]> {
  const limits = { maxEventBytes: 40, maxResponseBytes: 200 };
  const events: SseEvent[] = [];
  for await (const some of readServerSentEvents(
    responseOf(chunks).body!,
    new AbortController().signal,
    limits,
    () => {},
  )) {
    // Spreading empties the iterable, and that is what moves the parser on; it must happen before
    // the next chunk is asked for.
    events.push(...some);
  }
  return events;
}

test('the same events come out wherever the bytes are cut, whatever ends the lines', async () => {
  const bytes = Buffer.from(
    '\uFEFFevent: a\r\ndata:x\r\ndata\rdata:  😀\n\r\n: comment\nid: 7\nevent: forgotten\n\ndata: {"b":1}\r\r',
  );
  const expected = [
    { event: 'a', data: 'x\n\n 😀' },
    { event: '', data: '{"b":1}' },
  ];
  // Both ends are included, so one piece may be empty; other cuts fall inside the emoji or between
  // a return and its line feed.
  for (let cut = 0; cut <= bytes.length; cut++) {
    expect(await read([bytes.subarray(0, cut), '', bytes.subarray(cut)])).toEqual(expected);
  }
  expect(await read([...bytes].map((byte) => Uint8Array.of(byte)))).toEqual(expected);
});

test('an event may be exactly as large as its limit, and the count starts anew with the next', async () => {
  // 6 + 32 bytes, and one for each of the two line ends, make exactly 40: a CRLF counts once.
  const event = `data: ${'ä'.repeat(16)}\r\n\r\n`;
  expect(await read([event, event])).toHaveLength(2);
});

test.each<[string, (string | Uint8Array)[], RegExp]>([
  ['one byte more', [`data: ${'ä'.repeat(16)}!\n\n`], /event is too large/],
  ['a comment that fills the event', [`:${'-'.repeat(31)}\ndata: x\n\n`], /event is too large/],
  ['an endless line', Array(9).fill('data:'), /event is too large/],
  ['an endless body', Array(30).fill('data: x\n\n'), /response is too large/],
  ['an end after a data line', ['data: x\n'], /cut off/],
  ['an end after a name', ['event: a\n'], /cut off/],
  ['an end inside a line', ['data: x\n\nda'], /cut off/],
  ['an end inside a character', ['data: x\n\n', Uint8Array.of(0xc3)], /not valid/],
  ['bytes that are no UTF-8', ['data: ', Uint8Array.of(0xff), '\n\n'], /not valid/],
])('%s fails the stream', async (_, chunks, problem) => {
  await expect(read(chunks)).rejects.toThrow(problem);
});
