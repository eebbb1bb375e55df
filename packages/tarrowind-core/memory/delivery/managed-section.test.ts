/*
 * Runs one table of file texts through `upsertManagedSection` and `stripManagedSections`, and
 * checks that people's own lines survive both.
 */
import { expect, test } from 'vitest';
import { buildSharedMemoryIndex } from '../shared-index/build-index.ts';
import { END_MARKER as END, START_MARKER as START } from '../shared-index/targets.ts';
import { toByteText } from './file-text.ts';
import { stripManagedSections, upsertManagedSection } from './managed-section.ts';

/**
 * The note's title ends up inside the section, so two titles give two sections that do not say the
 * same.
 */
const sectionOf = (title: string) =>
  buildSharedMemoryIndex('agents_md', [{ id: 'n', title }], [{ id: 'p', title }]).text;
const OLD = toByteText(sectionOf('Café'));
const NEW = toByteText(sectionOf('Voilà'));
/**
 * The UTF-8 byte-order mark with one character per byte, as byte text holds it.
 */
const MARK = '\xef\xbb\xbf';

// Columns: name, input, text after the upsert, text after the strip. Both 'a\n' and 'a' upsert to
// the same text, since the gap is '\n' after a line end and '\n\n' otherwise.
test.each([
  ['an empty file', '', `${NEW}\n`, ''],
  ['text without a section', 'a\n', `a\n\n${NEW}\n`, 'a\n'],
  ['a last line without its end', 'a', `a\n\n${NEW}\n`, 'a'],
  ['a section in the middle', `a\n\n${OLD}\nb\n`, `a\n\n${NEW}\nb\n`, 'a\nb\n'],
  ['two sections', `${OLD}\na\n\n${OLD}\nb\n`, `${NEW}\na\nb\n`, 'a\nb\n'],
  ['a section of an unknown form', `${START}\nold\n${END}\n`, `${NEW}\n`, ''],
  ['a start without an end', `a\n${START}\nb\n`, `a\nb\n\n${NEW}\n`, 'a\nb\n'],
  ['a stray start above the section', `${START}\na\n${OLD}\n`, `a\n${NEW}\n`, 'a\n'],
  ['a quoted marker', `See ${START}.\na\n${OLD}\n`, `See ${START}.\na\n${NEW}\n`, `See ${START}.\na\n`],
  [
    'lines written into the section',
    `${OLD.replace('### N', 'a\n- b\n### N')}\nc\n`,
    `${NEW}\na\n- b\nc\n`,
    'a\n- b\nc\n',
  ],
  ['CRLF', `a\n${OLD.replace('### N', 'b\n### N')}\n`.replaceAll('\n', '\r\n'), `a\r\n${NEW}\nb\r\n`, 'a\r\nb\r\n'],
  ['Latin-1', `caf\xe9\n${OLD}\n`, `caf\xe9\n${NEW}\n`, 'caf\xe9\n'],
  ['a byte-order mark', `${MARK}${OLD}\na\n`, `${MARK}${NEW}\na\n`, `${MARK}a\n`],
])('%s', (_, text, upserted, stripped) => {
  expect(upsertManagedSection(text, sectionOf('Voilà'))).toBe(upserted);
  // A second pass must change nothing, or each delivery would rewrite the file.
  expect(upsertManagedSection(upserted, sectionOf('Voilà'))).toBe(upserted);
  expect(stripManagedSections(text)).toBe(stripped);
});
