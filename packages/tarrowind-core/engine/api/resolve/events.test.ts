/*
 * Feeds the event reader text cut into chunks of chosen sizes, and the event check single objects
 * with one field spoiled. The reader is tested with a parser that changes nothing, so splitting
 * and checking fail separately.
 */
import { expect, test } from 'vitest';
import { resolveEvent } from '../testing/resolve-events.ts';
import { parseResolveV2Event, readNdjsonEvents } from './events.ts';

const LIMIT = 2 * 1024 * 1024;

async function* inChunks(text: string, size: number) {
  // Cuts bytes, not characters, so sizes 1 and 3 split `é` and `💡` between chunks.
  const bytes = Buffer.from(text);
  for (let start = 0; start < bytes.length; start += size) yield bytes.subarray(start, start + size);
}

const read = (text: string, chunkSize = 65_536) =>
  Array.fromAsync(readNdjsonEvents(inChunks(text, chunkSize), (value) => value));

test.each([1, 3, 100])('lines are the same in chunks of %i bytes', async (size) => {
  // Trimming removes the byte order mark and the carriage return, blank lines are skipped, and the
  // last line needs no line feed.
  expect(await read('\uFEFF"é💡"\r\n\n  \n[1]\n{"last":null}', size)).toEqual(['é💡', [1], { last: null }]);
});

// Rescanning what has arrived at every chunk would take minutes here.
test('a line of 2 MiB passes, however small its chunks', async () => {
  // Two bytes for each `é` come to 2 MiB less 2, and the quotes fill the limit exactly. The
  // oversized case below adds one space and goes over.
  const text = 'é'.repeat(LIMIT / 2 - 1);
  expect(await read(`"${text}"\n1`, 16)).toEqual([text, 1]);
});

test.each([
  ['an oversized event', `"${'é'.repeat(LIMIT / 2 - 1)}" \n`],
  ['invalid NDJSON', '1\n{'],
  ['an empty response body', ''],
])('refuses %s', async (what, text) => {
  await expect(read(text)).rejects.toThrow(`Vextal progressive resolver returned ${what}`);
});

test('an endless line is refused and its stream released', async () => {
  let released = false;
  const body = new ReadableStream({
    pull: (controller) => controller.enqueue(Buffer.alloc(65_536, 'x')),
    cancel() {
      released = true;
    },
  });
  // The error leaves the reader's `for await` loop, and that cancels the stream.
  await expect(readNdjsonEvents(body, String).next()).rejects.toThrow('oversized');
  expect(released).toBe(true);
});

test.each([
  ['a non-object event', []],
  ['a malformed event', resolveEvent('hot', { type: 'warm' })],
  ['a malformed event', resolveEvent('hot', { trace_id: 1 })],
  ['a malformed event', resolveEvent('hot', { project_id: undefined })],
  ['a malformed event', resolveEvent('hot', { timing: null })],
  ['a malformed event', resolveEvent('hot', { metrics: { db_calls: '0' } })],
  ['full without a payload', resolveEvent('full', { payload: null })],
  ['failed without an error receipt', resolveEvent('hot', { type: 'failed' })],
])('refuses %s', (what, event) => {
  expect(() => parseResolveV2Event(event)).toThrow(`Vextal progressive resolver returned ${what}`);
});
