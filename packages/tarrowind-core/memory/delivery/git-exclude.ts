/** Keeps our rule files out of Git by a block in the repository's own exclude file, which is never committed. */
import { type EditOutcome, editFile } from './edit-file.ts';
import { linesOf, toByteText } from './file-text.ts';
import type { ExcludeLocation } from './git-queries.ts';
import { OWNED_PATHS } from './owned-files.ts';

const FIRST_LINE = '# vextal:shared-memory:start v1 (generated Feryl index files)';
const LAST_LINE = '# vextal:shared-memory:end';

/**
 * Lists these paths in the block, beside those listed already ("widen") or in their place ("narrow"). The patterns of
 * another workspace in the same repository always stay. In another worktree they are the same as ours, so none goes
 * while there are several.
 */
export function updateExcludeBlock(
  { file, prefix, shared }: ExcludeLocation,
  paths: string[],
  way: 'widen' | 'narrow',
): Promise<EditOutcome> {
  const patternOf = (path: string) => toByteText(`/${prefix}${path}`.replace(/[\\*?[\]]/g, '\\$&'));
  const replaced = new Set(way === 'narrow' && !shared ? OWNED_PATHS.map(patternOf) : []);
  return editFile(file, (current) => {
    const next = withPatterns(current ?? '', (listed) => [
      ...listed.filter((pattern) => !replaced.has(pattern)),
      ...paths.map(patternOf),
    ]);
    return next === (current ?? '') ? current : next;
  });
}

function withPatterns(text: string, choose: (listed: string[]) => string[]): string {
  const lines = linesOf(text);
  const first = lines.findIndex((line) => line.trimEnd() === FIRST_LINE);
  const last = lines.findIndex((line, at) => at > first && line.trimEnd() === LAST_LINE);
  const inside = first >= 0 && last > first ? lines.slice(first + 1, last) : [];

  const patterns = [...new Set(choose(inside.filter(isOurPattern).map((line) => line.trimEnd())))].sort();
  const block = patterns.length > 0 ? `${[FIRST_LINE, ...patterns, LAST_LINE].join('\n')}\n` : '';
  if (first < 0) return text + (block && text && !text.endsWith('\n') ? '\n' : '') + block;
  const theirs = inside.filter((line) => !isOurPattern(line));
  return [...lines.slice(0, first), block, ...theirs, ...lines.slice(Math.max(first, last) + 1)].join('');
}

function isOurPattern(line: string): boolean {
  return line.startsWith('/') && OWNED_PATHS.some((path) => line.trimEnd().endsWith(`/${path}`));
}
