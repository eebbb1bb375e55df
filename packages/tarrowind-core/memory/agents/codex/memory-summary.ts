/** Codex's memory_summary.md: general sections, and under "What's in memory" one for each repository. */
import { looksAbsolutePath } from '../../host-files/display-paths.ts';
import { headingOf, linesOf } from '../../host-files/markdown-text.ts';
import { withoutTrailing } from '../../host-files/text-identity.ts';

export interface SummarySection {
  heading: string;
  body: string;
  /** None for a general section. It has no paths where the heading calls it by a name. */
  repository: { paths: string[]; older: boolean } | undefined;
}

export function parseMemorySummary(text: string): SummarySection[] {
  const sections: SummarySection[] = [];
  let open: SummarySection | undefined;
  let inRepositories = false;
  let older = false;
  const begin = (heading: string, repository?: SummarySection['repository']) => {
    const section = { heading, body: '', repository };
    sections.push(section);
    return section;
  };

  for (const line of linesOf(text.replace(/^\uFEFF/, ''))) {
    const { level = 0, text: heading = '' } = headingOf(line) ?? {};
    if (level === 1 || level === 2) {
      older = false;
      inRepositories = level === 2 && /^what'?s in memory$/i.test(heading);
      open = level === 2 && !inRepositories ? begin(heading) : undefined;
    } else if (inRepositories && (level === 3 || (level === 4 && older))) {
      if (level === 3) older = /^older memory topics$/i.test(heading);
      const paths = looksAbsolutePath(heading) ? heading.split(/ \+ (?=[~/])/) : [];
      open = begin(heading, { paths: paths.map((path) => withoutTrailing(path, '/\\')), older });
    } else if (open) {
      open.body += `${line}\n`;
    }
  }
  return sections.map((section) => ({ ...section, body: section.body.trim() })).filter(({ body }) => body);
}
