/** Which of a task's saved files are listed, and what is said of them. */
import type { SavedFileCheck, SavedFileView } from '@tarrowind/shared/agent/views/run-status.ts';
import { rowOf } from '../../../../windows/copy/row-of.ts';
import { dotted } from '../../workspace/runtime-labels.ts';

/**
 * The sentence in fileNotes spells out the same 64 by hand, so the two have to change together.
 */
const MAX_LISTED = 64;
const ORIGINS = { edit: 'Saved by an edit', command: 'Changed by a command' };

export function listedFiles(files: readonly SavedFileView[]): SavedFileView[] {
  // Both separators split the path, and whole segments are compared: a\..\b is refused, while
  // a..b/..c passes because neither segment is exactly two dots. An empty or rooted path is
  // refused too.
  const staysInside = ({ path }: SavedFileView) => path && !path.startsWith('/') && !path.split(/[/\\]/).includes('..');
  // The filter comes first, so that refused paths do not use up places in the list.
  return files.filter(staysInside).slice(0, MAX_LISTED);
}

export function filesTitle(files: readonly SavedFileView[]): string {
  const withheld = files.filter((file) => file.withheld).length;
  // Counts the listed files, not the omitted ones. With two files, one of them withheld, it reads
  // "Files this task saved · 2 · 1 withheld"; with none withheld the last part is absent.
  return dotted('Files this task saved', `${files.length}`, withheld > 0 && `${withheld} withheld`);
}

export function fileFacts({ bytes, operation }: SavedFileView): string {
  return dotted(sizeText(bytes), rowOf(ORIGINS, operation));
}

export function fileNotes(files: readonly SavedFileView[], omitted: number, folder: string | undefined): string[] {
  const inFolder = folder ? 'Paths are inside this task’s separate coding folder. ' : '';
  // Each entry is a sentence or false, and the filter at the end keeps the sentences in this
  // order.
  return [
    omitted > 0 &&
      `${omitted} earlier ${omitted === 1 ? 'file is' : 'files are'} not listed. Only the latest 64 are kept.`,
    files.some((file) => file.withheld) &&
      'Withheld: the name looks like a secret or credential file, so another device can never read it.',
    files.length > 0 && `${inFolder}A file changed or removed since the task saved it is still listed here.`,
  ].filter((note) => note !== false);
}

/** Names one saving of a file: when the task saves it again, an earlier check says nothing of it. */
export function versionOf({ name, sha256, bytes }: SavedFileView): string {
  // The hash is optional. Without one the word "undefined" stands in its place, and the size alone
  // tells two savings of the same name apart.
  return `${name} ${sha256} ${bytes}`;
}

/** @param files as they were listed when the check was asked for */
export function changedVersions(files: readonly SavedFileView[], checks: readonly SavedFileCheck[]): string[] {
  // Only the state 'changed' counts; a check with another state leaves its file unmarked.
  const changed = checks.filter(({ state }) => state === 'changed').map(({ name }) => name);
  return files.filter(({ name }) => changed.includes(name)).map(versionOf);
}

export function fullPath(folder: string, path: string): string {
  // A backslash is used only if the folder has one and no slash. C:\work\ gives C:\work\src\a.ts,
  // but in /work/a\b the backslash is part of a name and the slash stays.
  const separator = folder.includes('\\') && !folder.includes('/') ? '\\' : '/';
  // Trailing separators go before one is added. For the root folder / that leaves an empty string,
  // and the join still gives /src/a.ts.
  return `${folder.replace(/[/\\]+$/, '')}${separator}${path.replaceAll('/', separator)}`;
}

export function mayReveal({ name, withheld }: SavedFileView): boolean {
  // The name must be exactly file- and sixteen lowercase hex digits; file-1 gets no reveal button.
  return !withheld && /^file-[0-9a-f]{16}$/.test(name);
}

/** @param platform as the browser names it */
export function revealLabel(platform: string): string {
  if (platform.startsWith('Win')) return 'Show in File Explorer';
  // Whatever is neither Windows nor Linux gets the Finder wording.
  return platform.startsWith('Linux') ? 'Show in folder' : 'Reveal in Finder';
}

function sizeText(bytes: number): string {
  // Also catches NaN and infinity, which are not integers.
  if (!Number.isInteger(bytes) || bytes < 0) return 'Size unknown';
  if (bytes < 1_000) return bytes === 1 ? '1 byte' : `${bytes} bytes`;
  // The unit is chosen before rounding, in steps of a thousand, so 999,999 bytes read 1000.0 KB
  // and one byte more reads 1.0 MB.
  return bytes < 1_000_000 ? `${(bytes / 1_000).toFixed(1)} KB` : `${(bytes / 1_000_000).toFixed(1)} MB`;
}
