/** The little that the readers need to know of Markdown. */
import { lastComponent } from './display-paths.ts';
import { withoutTrailing } from './text-identity.ts';

export interface Heading {
  level: number;
  text: string;
}

export function isMarkdownName(name: string): boolean {
  return /\.md$/i.test(name);
}

export function linesOf(text: string): string[] {
  return text.split(/\r\n?|\n/);
}

/** The heading that a line is, with its text as written. */
export function headingOf(line: string): Heading | null {
  const level = /^#{1,6}(?=\s+\S)/.exec(line)?.[0].length;
  return level ? { level, text: line.slice(level).trim() } : null;
}

function* headingsIn(text: string): Generator<Heading> {
  for (const [line] of text.matchAll(/^#.*/gm)) {
    const heading = headingOf(line);
    if (heading) yield { level: heading.level, text: withoutTrailing(heading.text, '#').trim() };
  }
}

export function firstHeading(text: string, level = 1): string | null {
  return headingsIn(text).find((heading) => heading.level === level)?.text || null;
}

/** The headings of level 2 and 3. */
export function subHeadings(text: string): string[] {
  return [...headingsIn(text)].filter(({ level }) => level === 2 || level === 3).map((heading) => heading.text);
}

/** @example titleFromFileName('plans/fix_the-cache.plan.md') // 'fix the cache' */
export function titleFromFileName(path: string): string {
  const name = lastComponent(path);
  const words = name.replace(/\.(plan\.md|md|mdc|markdown)$/i, '').replace(/[_-]+/g, ' ');
  return words.trim() || name;
}

/** The first of the values that is a text and not blank, trimmed. */
export function firstFilled(...values: unknown[]): string | null {
  for (const value of values) if (typeof value === 'string' && value.trim()) return value.trim();
  return null;
}
