/*
 * Checks the rendered context from the outside, by the text a model would read. One test drives
 * the byte allowance through documents of chosen sizes, the other the headings that tell
 * directives from selected material. Both build their documents in memory and need no running
 * service.
 */
import type { BundleDocument } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { expect, test } from 'vitest';
import type { ContextKind } from '../../../run-context/context-document.ts';
import { localBundle } from '../../context/frozen-context.ts';
import { renderLocalBundle } from './system-text.ts';

test('optional documents share an allowance; what does not fit is named, and required ones stand in full', () => {
  // With its JSON wrapping, `a` takes a little over 5,000 of the 8,000 bytes. `b` does not fit in
  // the rest and takes nothing, `r` is required and not counted, and `c` still fits.
  const sizes = { a: 5000, b: 4000, r: 20_000, c: 2000 };
  const memory = Object.entries(sizes).map(
    ([id, size]): BundleDocument => ({
      id,
      kind: 'memory',
      title: id,
      body: id.repeat(size),
      similarity: 0,
      citation: { path: null, version_number: 1, updated_at: '2026-01-01T00:00:00Z' },
    }),
  );
  const rendered = renderLocalBundle(
    {
      bundle: { supporting_skills: [], memory, goals: [], schemas: [] },
      token_budget: { used: 0, limit: 1000, truncated: false },
      resolved_at: '2026-01-01T00:00:00Z',
    },
    memory.map(({ id }) => ({ id, required: id === 'r' })),
  );
  // Each body is one letter repeated, so finding it whole proves that the document was not cut.
  expect(memory.filter(({ body }) => rendered.includes(body)).map(({ id }) => id)).toEqual(['a', 'r', 'c']);
  expect(rendered).toContain('Read get_document with document_id "b" before');
});

test('a rule stands among those to be obeyed, and the rest as what was selected for the task', () => {
  const document = (title: string, kind: ContextKind, required = false) => {
    const identity = { id: title, versionId: title, version: 1, path: null, updatedAt: '2026-01-01T00:00:00Z' };
    return { ...identity, kind, title, body: '', required };
  };
  // The order matters for skills: the first becomes the primary one, the next a supporting one.
  const documents = [
    document('rule', 'memory', true),
    document('best', 'skill'),
    document('other', 'skill'),
    document('note', 'memory'),
  ];
  const rendered = renderLocalBundle(localBundle(documents, 1000), documents);
  // The pattern also matches deeper headings, so this fixes both the set of headings and their
  // order.
  expect(rendered.match(/^##.*/gm)).toEqual([
    '## STANDING DIRECTIVES (pinned — always in context; obey these)',
    '### [MEMORY] rule',
    '## PRIMARY SKILL: best (selected for this task)',
    '## SUPPORTING SKILL: other (selected for this task)',
    '## MEMORY: note (selected for this task)',
  ]);
  expect(rendered).not.toContain('no skill above threshold');
});
