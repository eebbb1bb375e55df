import { sortWithRests } from '@tarrowind/shared/async/rest.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import { listInside } from './open-inside.ts';
import { LINKED_PROJECT_PATH, projectPath } from './project-path.ts';
import { isExcludedProjectName } from './visible-names.ts';

const MAX_ENTRIES = 100;

export interface DirectoryListing {
  directory: string;
  entries: { name: string; kind: 'directory' | 'file' }[];
  truncated: boolean;
}

/** The first visible files and folders of a project's folder; "." is the project's root. */
export async function listProjectDirectory(projectRoot: string, directory: string): Promise<DirectoryListing> {
  const { root, path } = await projectPath(projectRoot, directory, true);
  const visible = (await listInside(root, path, LINKED_PROJECT_PATH)).filter(
    (entry) => (entry.isFile() || entry.isDirectory()) && !isExcludedProjectName(entry.name),
  );
  const sorted = await sortWithRests(visible, (a, b) => compareTexts(a.name, b.name));
  return {
    directory,
    entries: sorted
      .slice(0, MAX_ENTRIES)
      .map((entry) => ({ name: entry.name, kind: entry.isDirectory() ? 'directory' : 'file' })),
    truncated: sorted.length > MAX_ENTRIES,
  };
}
