/** Keeps files that are ours alone out of Git by a block in the repository's exclude file, which is never committed. */
import { linesOf, toByteText } from '@tarrowind/shared/memory-section/byte-text.ts';
import { type EditOutcome, editFile } from './edit-file.ts';
import { probeDeliveryPath } from './file-text.ts';
import { mayExcept } from './git-exceptions.ts';
import type { ExcludeLocation } from './git-queries.ts';
import { AGENTS_FILE, IGNORE_FILES, OWNED_PATHS } from './owned-files.ts';

const FIRST_LINE = '# vextal:shared-memory:start v1 (generated Feryl index files)';
const LAST_LINE = '# vextal:shared-memory:end';

/** What the block may list. */
export const IGNORED_PATHS = [...OWNED_PATHS, ...IGNORE_FILES, AGENTS_FILE];

/** Takes paths out of the block and puts others in. The patterns of another workspace in the same repository stay. */
export function updateExcludeBlock(
  { file, prefix }: ExcludeLocation,
  { removed = [], added = [] }: { removed?: string[]; added?: string[] },
): Promise<EditOutcome> {
  const gone = new Set(removed.map((path) => patternOf(prefix, path)));
  return editFile(file, (current) => {
    const next = withPatterns(current ?? '', (listed) => [
      ...listed.filter((pattern) => !gone.has(pattern)),
      ...added.map((path) => patternOf(prefix, path)),
    ]);
    return next === (current ?? '') ? current : next;
  });
}

/** The prefixes of the workspaces for which an exclude file lists a path. */
export async function prefixesOf(file: string, path: string): Promise<string[]> {
  const found = await probeDeliveryPath(file);
  const listed = found.kind === 'file' ? findBlock(found.text).listed : [];
  const places = listed.map((pattern) => Buffer.from(pattern, 'latin1').toString().replace(/\\(.)/g, '$1'));
  return places.flatMap((place) => (place.endsWith(`/${path}`) ? place.slice(1, -path.length) : []));
}

function patternOf(prefix: string, path: string): string {
  return toByteText(`/${prefix}${path}`.replace(/[\\*?[\]]/g, '\\$&'));
}

function findBlock(text: string) {
  const lines = linesOf(text);
  const first = lines.findIndex((line) => line.trimEnd() === FIRST_LINE);
  const last = lines.findIndex((line, at) => at > first && line.trimEnd() === LAST_LINE);
  const inside = first >= 0 && last > first ? lines.slice(first + 1, last) : [];
  return { lines, first, last, inside, listed: inside.filter(isOurPattern).map((line) => line.trimEnd()) };
}

function withPatterns(text: string, choose: (listed: string[]) => string[]): string {
  const { lines, first, last, inside, listed } = findBlock(text);
  const patterns = [...new Set(choose(listed))].sort();
  const block = patterns.length > 0 ? `${[FIRST_LINE, ...patterns, LAST_LINE].join('\n')}\n` : '';
  if (first < 0) return text + (block && text && !text.endsWith('\n') ? '\n' : '') + block;
  const before = lines.slice(0, first);
  const after = [...inside.filter((line) => !isOurPattern(line)), ...lines.slice(Math.max(first, last) + 1)];
  // The last line that fits decides, so the block moves behind an exception that a person has added since.
  const isOutranked = after.some((line) => patterns.some((pattern) => mayExcept(line, pattern)));
  return isOutranked
    ? withPatterns([...before, ...after].join(''), () => patterns)
    : [...before, block, ...after].join('');
}

function isOurPattern(line: string): boolean {
  return line.startsWith('/') && IGNORED_PATHS.some((path) => line.trimEnd().endsWith(`/${path}`));
}
