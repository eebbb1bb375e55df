import { randomUUID } from 'node:crypto';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { expect, test } from 'vitest';
import { SOME_ID, uploadNeeded } from '../../engine/api/testing/file-records.ts';
import { recordingService, reply } from '../../engine/api/testing/recording-service.ts';
import { demoScope } from '../run-context/testing/demo-scope.ts';
import { type UploadOrder, uploadLibraryFile } from './library-upload.ts';

const bytes = Buffer.from([0xff, 0, 0xfe]);
const file = {
  fileName: 'a.md',
  mimeType: 'text/markdown',
  kind: 'markdown',
  byteSize: 3,
  sha256: sha256Hex(bytes),
  bytes,
};
const uploadId = randomUUID();

test('a retry sends no byte twice, and a file that the Library has is not sent at all', async () => {
  const { standIn, scope } = await demoScope();
  const order = { ...scope, file, uploadId, title: 'a]b\nc' };
  await standIn.fault({ path: `/files/uploads/${uploadId}/finalize`, status: 503, times: 1 });
  await expect(uploadLibraryFile(order)).rejects.toMatchObject({ name: 'LibraryUploadError', uploadId });

  const saved = await uploadLibraryFile(order);
  const uri = `vextal-resource:${saved.resource_id}?v=${saved.version_id}`;
  expect(saved).toMatchObject({
    idempotent_replay: false,
    embed: `![a b c](${uri})`,
    artifact_ref: { uri, kind: 'file' },
  });
  expect(await uploadLibraryFile({ ...scope, file, title: '' })).toMatchObject({
    idempotent_replay: true,
    embed: `![](${uri})`,
    artifact_ref: { label: 'a.md' },
  });
  expect(await standIn.requests({ method: 'PUT' })).toHaveLength(1);
  expect(await standIn.read('uploads')).toMatchObject([
    { project_id: scope.projectId, base64: bytes.toString('base64') },
  ]);
});

test('an attachment pins the saved version, and its failure says that the file is saved', async () => {
  const { standIn, scope } = await demoScope();
  const order: UploadOrder = { ...scope, file, host: { kind: 'feature', id: randomUUID() } };
  await expect(uploadLibraryFile(order)).rejects.toThrow(/^File saved to Library \(.{36}\), but attachment failed: /);
  const [{ resource_id, version_id } = {}] = await standIn.read('uploads');
  const path = `/files/${resource_id}/attachments`;
  await standIn.fault({ path, status: 200, body: { attachment_id: SOME_ID, resource_id, version_id } });
  expect((await uploadLibraryFile(order)).attachment_id).toBe(SOME_ID);
  expect((await standIn.requests({ path }))[1]?.body).toMatchObject({ pinned_version_id: version_id });
});

test.each([
  [{ uploadId: 'x' }, 'Expected a UUID.'],
  [{ scope: 'project' }, 'Choose a linked project'],
  [{ role: 'report', file: { ...file, byteSize: 1024 * 1024 + 1 } }, 'limited to 1 MiB'],
] as const)('a wrong order is refused before any request: %#', async (changes, message) => {
  const service = await recordingService();
  await expect(uploadLibraryFile({ api: service.client(), accountId: SOME_ID, file, ...changes })).rejects.toThrow(
    message,
  );
  expect(service.requests).toEqual([]);
});

test.each([
  [{ upload_url: 'http://storage.example/a' }, reply(200), 'must use HTTPS', 0],
  [{ upload_url: 'https://me:secret@storage.example/a' }, reply(200), 'must use HTTPS', 0],
  [{ upload_url: null }, reply(200), 'URL is missing', 0],
  [{ receipt: uploadNeeded.receipt }, reply(200), 'receipt does not match', 0],
  [{ upload_headers: { 'content-type': 'text/html', 'x-upsert': 'false' } }, reply(200), 'headers do not match', 0],
  [{}, reply(307, {}, { location: '/elsewhere' }), 'fetch failed', 1],
  [{}, reply(413), 'File upload failed (413).', 1],
  [{}, reply(200), 'hash does not match', 1],
])('replies that do not fit the file fail the upload: %#', async (changes, stored, message, puts) => {
  const storage = await recordingService(stored);
  const receipt = { ...uploadNeeded.receipt, upload_id: uploadId };
  const service = await recordingService(
    reply(200, { ...uploadNeeded, receipt, upload_url: `http://${storage.host}/a`, ...changes }),
    reply(200, { resource_id: SOME_ID, version_id: SOME_ID, sha256: sha256Hex('other'), idempotent_replay: false }),
  );
  await expect(uploadLibraryFile({ api: service.client(), accountId: SOME_ID, file, uploadId })).rejects.toThrow(
    message,
  );
  expect(storage.requests).toHaveLength(puts);
});
