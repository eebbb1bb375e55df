/*
 * Checks how a peer reads a finished run piece by piece, and how the statuses of several folders
 * become one. The reading tests build a snapshot in memory, with saved files in a temporary
 * folder, and pass it to readTaskPart directly. They compare what the index lists with what can
 * then be fetched, and which refusal comes back otherwise. The merge test needs no files.
 */
import { randomUUID } from 'node:crypto';
import { realpath, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { RunResult, RunSnapshot } from '@tarrowind/shared/agent/views/run-status.ts';
import type { WorkflowStatus } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import {
  TaskReadIndex,
  taskReadNotListedText,
  taskReadTooLargeText,
} from '@tarrowind/shared/contracts/workflows/roles/task-reads.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { readTaskPart } from './task-reads.ts';
import { mergeWorkflowStatuses } from './workflow-statuses.ts';

const runId = randomUUID();
const run = (members: Partial<RunSnapshot>): RunSnapshot => ({
  id: runId,
  state: 'completed',
  text: '',
  results: [],
  ...members,
});

test('a result comes in pieces that split no character', async () => {
  // The emoji takes two UTF-16 units, which makes the text 24,001 long. The first piece ends at
  // 23,999, before the pair, and the second carries it whole.
  const snapshot = run({ results: [{ status: 'completed', text: `${'x'.repeat(23_999)}😀` } as RunResult] });
  const piece = (after: number, index = 0) => readTaskPart(snapshot, { part: 'result', runId, index, after });
  expect([await piece(0), await piece(23_999)]).toMatchObject([
    { next: 23_999 },
    { text: '😀', next: 24_001, total: 24_001 },
  ]);
  // 24,002 lies one past the end, and there is no second result. Starting exactly at 24,001 would
  // give an empty piece instead.
  for (const missing of [piece(24_002), piece(0, 1)]) await expect(missing).rejects.toThrow(taskReadNotListedText);
});

test('only listed files can be read, as they were saved, and no credential is listed', async () => {
  const root = await realpath(temporaryFolder());
  const contents = Buffer.alloc(50_000, 7);
  const file = async (digit: number, path: string, bytes = contents.length) => {
    // Drops the "../" so that the file exists inside the folder while its recorded path leads out.
    // Its refusal is then due to the path.
    await writeFile(join(root, path.replace('../', '')), contents);
    return {
      name: `file-${`${digit}`.repeat(16)}`,
      path,
      bytes,
      sha256: sha256Hex(contents),
      mediaType: 'text/plain',
      operation: 'edit' as const,
    };
  };
  // The second entry claims 2,000,001 bytes although 50,000 are on disk: the recorded size alone
  // decides that it is too large.
  const savedFiles = [
    await file(1, 'a.bin'),
    await file(2, 'big.bin', 2_000_001),
    await file(3, 'id_rsa'),
    await file(4, '../out.txt'),
  ];
  const codingCommands = [
    { operationId: 'op', args: [], exitCode: 0, stdout: '', stderr: 'oh', durationMs: 1, truncated: true },
  ];
  const snapshot = run({ codingWorkspace: { root, branch: 'b' }, savedFiles, codingCommands });
  const read = (at: number, offset = 0) =>
    readTaskPart(snapshot, { part: 'artifact', runId, name: savedFiles[at]!.name, offset });

  expect(TaskReadIndex.parse(await readTaskPart(snapshot, { part: 'index', runId })).artifacts).toMatchObject([
    { label: 'Command 1 errors', truncated: true },
    { label: 'Saved file a.bin' },
    { label: 'Saved file big.bin', tooLarge: true },
  ]);
  // From 48,000 only 2,000 bytes are left, so the piece ends at the total.
  expect(await read(0, 48_000)).toMatchObject({ next: 50_000, data: contents.toString('base64', 48_000) });
  await expect(read(1)).rejects.toThrow(taskReadTooLargeText);
  // The new contents have the old length, so only the digest can tell them apart.
  await writeFile(join(root, 'a.bin'), Buffer.alloc(50_000, 8));
  for (const at of [0, 2, 3]) await expect(read(at)).rejects.toThrow(taskReadNotListedText);
});

test('the statuses of two folders merge to the more urgent state, unless they disagree about a role', () => {
  const role = {
    id: randomUUID(),
    personaId: 'developer',
    agentName: 'A',
    personaName: 'Developer',
    enabled: true,
    state: 'ready' as const,
  };
  const status = (state: WorkflowStatus['state'], changes = {}): WorkflowStatus => ({
    enabled: true,
    state,
    activity: [],
    roles: [{ ...role, ...changes }],
  });
  expect(mergeWorkflowStatuses([status('ready'), status('needs_attention')])).toMatchObject({
    state: 'needs_attention',
    roles: [role],
  });
  // Both roles have the same id but different agent names, which no merged role could show
  // truthfully.
  expect(() => mergeWorkflowStatuses([status('ready'), status('ready', { agentName: 'B' })])).toThrow(
    'Workflow monitoring changed.',
  );
});
