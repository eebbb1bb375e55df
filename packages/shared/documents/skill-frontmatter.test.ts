/*
 * Checks which issue codes come out for given front matter, and in which order.
 */
import { expect, it } from 'vitest';
import { validateSkillFrontmatter } from './skill-frontmatter.ts';

const parsed = { present: true, invalid: false };

// An emoji is two UTF-16 units but one code point, so 1024 of them just fit. The padded name
// passes because it is trimmed before it is compared with the folder.
it.each([
  [{ name: ' größe-2 ', description: '😀'.repeat(1024) }, parsed, []],
  [{}, { present: false, invalid: true }, ['frontmatter_invalid']],
  [{}, { present: false, invalid: false }, ['frontmatter_missing']],
  [undefined, parsed, ['frontmatter_missing']],
  [{ name: 7, description: ' ' }, parsed, ['name_missing', 'description_missing']],
  [
    { name: 'a'.repeat(65), description: 'x'.repeat(1025) },
    parsed,
    ['name_too_long', 'name_folder_mismatch', 'description_too_long'],
  ],
])('judges front matter %#', (frontmatter, flags, codes) => {
  expect(validateSkillFrontmatter(frontmatter, 'größe-2', flags).map(({ code }) => code)).toEqual(codes);
});

// The array must match in length too, so each name yields exactly these two issues.
it.each(['Upper', 'a--b', '-a', 'a-', 'a b'])('refuses the name "%s"', (name) => {
  expect(validateSkillFrontmatter({ name, description: 'x' }, 'other', parsed)).toMatchObject([
    { code: 'name_invalid' },
    { message: `name "${name}" does not match folder "other".` },
  ]);
});
