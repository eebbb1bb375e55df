/** How a paired device reads a task's saved results and artifacts, piece by piece. */
import { z } from 'zod';
import { int, list, oneOf, open, Sha256Hex, text, Uuid } from '../../fields.ts';

/**
 * Limits every offset and total below, which count characters for a result and bytes for an
 * artifact.
 */
export const TASK_READ_MAX_BYTES = 2_000_000;
export const TASK_READ_MAX_LISTED = 64;
/**
 * Indexes start at 0, so 1024 results can be addressed although an index lists at most 64;
 * resultsTotal may exceed the listed number.
 */
const TASK_READ_MAX_RESULT_INDEX = 1023;
/**
 * Counted in UTF-16 units. A result of 24,001 is read in two pieces, from 0 to 24,000 and from
 * there to 24,001.
 */
export const RESULT_PIECE_CHARACTERS = 24_000;
/**
 * Keep this a multiple of 3: base64 turns 3 bytes into 4 characters, so 48,000 bytes give exactly
 * 64,000 without padding, and the limit on "data" is computed that way.
 */
export const ARTIFACT_PIECE_BYTES = 48_000;

export const taskReadNotListedText =
  'This item is not part of the task’s saved results. Refresh the list and choose a listed item.';
export const taskReadTooLargeText =
  'This item is too large to read remotely. Open the task in Tarrowind on that computer.';

const Offset = int(0, TASK_READ_MAX_BYTES);
const ResultIndex = int(0, TASK_READ_MAX_RESULT_INDEX);
/**
 * Without slashes or a leading dot, a name can be neither a path nor "..".
 */
const ArtifactName = z.string().regex(/^[a-z0-9][a-z0-9._-]{0,127}$/);
const ResultStatus = z.enum(['completed', 'limited', 'aborted', 'needs_attention', 'error']);
/**
 * True or left out; false is refused.
 */
const Flag = z.literal(true).optional();

/**
 * Every part needs the runId, and each takes only its own position: "after" for a result, "offset"
 * for an artifact.
 */
export const TaskReadRequest = oneOf(
  'part',
  {
    index: {},
    result: { index: ResultIndex, after: Offset.optional() },
    artifact: { name: ArtifactName, offset: Offset.optional() },
  },
  { runId: Uuid },
);
export type TaskReadRequest = z.output<typeof TaskReadRequest>;

export const TaskReadIndex = open({
  id: Uuid,
  part: z.literal('index'),
  resultsTotal: int(0),
  results: list(
    open({ index: ResultIndex, status: ResultStatus, chars: int(0), sha256: Sha256Hex, tooLarge: Flag }),
    0,
    TASK_READ_MAX_LISTED,
  ),
  artifacts: list(
    open({
      name: ArtifactName,
      label: text(1, 200),
      mediaType: text(1, 100),
      bytes: int(0),
      sha256: Sha256Hex,
      truncated: Flag,
      tooLarge: Flag,
    }),
    0,
    TASK_READ_MAX_LISTED,
  ),
});
export type TaskReadIndex = z.output<typeof TaskReadIndex>;

/** The text from `after` up to `next`; the reader asks again from `next` until that is `total`. */
export const TaskReadResultChunk = open({
  id: Uuid,
  part: z.literal('result'),
  index: ResultIndex,
  status: ResultStatus,
  text: text(0, RESULT_PIECE_CHARACTERS),
  after: Offset,
  next: Offset,
  total: Offset,
  sha256: Sha256Hex,
});
export type TaskReadResultChunk = z.output<typeof TaskReadResultChunk>;

/**
 * The pattern admits the standard base64 alphabet with up to two "=" at the end. The offsets count
 * decoded bytes, not the characters of "data".
 */
export const TaskReadArtifactChunk = open({
  id: Uuid,
  part: z.literal('artifact'),
  name: ArtifactName,
  mediaType: text(1, 100),
  offset: Offset,
  next: Offset,
  total: Offset,
  sha256: Sha256Hex,
  data: text(0, (ARTIFACT_PIECE_BYTES / 3) * 4).regex(/^[A-Za-z0-9+/]*={0,2}$/),
});
export type TaskReadArtifactChunk = z.output<typeof TaskReadArtifactChunk>;
