/*
 * Checks `isDocumentVisible` on variations of one visible draft memory, each both with and without
 * background documents allowed.
 */
import { expect, it } from 'vitest';
import { type DocumentVisibilityInput, isDocumentVisible } from './visibility.ts';

/**
 * The id matters to the superseded-by cases: a mark that names the document itself, even with
 * blanks around it, does not hide it.
 */
const memory = { id: 'me', kind: 'memory', status: 'draft', metadataStatus: null, metadataSupersededBy: null };

// An empty metadata status counts as absent. In the last two rows the same mark hides the document
// until an active status overrules it.
it.each<[Partial<DocumentVisibilityInput>, boolean, boolean]>([
  [{ metadataStatus: '' }, true, true],
  [{ status: 'archived', metadataStatus: 'active' }, false, false],
  [{ kind: 'goal' }, false, false],
  [{ kind: 'skill', status: 'approved' }, true, true],
  [{ metadataStatus: 'background' }, false, true],
  [{ metadataStatus: 'proposed' }, false, false],
  [{ metadataSupersededBy: ' me ' }, true, true],
  [{ metadataSupersededBy: 'other' }, false, false],
  [{ metadataSupersededBy: 'other', metadataStatus: 'active' }, true, true],
])('a document with %j is visible: %s, with background: %s', (changes, visible, withBackground) => {
  expect(isDocumentVisible({ ...memory, ...changes })).toBe(visible);
  expect(isDocumentVisible({ ...memory, ...changes }, { includeBackground: true })).toBe(withBackground);
});
