import { join, resolve } from 'node:path';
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

/** Stands in place of a skill's folder, or of a whole root. */
interface SkillLink {
  reader: HostReader;
  root: SkillRoot;
  path: string;
}

export async function readSkills(home: string, workspaceRoot: string): Promise<SkillReadResult> {
  const workspace = resolve(workspaceRoot);
  const readers: HostReader[] = [];
  const locations: SkillLocation[] = [];
  const links: SkillLink[] = [];
  const linkedRoots: SkillLink[] = [];
  /** Where the roots that are no links really are, by id. */
  const realRoots = new Map<string, string>();
  const { skillFoldersPerHost } = hostReadLimits;

  for (const [owner, roots] of Map.groupBy(skillRoots, (root) => root.owner)) {
    const reader = new HostReader(owner, 'skill', home, workspace);
    readers.push(reader);
    let folders = 0;
    for (const root of roots) {
      const { id, scope, unverified = false } = root;
      const path = join(scope === 'project' ? workspace : home, root.path);
      const entry = await reader.lstat(path);
      if (entry?.kind === 'symlink') linkedRoots.push({ reader, root, path });
      const exists = entry?.kind === 'dir' && (scope === 'user' || (await isOwn(reader, path)));
      if (exists) realRoots.set(id, await realpathOrResolved(path));
      const before = reader.items.length;
      for await (const skill of exists ? findSkillFolders(reader, root, path, [], links) : []) {
        if (++folders <= skillFoldersPerHost) await readSkill(reader, root, skill);
        else reader.skip(skill.folder.abs, 'file_cap', `>${skillFoldersPerHost} skill folders`);
      }
      const skills = reader.items.length - before;
      locations.push({ id, scope, displayPath: reader.display(path), exists, skills, unverified });
    }
  }

  const plugins = await readPluginSkills(home);
  const items = readers.flatMap((reader) => reader.items);
  const copies = items.flatMap(asCopy);
  // In this order, for the root that another leads to may hold links, too.
  await followLinks([...links, ...linkedRoots], copies, realRoots);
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

async function isOwn(reader: HostReader, folder: string): Promise<boolean> {
  const isInside = await reader.liesInWorkspace(folder);
  if (!isInside) reader.skip(folder, 'symlink', 'to outside the project');
  return isInside;
}

async function* findSkillFolders(
  reader: HostReader,
  root: SkillRoot,
  parent: string,
  above: string[],
  links: SkillLink[],
): AsyncGenerator<SkillFolder> {
  for (const folder of await reader.list(parent)) {
    if (folder.kind === 'symlink') links.push({ reader, root, path: folder.abs });
    if (folder.kind !== 'dir') continue;
    if (isOwnSkillFolder(folder.name)) {
      reader.skip(folder.abs, 'excluded', 'Vextal skill');
      continue;
    }
    const names = [...above, folder.name];
    const file = await reader.lstat(join(folder.abs, SKILL_FILE));
    if (file?.kind === 'file') yield { folder, names, file };
    else if (file?.kind === 'symlink') reader.skip(file.abs, 'symlink');
    else if (root.nested && names.length < hostReadLimits.maxDepth)
      yield* findSkillFolders(reader, root, folder.abs, names, links);
    else if (root.nested) reader.skip(folder.abs, 'too_deep');
  }
}

function isOwnSkillFolder(name: string): boolean {
  return name === 'vextal' || name.startsWith('vextal-');
}

/** A skill with bad front matter is an item all the same, with its issues. */
async function readSkill(reader: HostReader, root: SkillRoot, { folder, names, file }: SkillFolder): Promise<void> {
  const read = await reader.readText(file, hostReadLimits.skillFileBytes);
  if (!read) return;
  const frontMatter = splitFrontMatter(read.text);
  const issues = validateSkillFrontmatter(frontMatter.data, folder.name, frontMatter);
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
      availability: skillAvailability([root.id]),
    },
  });
}

function asCopy({ item_key, displayPath, content_hash, skill }: HostItem): SkillCopy[] {
  if (!skill) return [];
  const { locationId, folder, name } = skill;
  return [{ item_key, displayPath, locationId, folder, rootIds: [locationId], name, content_hash }];
}

/** An agent also loads a skill to which its root has a link, or is one to the skill's root. Nothing is read by a link. */
async function followLinks(links: SkillLink[], copies: SkillCopy[], realRoots: Map<string, string>): Promise<void> {
  for (const { reader, root, path } of links) {
    const target = (await driveAnswers(path)) ? await realpathOrResolved(path) : path;
    const reached = copies.filter(({ locationId, folder, rootIds }) =>
      realRoots.has(root.id)
        ? join(realRoots.get(locationId) as string, folder) === target
        : rootIds.some((id) => realRoots.get(id) === target),
    );
    for (const { rootIds } of reached) rootIds.push(root.id);
    if (reached.length === 0) reader.skip(path, 'symlink');
  }
}
