/*
 * Checks how a plan becomes a file name and a Markdown text, and how that text is read back into
 * title, body, status and binding. Rendering and parsing are tested as a pair, since what one
 * writes the other must recover.
 */
import { expect, test } from 'vitest';
import { parsePlanFile, planFileName, renderPlanFile, withBinding } from './plan-file.ts';

const binding = { documentId: 'ab-12', projectId: null };

// A title with path characters is reduced to a harmless word, but an id with them gives no name at
// all. The long title is cut to 48 letters.
test.each([
  ['5e1f0c3a-7b42', ' Guest checkout, part 2!', '5e1f0c3a-guest-checkout-part-2.md'],
  ['5e1f0c3a', '?!', '5e1f0c3a-plan.md'],
  ['5e1f0c3a', 'a'.repeat(60), `5e1f0c3a-${'a'.repeat(48)}.md`],
  ['5e1f0c3a', '../../.bashrc', '5e1f0c3a-bashrc.md'],
  ['../../ab', 'A', undefined],
  ['..\\..\\ab', 'A', undefined],
  ['C:ab', 'A', undefined],
  ['ab\0', 'A', undefined],
])('the file of %j, %j is %j', (id, title, name) => {
  expect(planFileName(id, title)).toBe(name);
});

test('a rendered plan does not repeat its title, and reads back', () => {
  const text = renderPlanFile('Title', '\n# Title \n\n## Steps\none \n', 'in_progress', binding);
  expect(text).toBe(
    '# Title\n\n<!-- vextal-plan-status: in_progress -->\n<!-- vextal-binding: doc=ab-12 project=none -->\n\n## Steps\none\n',
  );
  expect(parsePlanFile(text)).toEqual({ title: 'Title', body: '## Steps\none', status: 'in_progress', binding });
  expect(withBinding(text, binding)).toBe(text);
});

// Only a first-level heading equal to the title may be dropped as a repetition; the first body
// merely begins with it.
test.each(['# Title, phase 2: not before May\n\nText', '#hashtag', '## Title\nText'])(
  'the body %j stays whole',
  (body) => {
    expect(parsePlanFile(renderPlanFile('Title', body, 'draft', binding)).body).toBe(body);
  },
);

// That is 7.6 million characters; looking for an end from each opening through to the last
// character would take quadratic time.
test('a text full of unclosed markers reads as it stands, and in time', () => {
  const body = '<!--vextal-binding:'.repeat(400_000);
  expect(parsePlanFile(`# A\n${body}`).body.length).toBe(body.length);
});

test.each([
  ['#\nbody', { title: '(untitled plan)', body: 'body', status: undefined, binding: undefined }],
  [
    '\uFEFF# A\r\n<!--VEXTAL-BINDING:DOC=AB project=p-->\r\nbody\r\n',
    { title: 'A', body: 'body', binding: { documentId: 'AB', projectId: 'p' } },
  ],
  ['# <!-- vextal-binding: doc=ab project=p -->\nbody', { binding: undefined }],
])('%j is read as an editor left it', (text, plan) => {
  expect(parsePlanFile(text)).toMatchObject(plan);
});
