/**
 * Our section in AGENTS.md and CLAUDE.md, on byte text. A marker counts only as a whole line, a section begins at the
 * last start line before its end line, and what a person wrote into it is moved out rather than lost. A merge conflict
 * about nothing but our own lines goes with them.
 */
import { isIndexLine } from '../shared-index/index-body.ts';
import { END_MARKER, START_MARKER } from '../shared-index/targets.ts';
import { linesOf, splitMark, toByteText } from './file-text.ts';
import { saysTheSame, unwrappedLinesOf, wordsOf } from './formatted-text.ts';
import { conflictMarker, settleConflicts } from './merge-conflicts.ts';
import { CLAUDE_INDEX_FILE } from './owned-files.ts';

const CLAUDE_IMPORT = `@${CLAUDE_INDEX_FILE}`;
export const CLAUDE_IMPORT_SECTION = [START_MARKER, CLAUDE_IMPORT, END_MARKER].join('\n');

interface Section {
  from: number;
  /** Before the ending of its last line. */
  to: number;
  /** Else it is a start line alone. */
  closed: boolean;
  /** Between its start and its end line. */
  lines: string[];
  /** A conflict cut it: this is what one of the further sides has of the section that began above. */
  isRest: boolean;
}

export function hasManagedSection(text: string): boolean {
  return findSections(splitMark(text)[1]).length > 0;
}

/** Whether nobody but us has a line in it. */
export function isOursAlone(text: string): boolean {
  return stripManagedSections(text).trim() === '';
}

/** Puts the section in place of the first one, unless that says the same, or at the end. Any others go. */
export function upsertManagedSection(text: string, section: string): string {
  const [mark, found] = splitMark(text);
  const body = withoutOwnConflicts(found);
  const sections = findSections(body);
  const first = sections.find(({ closed }) => closed);
  const next = toByteText(section);
  if (first) {
    const present = body.slice(first.from, first.to);
    return mark + strip(body, sections, { section: first, text: saysTheSame(present, next) ? present : next });
  }
  const rest = strip(body, sections);
  const gap = rest && (rest.endsWith('\n') ? '\n' : '\n\n');
  return `${mark}${rest}${gap}${next}\n`;
}

export function stripManagedSections(text: string): string {
  const [mark, found] = splitMark(text);
  const body = withoutOwnConflicts(found);
  const rest = strip(body, findSections(body));
  return rest === found ? text : rest && mark + rest;
}

/** Of the conflicts that hold a whole section, or its beginning or end. Those within one are left to `writtenByHand`. */
function withoutOwnConflicts(text: string): string {
  if (!text.includes('<<<<<<<')) return text;
  const isEdge = (words: string) => words === START_MARKER || words === END_MARKER;
  const mayGo = (words: string[]) => words.some(isEdge) && words.every((each) => isEdge(each) || isOurs(each));
  return settleConflicts(unwrappedLinesOf(text), mayGo).join('');
}

function strip(text: string, sections: Section[], replaced?: { section: Section; text: string }): string {
  let kept = '';
  let at = 0;
  for (const section of sections) {
    const { from, to } = section;
    const theirs = writtenByHand(section);
    kept += text.slice(at, from);
    if (section === replaced?.section) {
      kept += replaced.text + (theirs && `\n${theirs.replace(/\r?\n$/, '')}`);
      at = to;
    } else {
      // The empty line above came with the section.
      if (kept.endsWith('\n\n')) kept = kept.slice(0, -1);
      kept += theirs;
      at = to + (/^\r?\n/.exec(text.slice(to, to + 2))?.[0].length ?? 0);
    }
  }
  return kept + text.slice(at);
}

function findSections(text: string): Section[] {
  const sections: Section[] = [];
  if (!text.includes(START_MARKER)) return sections;
  let open: Section | undefined;
  let isCut = false;
  let at = 0;
  const begin = (to: number, isRest: boolean) => {
    open = { from: at, to, closed: false, lines: [], isRest };
    sections.push(open);
  };
  for (const line of linesOf(text)) {
    const to = at + line.replace(/\r?\n$/, '').length;
    if (isMarker(line, START_MARKER)) {
      begin(to, false);
      // Some formatters take the end for a part of the list above it.
    } else if (open && isMarker(line.trimStart(), END_MARKER)) {
      Object.assign(open, { to, closed: true });
      open = undefined;
    } else {
      open?.lines.push(line);
    }
    at += line.length;

    const marker = conflictMarker(line);
    if (marker && open?.isRest) open = undefined;
    if (marker === '<<<<<<<') isCut = open !== undefined;
    else if (marker === '>>>>>>>') isCut = false;
    else if (marker && isCut && !open) begin(at, true);
  }
  return sections.filter(({ closed, isRest }) => closed || !isRest);
}

function isMarker(line: string, marker: string): boolean {
  return line.startsWith(marker) && wordsOf(line) === marker;
}

/** A section with none of our lines in it is of a form that we do not know, and is replaced whole. */
function writtenByHand({ closed, lines: found, isRest }: Section): string {
  const lines = unwrappedLinesOf(found.join(''));
  if (!closed || !(isRest || lines.map(wordsOf).some((words) => words !== '' && isOurs(words)))) return '';
  const settled = settleConflicts(lines, (words) => words.every(isOurs));
  return settled.filter((line) => !isOurs(wordsOf(line))).join('');
}

function isOurs(words: string): boolean {
  return words === CLAUDE_IMPORT || isIndexLine(words);
}
