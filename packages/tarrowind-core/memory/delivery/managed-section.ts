/**
 * Our section in AGENTS.md and CLAUDE.md, on byte text. A marker counts only as a whole line, a section begins at the
 * last start line before its end line, and what a person wrote into it is moved out rather than lost.
 */
import { isIndexLine } from '../shared-index/index-body.ts';
import { END_MARKER, START_MARKER } from '../shared-index/targets.ts';
import { linesOf, splitMark, toByteText, wordsOf } from './file-text.ts';
import { CLAUDE_INDEX_FILE } from './owned-files.ts';

const CLAUDE_IMPORT = `@${CLAUDE_INDEX_FILE}`;
export const CLAUDE_IMPORT_SECTION = [START_MARKER, CLAUDE_IMPORT, END_MARKER].join('\n');

interface Section {
  from: number;
  /** Before the ending of its last line. */
  to: number;
  /** Else it is a start line alone. */
  closed: boolean;
  /** The lines in it that a person wrote. */
  theirs: string;
}

export function hasManagedSection(text: string): boolean {
  return findSections(splitMark(text)[1]).length > 0;
}

/** Puts the section in place of the first one, or at the end. Any others go. */
export function upsertManagedSection(text: string, section: string): string {
  const [mark, body] = splitMark(text);
  const first = findSections(body).find(({ closed }) => closed);
  if (!first) {
    const rest = strip(body);
    const gap = rest && (rest.endsWith('\n') ? '\n' : '\n\n');
    return `${mark}${rest}${gap}${toByteText(section)}\n`;
  }
  const theirs = first.theirs && `\n${first.theirs.replace(/\r?\n$/, '')}`;
  return mark + strip(body.slice(0, first.from)) + toByteText(section) + theirs + strip(body.slice(first.to));
}

export function stripManagedSections(text: string): string {
  const [mark, body] = splitMark(text);
  const rest = strip(body);
  return rest === body ? text : rest && mark + rest;
}

function strip(text: string): string {
  let kept = '';
  let at = 0;
  for (const { from, to, theirs } of findSections(text)) {
    kept += text.slice(at, from);
    // The empty line above came with the section.
    if (kept.endsWith('\n\n')) kept = kept.slice(0, -1);
    kept += theirs;
    at = to + (/^\r?\n/.exec(text.slice(to, to + 2))?.[0].length ?? 0);
  }
  return kept + text.slice(at);
}

function findSections(text: string): Section[] {
  const sections: Section[] = [];
  if (!text.includes(START_MARKER)) return sections;
  let open: { section: Section; lines: string[] } | undefined;
  let at = 0;
  for (const line of linesOf(text)) {
    const to = at + line.replace(/\r?\n$/, '').length;
    if (isMarker(line, START_MARKER)) {
      open = { section: { from: at, to, closed: false, theirs: '' }, lines: [] };
      sections.push(open.section);
    } else if (open && isMarker(line, END_MARKER)) {
      Object.assign(open.section, { to, closed: true, theirs: writtenByHand(open.lines) });
      open = undefined;
    } else {
      open?.lines.push(line);
    }
    at += line.length;
  }
  return sections;
}

function isMarker(line: string, marker: string): boolean {
  return line.startsWith(marker) && wordsOf(line) === marker;
}

/** A section with none of our lines in it is of a form that we do not know, and is replaced whole. */
function writtenByHand(lines: string[]): string {
  const isOurs = (words: string) => words === CLAUDE_IMPORT || isIndexLine(words);
  if (!lines.map(wordsOf).some((words) => words !== '' && isOurs(words))) return '';
  return lines.filter((line) => !isOurs(wordsOf(line))).join('');
}
