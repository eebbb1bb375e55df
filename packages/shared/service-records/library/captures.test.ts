/*
 * Feeds changed copies of one acceptable capture through CaptureRequest and compares the full list
 * of issues, so an extra refusal fails a case just as a missing one does. Each change replaces
 * whole top-level members, which is why the cases spread source or home again when they alter one
 * field inside.
 */
import { expect, test } from 'vitest';
import { issuesOf } from '../../contracts/testing/issues.ts';
import { CaptureRequest } from './captures.ts';

const id = crypto.randomUUID();
const source = { kind: 'text', title: 'A note' };
const capture = {
  version: 2,
  idempotency_key: 'key',
  home: { account_id: id, project_id: null, scope: 'team' },
  source,
  original: { content: '' },
  rights_basis: 'my own',
  extractors: ['text', 'text'],
};

// The two messages for a workspace and a position without a thought show that the rules do not
// stop at the first refusal. The URI that is no URL must give one issue, from its own field, and
// none from the scheme rule.
test.each([
  [{}, []],
  [{ original: {} }, ['original or source URI required']],
  [{ original: {}, source: { ...source, uri: 'HTTPS://a.example' } }, []],
  [{ original: { content: 'a', upload_id: id } }, ['choose one original']],
  [{ source: { ...source, kind: 'pdf' } }, ['inline originals require text or markdown']],
  [{ home: { ...capture.home, project_id: id } }, ['only a project home has a project ID']],
  [
    { root_thought_id: id, position: { x: 0, y: 0 } },
    ['workspace requires a selected Thought', 'position requires a Thought'],
  ],
  [{ source: { ...source, uri: 'ftp://a.example' } }, ['source URI must use HTTP or HTTPS']],
  [{ source: { ...source, uri: 'nowhere' } }, [expect.stringContaining('source.uri')]],
])('a capture with %j', (change, issues) => {
  expect(issuesOf(CaptureRequest, { ...capture, ...change })).toEqual(issues);
});
