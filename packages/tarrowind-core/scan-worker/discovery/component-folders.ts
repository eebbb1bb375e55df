/** From a component to its folder, and from a path to its component. */
import type { ScanComponent } from '../records.ts';

export function componentDirectory({ path_pattern }: ScanComponent): string {
  return path_pattern === '**' ? '' : path_pattern.slice(0, -'/**'.length);
}

/**
 * The folders in which a component leaves the files to others. Only a root beside packages does: it is what they leave
 * over. An app without packages has its database's folder too.
 */
export function foldersOfOthers(component: ScanComponent, components: readonly ScanComponent[]): string[] {
  const folders = components.map(componentDirectory).filter(Boolean);
  const isRest = !componentDirectory(component) && folders.some((folder) => folder !== 'supabase');
  return isRest ? folders : [];
}

export function liesIn(path: string, folder: string): boolean {
  return folder === '' || path === folder || path.startsWith(`${folder}/`);
}

/** The slug of the innermost component that holds the path. */
export function componentForPath(path: string, components: readonly ScanComponent[]): string {
  const holders = components.filter((component) => liesIn(path, componentDirectory(component)));
  return holders.sort((a, b) => b.path_pattern.length - a.path_pattern.length)[0]?.slug ?? 'root';
}
