/** A task's results and artifacts in pieces that fit a sealed message. A peer can name only what the index lists. */

import type { RunSnapshot } from '@tarrowind/shared/agent/views/run-status.ts';
import {
  ARTIFACT_PIECE_BYTES,
  RESULT_PIECE_CHARACTERS,
  TASK_READ_MAX_BYTES,
  TASK_READ_MAX_LISTED,
  type TaskReadArtifactChunk,
  type TaskReadIndex,
  type TaskReadRequest,
  type TaskReadResultChunk,
  taskReadNotListedText,
  taskReadTooLargeText,
} from '@tarrowind/shared/contracts/workflows/roles/task-reads.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { remoteRefusal } from './remote-refusal.ts';
import { runArtifacts } from './run-artifacts.ts';

const notListed = () => remoteRefusal(taskReadNotListedText);

export async function readTaskPart(
  snapshot: RunSnapshot,
  request: TaskReadRequest,
): Promise<TaskReadIndex | TaskReadResultChunk | TaskReadArtifactChunk> {
  // The snapshot must be that of the requested run. Another run's is refused in the same words as
  // an unlisted part.
  if (snapshot.id !== request.runId) throw notListed();
  if (request.part === 'index') return indexOf(snapshot);
  return request.part === 'result'
    ? resultChunk(snapshot, request.index, request.after)
    : artifactChunk(snapshot, request.name, request.offset);
}

/**
 * The results are cut to the limit while resultsTotal counts all of them, so a peer can tell that
 * some are not listed. The load function is taken off each artifact, leaving plain data.
 */
function indexOf(snapshot: RunSnapshot): TaskReadIndex {
  // Spreading false adds nothing, so the mark appears only above the limit; an entry of exactly
  // that size can still be read.
  const sized = (bytes: number) => bytes > TASK_READ_MAX_BYTES && { tooLarge: true as const };
  return {
    id: snapshot.id,
    part: 'index',
    resultsTotal: snapshot.results.length,
    results: listedResults(snapshot).map(({ status, text }, index) => ({
      index,
      status,
      chars: text.length,
      sha256: sha256Hex(text),
      ...sized(Buffer.byteLength(text)),
    })),
    artifacts: runArtifacts(snapshot).map(({ load, ...artifact }) => ({ ...artifact, ...sized(artifact.bytes) })),
  };
}

/**
 * Positions count UTF-16 units, and a peer passes next as the following after until it equals
 * total. The digest covers the whole text, not the piece, so the joined pieces can be checked
 * against it.
 */
function resultChunk(snapshot: RunSnapshot, index: number, after = 0): TaskReadResultChunk {
  const result = listedResults(snapshot)[index];
  if (!result) throw notListed();
  assertReadable(Buffer.byteLength(result.text));
  if (after > result.text.length) throw notListed();
  const text = firstUnits(result.text.slice(after), RESULT_PIECE_CHARACTERS);
  return {
    id: snapshot.id,
    part: 'result',
    index,
    status: result.status,
    text,
    after,
    next: after + text.length,
    total: result.text.length,
    sha256: sha256Hex(result.text),
  };
}

async function artifactChunk(snapshot: RunSnapshot, name: string, offset = 0): Promise<TaskReadArtifactChunk> {
  const artifact = runArtifacts(snapshot).find((listed) => listed.name === name);
  if (!artifact) throw notListed();
  const { mediaType, bytes: total, sha256 } = artifact;
  // Refuses by the recorded size before load is called, so nothing too large is read for a peer.
  assertReadable(total);
  // An offset past the end gives false and a failed load gives undefined; both end as not listed,
  // without the reason. An empty buffer is truthy and passes.
  const contents = offset <= total && (await artifact.load().catch(() => undefined));
  if (!contents) throw notListed();
  const piece = contents.subarray(offset, offset + ARTIFACT_PIECE_BYTES);
  return {
    id: snapshot.id,
    part: 'artifact',
    name,
    mediaType,
    offset,
    next: offset + piece.length,
    total,
    sha256,
    data: piece.toString('base64'),
  };
}

/**
 * Index and reading share this cut, so a result beyond it cannot be fetched by guessing its
 * position.
 */
function listedResults({ results }: RunSnapshot) {
  return results.slice(0, TASK_READ_MAX_LISTED);
}

/**
 * Takes bytes, not characters: a text may be within the limit by length and still exceed it in
 * UTF-8.
 */
function assertReadable(bytes: number): void {
  if (bytes > TASK_READ_MAX_BYTES) throw remoteRefusal(taskReadTooLargeText);
}
