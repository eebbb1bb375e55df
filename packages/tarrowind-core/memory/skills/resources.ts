/*
 * Walks a skill's folder through the host reader and describes the files it finds by relative
 * name, size and hash, up to a limit per skill.
 */
import type { SkillResource } from '@tarrowind/shared/app-records/agent-files.ts';
import { posixRelative } from '@tarrowind/shared/files/paths.ts';
import type { SkillInfo } from '../host-files/host-items.ts';
import { type HostReader, hostReadLimits } from '../host-files/host-reader.ts';

export const SKILL_FILE = 'SKILL.md';

/** The files beside the SKILL.md of a folder that lies so many levels down in its root. */
export async function readSkillResources(
  reader: HostReader,
  folder: string,
  level: number,
): Promise<Pick<SkillInfo, 'resources' | 'resourcesTruncated'>> {
  const { maxDepth, resourcesPerSkill, resourceHashBytes } = hostReadLimits;
  // The level is taken off the depth limit: a limit of 6 at level 2 leaves 4. At least one level
  // remains, however deep the folder lies.
  const files = await reader.walk(folder, (_, path) => path !== SKILL_FILE, {
    maxDepth: Math.max(1, maxDepth - level),
  });
  const resources: SkillResource[] = [];
  for (const file of files.slice(0, resourcesPerSkill)) {
    const sha256 = await reader.sha256File(file, resourceHashBytes);
    resources.push({ name: posixRelative(folder, file.abs), size: file.size, sha256 });
  }
  // Compares the full walk, so a folder with exactly the limit does not count as truncated.
  return { resources, resourcesTruncated: files.length > resourcesPerSkill };
}
