import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { isPlainObject } from '@tarrowind/shared/json.ts';

const MEMBERS_AT_ONCE = 200;

/** Plain data as indented JSON and a line feed. The state of many notes takes too long to be written in one go. */
export async function jsonWithRests(value: unknown): Promise<Buffer[]> {
  const chunks: Buffer[] = [];
  for (const piece of piecesOf(value, '\n')) {
    await restWhenDue();
    chunks.push(Buffer.from(piece));
  }
  return [...chunks, Buffer.from('\n')];
}

/** `newLine` is a line feed and the indentation at which the value stands. */
function* piecesOf(value: unknown, newLine: string): Generator<string> {
  const whole = (part: unknown) => JSON.stringify(part, null, 2).replaceAll('\n', newLine);
  const keys = isPlainObject(value) ? Object.keys(value).filter((key) => value[key] !== undefined) : [];
  const record = value as Record<string, unknown>;

  if (Array.isArray(value) && value.length > MEMBERS_AT_ONCE) {
    yield* inBatches(value, '[]', newLine, whole);
  } else if (keys.length > MEMBERS_AT_ONCE) {
    yield* inBatches(keys, '{}', newLine, (some) => whole(Object.fromEntries(some.map((key) => [key, record[key]]))));
  } else if (keys.length > 0) {
    for (const [index, key] of keys.entries()) {
      yield `${index === 0 ? '{' : ','}${newLine}  ${JSON.stringify(key)}: `;
      yield* piecesOf(record[key], `${newLine}  `);
    }
    yield `${newLine}}`;
  } else {
    yield whole(value);
  }
}

/** Each batch is written as a list or record of its own, and loses its brackets. */
function* inBatches<Member>(members: Member[], brackets: string, newLine: string, write: (some: Member[]) => string) {
  for (let start = 0; start < members.length; start += MEMBERS_AT_ONCE) {
    const batch = write(members.slice(start, start + MEMBERS_AT_ONCE));
    yield (start === 0 ? brackets[0] : ',') + batch.slice(1, -newLine.length - 1);
  }
  yield newLine + brackets[1];
}
