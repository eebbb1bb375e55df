/** Codex's MEMORY.md: what it learned, grouped by task, each group with the folders that it applies to. */
import { mapWithRests, restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { looksAbsolutePath } from '../../host-files/display-paths.ts';
import { headingOf, linesOf } from '../../host-files/markdown-text.ts';
import { withoutTrailing } from '../../host-files/text-identity.ts';

const APPLIES_TO = /^\s*applies_to:/i;
const BOOKKEEPING = /^(rollout_summary_files|keywords)$/i;
const DEEPEST_REMARK = 8;

export interface TaskGroup {
  title: string;
  body: string;
  /** Absolute; none when the group names no folder. */
  paths: string[];
  /** What names them, as it stands: a folder may be called "Research and Development (old)". */
  cwd: string;
}

/** It holds the work in all repositories, so there may be megabytes of it. */
export async function parseTaskGroups(text: string): Promise<TaskGroup[]> {
  const groups: { title: string; lines: string[]; appliesTo?: string }[] = [];
  let isBookkeeping = false;
  for (const line of linesOf(text.replace(/^\uFEFF/, ''))) {
    await restWhenDue();
    const title = /^#\s+Task Group:(.*)/.exec(line)?.[1]?.trim();
    if (title) groups.push({ title, lines: [] });
    const group = groups.at(-1);
    if (!group) continue;
    const heading = headingOf(line);
    if (heading) isBookkeeping = heading.level === 3 && BOOKKEEPING.test(heading.text);
    if (APPLIES_TO.test(line)) group.appliesTo ??= line;
    else if (!isBookkeeping) group.lines.push(line);
  }
  return mapWithRests(groups, ({ title, lines, appliesTo = '' }) => ({
    title,
    body: lines
      .join('\n')
      .replace(/\n{3,}/g, '\n\n')
      .trim(),
    paths: parseAppliesTo(appliesTo),
    cwd: /\bcwd=([^;]*)/.exec(appliesTo)?.[1]?.trim() ?? '',
  }));
}

/** @example parseAppliesTo('applies_to: cwd=/a/b (main), /c/d; reuse_rule=…') // ['/a/b', '/c/d'] */
export function parseAppliesTo(line: string): string[] {
  const value = /(?:^|[\s;])cwd=(.*)/.exec(line.replace(APPLIES_TO, ''))?.[1] ?? '';
  return withoutRemarks(upToSemicolon(value))
    .split(/\sand\s|,/)
    .map((part) => withoutTrailing(part.trim().replace(/^["'`]|["'`]$/g, ''), '/\\'))
    .filter(looksAbsolutePath);
}

/** One inside parentheses ends nothing. */
function upToSemicolon(text: string): string {
  let depth = 0;
  for (const { 0: mark, index } of text.matchAll(/[();]/g)) {
    if (mark === ';' && depth === 0) return text.slice(0, index);
    if (mark !== ';') depth = Math.max(0, depth + (mark === '(' ? 1 : -1));
  }
  return text;
}

/** What stands before a slash is part of a name. */
function withoutRemarks(text: string): string {
  let rest = text;
  for (let round = 0; round < DEEPEST_REMARK; round++) rest = rest.replace(/\([^()]*\)(?![\\/])/g, ' ');
  return rest.replace(/(\([^()]*\)[\\/])|[()]/g, '$1');
}
