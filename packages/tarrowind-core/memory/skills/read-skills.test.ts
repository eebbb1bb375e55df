/*
 * Runs readSkills on real folders in a temporary home and project, and checks what is found, how
 * copies are grouped and what is reported as skipped. Much of it concerns symbolic links: a link
 * may make a known skill available in one more place, but must never bring in content from
 * elsewhere. The limits on depth, skill folders and resources are tested at their edges, so the
 * fixtures depend on the exact values.
 */
import { mkdirSync, symlinkSync, truncateSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { writeAgentHomes } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { expect, test } from 'vitest';
import { skipsOf, thisComputer } from '../agents/testing/reading.ts';
import { readSkills } from './read-skills.ts';

/**
 * Adds the files to what the test has already written to the same home, so a second call reads the
 * earlier folders too.
 */
function read(files: Record<string, string> = {}) {
  const { home, root } = thisComputer();
  writeFiles(home, files);
  return readSkills(home, root);
}

/** From each path below the home folder to what stands beside it. */
function link(targets: Record<string, string>): void {
  for (const [path, target] of Object.entries(targets)) {
    const at = join(thisComputer().home, path);
    mkdirSync(dirname(at), { recursive: true });
    symlinkSync(target, at);
  }
}

const many = (count: number, path: (index: number) => string) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [path(index), 'Text']));

test('copies of a skill form one group, available wherever any of them is', async () => {
  writeAgentHomes(thisComputer());
  const { groups, items, plugins, locations } = await read();
  expect(groups.map(({ name }) => name)).toEqual(['explain-query', 'record-demo', 'release-notes', 'review-migration']);
  expect(groups[2]).toMatchObject({
    copies: [
      { item_key: 'agents:skill:agents-user/release-notes' },
      { item_key: 'claude:skill:claude-user/release-notes' },
    ],
    unavailableIn: ['antigravity'],
  });
  expect(items[1]?.skill).toMatchObject({
    valid: true,
    resources: [{ name: 'template.md', size: 17, sha256: sha256Hex('## New\n\n## Fixed\n') }],
  });
  expect(plugins).toMatchObject([
    { host: 'claude', marketplace: 'harbor', plugin: 'shop-tools', version: '1.2.0', name: 'seed-orders' },
    { host: 'cursor', marketplace: null, plugin: 'design-kit', version: null, name: 'check-contrast' },
  ]);
  // One character per root in the order of reading: a dash where there is no folder, otherwise the
  // number of skills read from it.
  expect(locations.map(({ exists, skills }) => (exists ? skills : '-')).join('')).toBe('-1-1-1----1--1');

  // The copy differs by one line ending at its end and still joins the group. Lying in the
  // project's .agents folder, it also makes the skill available to Antigravity.
  const withProjectCopy = await read({ 'harbor-shop/.agents/skills/release-notes/SKILL.md': `${items[1]!.body}\r\n` });
  expect(withProjectCopy.groups[2]).toMatchObject({ copies: { length: 3 }, unavailableIn: [] });
  expect(withProjectCopy.items[0]?.scope).toBe('in_root');
});

test("a secret in a skill's name reaches neither its item nor its issues", async () => {
  // Has the shape of a GitHub token, a prefix and 36 characters, so that the secret filter takes
  // it for one.
  const secret = `ghp_${'a1B2'.repeat(9)}`;
  const result = await read({ '.claude/skills/a/SKILL.md': `---\nname: ${secret}\n---\nText` });
  expect(result.items[0]?.skill?.valid).toBe(false);
  // Searches the complete result, so the body and the quoted issue messages are covered as well as
  // the title.
  expect(JSON.stringify(result)).not.toContain(secret);
});

test.each([
  ["Devin's, in a project", 'harbor-shop/.devin/skills/review', 'windsurf'],
  ["Devin's, of the person", '.config/devin/skills/review', 'windsurf'],
  ["Codex's, which Cursor loads, too", '.codex/skills/review', 'cursor'],
  ["Cursor's, in a folder that only groups them", '.cursor/skills/shipping/review', 'cursor'],
  ["those of Antigravity's command line", '.gemini/antigravity-cli/skills/review', 'antigravity'],
] as const)('finds skills where the agents look: %s', async (_, folder, host) => {
  const { groups } = await read({ [`${folder}/SKILL.md`]: 'Text' });
  // The file has no front matter, so the name "review" comes from the folder.
  expect(groups).toMatchObject([{ name: 'review', availability: { [host]: true } }]);
});

test("only Claude's and Cursor's folders may group skills; our own and linked skills are not read", async () => {
  const { home } = thisComputer();
  writeFiles(home, {
    '.agents/skills/group/hidden/SKILL.md': 'Text',
    '.claude/skills/a/b/found/SKILL.md': 'No front matter',
    '.claude/skills/a/b/c/deep/SKILL.md': 'Text',
    '.claude/skills/vextal-notes/SKILL.md': 'Text',
    '.claude/skills/half/other.md': 'Text',
    '.cursor/skills/.git/objects/3f/a1': 'Text',
  });
  // Leads to a folder that only groups: neither the skill "found" nor its direct parent "b" is its
  // target, so the link is reported and not counted as another place.
  symlinkSync(join(home, '.claude/skills/a'), join(home, '.claude/skills/linked'));
  symlinkSync('other.md', join(home, '.claude/skills/half/SKILL.md'));
  const result = await read();
  expect(result.items).toMatchObject([
    {
      item_key: 'claude:skill:claude-user/a/b/found',
      title: 'found',
      skill: { valid: false, issues: [{ code: 'frontmatter_missing' }] },
    },
  ]);
  // Both "found" and "c" lie at the third level, the deepest allowed. The first has a skill file
  // and is read; the second would need a further step down. Nothing from .git shows up, though its
  // folders go as deep, and .agents/skills/group is passed over without a record.
  expect(skipsOf(result)).toEqual(['c too_deep', 'SKILL.md symlink', 'linked symlink']);
  expect(skipsOf({ skipped: result.excluded })).toEqual(['vextal-notes excluded Vextal skill']);
});

test('a linked folder brings the skills of this project and of the person, never those of another project', async () => {
  const { home, root } = thisComputer();
  writeFiles(home, {
    'other-client/.agents/skills/merger/SKILL.md': 'Theirs',
    'harbor-shop/tools/claude/skills/build/SKILL.md': 'Ours',
    'dotfiles/cursor/skills/mine/SKILL.md': 'Mine',
  });
  // The links stand above the skills folders, so those look like plain folders themselves. Only a
  // check of where they really lie tells the other client's from the project's own.
  symlinkSync('../other-client/.agents', join(root, '.agents'));
  symlinkSync('tools/claude', join(root, '.claude'));
  symlinkSync('dotfiles/cursor', join(home, '.cursor'));
  const result = await read();
  expect(result.items.map(({ title, scope }) => [title, scope])).toEqual([
    ['build', 'in_root'],
    ['mine', 'unscoped'],
  ]);
  // The person's .cursor link is not reported: the check against the project applies to project
  // roots only.
  expect(skipsOf(result)).toEqual(['skills symlink to outside the project']);
});

/** So installers lay them, and so people share one folder between agents. */
test.each<[string, Record<string, string>]>([
  ['it', { '.claude/skills/notes': '../../.agents/skills/release-notes' }],
  ['the folder of them all', { '.claude/skills': '../.agents/skills' }],
  [
    'a folder with a link to it',
    { '.claude/skills': '../.cursor/skills', '.cursor/skills/a': '../../.agents/skills/release-notes' },
  ],
])('Claude Code loads a skill also by a link to %s, and it is still one skill', async (_, links) => {
  // In the last case the link in .cursor must be resolved first. Only then is .cursor/skills known
  // as a folder that holds the skill, which the link from .claude/skills can match.
  link(links);
  const result = await read({ '.agents/skills/release-notes/SKILL.md': 'Text' });
  expect(result.groups).toMatchObject([{ copies: { length: 1 }, unavailableIn: ['antigravity'] }]);
  expect(skipsOf(result)).toEqual([]);
});

test('no link brings a skill from elsewhere, or agents that find none behind it', async () => {
  // A link to itself, one to nothing, one to a skill outside the known roots, and two roots that
  // are links to folders in which no known skill directly lies.
  link({
    '.claude/skills/loop': 'loop',
    '.claude/skills/lost': 'nowhere',
    '.claude/skills/other': '../../private/other',
    '.codeium/windsurf/skills': '../../private',
    '.gemini/antigravity/skills': '../..',
  });
  const result = await read({ '.agents/skills/release-notes/SKILL.md': 'Text', 'private/other/SKILL.md': 'Private' });
  expect(result.groups).toMatchObject([{ copies: { length: 1 }, unavailableIn: ['claude', 'antigravity'] }]);
  // The two entries called "skills" are the linked roots of Windsurf and Antigravity.
  expect(skipsOf(result)).toEqual(['loop', 'lost', 'other', 'skills', 'skills'].map((name) => `${name} symlink`));
});

test('links to a drive that is away hold no thread each', async () => {
  const names = ['a', 'b', 'c', 'd'];
  link(Object.fromEntries(names.map((name) => [`.claude/skills/${name}`, `../../drive/${name}`])));
  // From here on the drive gives no answer, although the skill files do get written there.
  const { asked } = silence(join(thisComputer().home, 'drive'));
  const files = Object.fromEntries(names.map((name) => [`drive/${name}/SKILL.md`, 'Text']));
  expect(skipsOf(await read(files))).toEqual(names.map((name) => `${name} symlink`));
  // Four links lead to the drive, so fewer than three questions shows that the number does not
  // grow with each link.
  expect(asked.length).toBeLessThan(3);
});

test("the limit of skill folders holds across an owner's roots, and for it alone", async () => {
  // The 200 project skills use up Claude's limit before its user root is read, so "last" is one
  // too many. Cursor counts for itself, and its skill makes 201 items.
  const result = await read({
    ...many(200, (index) => `harbor-shop/.claude/skills/s${index}/SKILL.md`),
    '.claude/skills/last/SKILL.md': 'Text',
    '.cursor/skills/other/SKILL.md': 'Text',
  });
  expect(result.items).toHaveLength(201);
  expect(skipsOf(result)).toEqual(['last file_cap >200 skill folders']);
});

test('resources are listed up to a limit, and a huge one is not hashed', async () => {
  const skill = join(thisComputer().home, '.cursor/skills/big');
  writeFiles(skill, { 'SKILL.md': 'Text', 'a.bin': '', ...many(201, (index) => `docs/${index}.md`) });
  // One byte over 16 MiB. Extending the file by truncation gives it that size without writing the
  // content.
  truncateSync(join(skill, 'a.bin'), 2 ** 24 + 1);
  const { resources, resourcesTruncated } = (await read()).items[0]!.skill!;
  // Beside SKILL.md lie 202 files, two more than the limit. The large one keeps its place in the
  // list, only without a hash.
  expect([resources.length, resourcesTruncated]).toEqual([200, true]);
  expect(resources.slice(0, 2)).toMatchObject([
    { name: 'a.bin', sha256: null },
    { name: 'docs/0.md', sha256: sha256Hex('Text') },
  ]);
});
