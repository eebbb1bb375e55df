/*
 * Collects the skills from the folders where the agents look, in the project and in the home
 * folder, and groups copies of the same skill. Folders are scanned owner by owner, and each skill
 * file becomes an item of that owner's reader. Symbolic links found on the way are only noted;
 * after the scan they are compared with the places of the known skills and either add a place or
 * are reported as skipped. Grouping comes last, because it needs the finished places.
 */
import { readlink } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { SkillLocation, SkipRecord } from '@tarrowind/shared/app-records/agent-files.ts';
import { validateSkillFrontmatter } from '@tarrowind/shared/documents/skill-frontmatter.ts';
import { driveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import type { DirEntry } from '../host-files/file-access.ts';
import { splitFrontMatter } from '../host-files/front-matter.ts';
import type { HostItem } from '../host-files/host-items.ts';
import { HostReader, hostReadLimits } from '../host-files/host-reader.ts';
import { firstFilled } from '../host-files/markdown-text.ts';
import { secretFreeTitle } from '../host-files/secret-free.ts';
import { type PluginSkill, readPluginSkills } from './plugin-skills.ts';
import { readSkillResources, SKILL_FILE } from './resources.ts';
import { groupSkillCopies, type SkillCopy, type SkillGroup } from './skill-groups.ts';
import { type SkillRoot, skillAvailability, skillRoots } from './skill-roots.ts';

export interface SkillReadResult {
  kind: 'skill';
  items: HostItem[];
  groups: SkillGroup[];
  plugins: PluginSkill[];
  /** The skills that we installed ourselves. */
  excluded: SkipRecord[];
  skipped: SkipRecord[];
  locations: SkillLocation[];
}

interface SkillFolder {
  folder: DirEntry;
  /** The folder names from the root down to it. */
  names: string[];
  file: DirEntry;
}

export async function readSkills(home: string, workspaceRoot: string): Promise<SkillReadResult> {
  const workspace = resolve(workspaceRoot);
  const readers: HostReader[] = [];
  const locations: SkillLocation[] = [];
  // Links wait until every root is read, since their target may belong to an owner that comes
  // later.
  const links: { reader: HostReader; rootId: string; path: string }[] = [];
  const linkedRoots: typeof links = [];
  const { skillFoldersPerHost } = hostReadLimits;

  for (const [owner, roots] of Map.groupBy(skillRoots, (root) => root.owner)) {
    const reader = new HostReader(owner, 'skill', home, workspace);
    readers.push(reader);
    // Counts across the roots of one owner, so an earlier root can use up the limit for a later
    // one.
    let folders = 0;
    for (const root of roots) {
      const { id, scope, unverified = false } = root;
      const path = join(scope === 'project' ? workspace : home, root.path);
      const entry = await reader.lstat(path);
      if (entry?.kind === 'symlink') linkedRoots.push({ reader, rootId: id, path });
      // A link higher up in the path is followed by lstat, so a project root can look like a plain
      // folder and still lie elsewhere. For the person's own folders that is accepted.
      const exists = entry?.kind === 'dir' && (scope === 'user' || (await isOwn(reader, path)));
      // Items are counted before and after, so a skill that could not be read is missing from the
      // number of its root.
      const before = reader.items.length;
      for await (const skill of exists ? findSkillFolders(reader, root, path, []) : []) {
        // Links do not count towards the limit. With a limit of 200, the 201st folder is reported
        // and not read.
        if (!skill.file) links.push({ reader, rootId: id, path: skill.folder.abs });
        else if (++folders <= skillFoldersPerHost) await readSkill(reader, root, skill);
        else reader.skip(skill.folder.abs, 'file_cap', `>${skillFoldersPerHost} skill folders`);
      }
      const skills = reader.items.length - before;
      locations.push({ id, scope, displayPath: reader.display(path), exists, skills, unverified });
    }
  }

  const plugins = await readPluginSkills(home);
  const items = readers.flatMap((reader) => reader.items);
  const copies = items.flatMap(asCopy);
  // An agent also loads a skill by a link to it, or to the folder in which it lies. Nothing is read by a link.
  for (const { reader, rootId, path } of [...links, ...linkedRoots]) {
    const target = await endOf(path);
    // A link matches if it leads to a skill's folder or to the folder directly above it, not to
    // one further up.
    const reached = copies.filter(({ places }) => places.some((at) => [at.path, dirname(at.path)].includes(target)));
    // The new place counts for the links still to come, which is why links inside roots go before
    // linked roots: if .cursor/skills/a leads to a skill, a root .claude/skills that leads to
    // .cursor/skills matches through the place just added. The array is shared with the item's
    // skill, so the place appears there too.
    for (const { places } of reached) places.push({ rootId, path });
    if (reached.length === 0) reader.skip(path, 'symlink');
  }
  const skips = readers.flatMap((reader) => reader.skipped);
  const excluded = skips.filter(({ reason }) => reason === 'excluded');
  const skipped = skips.filter(({ reason }) => reason !== 'excluded');
  return {
    kind: 'skill',
    items,
    groups: groupSkillCopies(copies),
    plugins,
    excluded,
    skipped,
    locations,
  };
}

/**
 * Records the reason itself, so the caller only has to leave the folder out.
 */
async function isOwn(reader: HostReader, folder: string): Promise<boolean> {
  const isInside = await reader.liesInWorkspace(folder);
  if (!isInside) reader.skip(folder, 'symlink', 'to outside the project');
  return isInside;
}

/** Also the links in place of one, which have no file. */
async function* findSkillFolders(
  reader: HostReader,
  root: SkillRoot,
  parent: string,
  above: string[],
): AsyncGenerator<SkillFolder | { folder: DirEntry; file: null }> {
  for (const folder of await reader.list(parent)) {
    if (folder.kind === 'symlink') yield { folder, file: null };
    // Whoever cloned their skills has one, with hundreds of folders.
    if (folder.kind !== 'dir' || folder.name === '.git') continue;
    // Tested before the skill file is looked for, so our own folders are excluded even when they
    // are empty.
    if (isOwnSkillFolder(folder.name)) {
      reader.skip(folder.abs, 'excluded', 'Vextal skill');
      continue;
    }
    const names = [...above, folder.name];
    // Without following a link, so that a linked SKILL.md is reported instead of read. Once a
    // folder has a skill file, nothing below it is searched; without one, only a nested root goes
    // deeper, up to maxDepth names. In other roots such a folder is passed over silently.
    const file = await reader.lstat(join(folder.abs, SKILL_FILE));
    if (file?.kind === 'file') yield { folder, names, file };
    else if (file?.kind === 'symlink') reader.skip(file.abs, 'symlink');
    else if (root.nested && names.length < hostReadLimits.maxDepth)
      yield* findSkillFolders(reader, root, folder.abs, names);
    else if (root.nested) reader.skip(folder.abs, 'too_deep');
  }
}

/**
 * The hyphen matters: "vextal-notes" is ours, "vextalia" is not.
 */
function isOwnSkillFolder(name: string): boolean {
  return name === 'vextal' || name.startsWith('vextal-');
}

/** A skill with bad front matter is an item all the same, with its issues. */
async function readSkill(reader: HostReader, root: SkillRoot, { folder, names, file }: SkillFolder): Promise<void> {
  const read = await reader.readText(file, hostReadLimits.skillFileBytes);
  // The item is dropped without a record here.
  if (!read) return;
  const frontMatter = splitFrontMatter(read.text);
  const issues = validateSkillFrontmatter(frontMatter.data, folder.name, frontMatter);
  // A missing or empty name falls back to that of the folder, so each item has a title to go by.
  const name = firstFilled(frontMatter.data?.name) ?? folder.name;
  reader.addItem({
    item_key: `${root.owner}:skill:${root.id}/${names.join('/')}`,
    title: name,
    body: read.text,
    abs: file.abs,
    scope: root.scope === 'project' ? 'in_root' : 'unscoped',
    updated_at: read.mtime,
    skill: {
      // It becomes the title and the path of the skill's document.
      name: secretFreeTitle(name).text,
      description: firstFilled(frontMatter.data?.description) ?? '',
      folder: names.join('/'),
      locationId: root.id,
      locationScope: root.scope,
      valid: issues.length === 0,
      // They quote the front matter, and are stored and shown.
      issues: issues.map((issue) => ({ ...issue, message: secretFreeTitle(issue.message).text })),
      ...(await readSkillResources(reader, folder.abs, names.length)),
      places: [{ rootId: root.id, path: await realpathOrResolved(folder.abs) }],
      availability: skillAvailability([root.id]),
    },
  });
}

/**
 * Gives a list so that flatMap drops items without a skill. The copy is shallow: its places are
 * the same array as the item's.
 */
function asCopy({ item_key, displayPath, content_hash, skill }: HostItem): SkillCopy[] {
  return skill ? [{ ...skill, item_key, displayPath, content_hash }] : [];
}

/** The drive is asked by what the link says. By its own path, each link to a silent one would hold a thread. */
async function endOf(link: string): Promise<string> {
  // Relative links count from the folder that holds them: "../../.agents/skills/notes" in
  // .claude/skills leads to .agents/skills/notes in the home folder.
  const target = resolve(dirname(link), await readlink(link).catch(() => ''));
  // If the drive answers, the whole chain of links is followed to its real end. Otherwise the
  // first target is used as it is written, and the link can still match a known place by its path.
  return (await driveAnswers(target)) ? realpathOrResolved(link) : target;
}
