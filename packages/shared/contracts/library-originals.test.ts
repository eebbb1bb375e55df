/*
 * Checks the upload request and receipt schemas by spreading one change at a time over a valid
 * value. Each case compares the whole list of issues, so their order counts, and the empty change
 * proves that the base value itself passes.
 */
import { expect, test } from 'vitest';
import { OriginalUploadReceipt, OriginalUploadRequest } from './library-originals.ts';
import { issuesOf } from './testing/issues.ts';

const id = crypto.randomUUID();
const home = { account_id: id, project_id: null, scope: 'private' };
/**
 * Both edges are deliberate: the name passes because it is trimmed before its characters are
 * checked, and 26,214,400 bytes is the largest size allowed.
 */
const request = {
  version: 2,
  upload_id: id,
  home,
  file_name: ' a.md\t',
  byte_size: 26_214_400,
  sha256: 'a'.repeat(64),
  rights_confirmed: true,
};
const HOME = 'only a project home has a project ID';

// The last case shows that a bad file name does not keep the rule on homes from reporting too.
test.each([
  [{}, []],
  [{ file_name: 'a\tb' }, ['file_name: unsupported file name']],
  [{ byte_size: 26_214_401 }, [expect.stringContaining('byte_size')]],
  [{ home: { ...home, project_id: id } }, [HOME]],
  [{ home: { ...home, scope: 'project' }, file_name: 'a\\b' }, ['file_name: unsupported file name', HOME]],
])('an upload request with %j', (change, issues) => {
  expect(issuesOf(OriginalUploadRequest, { ...request, ...change })).toEqual(issues);
});

const receipt = {
  version: 2,
  upload_id: id,
  resource_id: id,
  resource_version_id: id,
  state: 'completed',
  storage_bucket: 'thought-resource-originals',
  storage_path: 'a',
  upload_token: null,
  upload_required: false,
  mime_type: 'text/plain',
};

// Requiring an upload without a token breaks both rules at once.
test.each([
  [{}, []],
  [{ resource_version_id: null }, ['completed uploads require a version']],
  [{ upload_token: 't' }, ['upload token required only for upload']],
  [{ upload_required: true }, ['upload token required only for upload', 'completed uploads require a version']],
])('an upload receipt with %j', (change, issues) => {
  expect(issuesOf(OriginalUploadReceipt, { ...receipt, ...change })).toEqual(issues);
});
