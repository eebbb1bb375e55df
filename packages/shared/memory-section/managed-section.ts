/**
 * Our section in AGENTS.md, and in CLAUDE.md that of earlier versions, on byte text. A start marker counts only as a whole
 * line, a section begins at the last one before its end, and what a person wrote into it is moved out rather than lost. A
 * merge conflict about nothing but our own lines goes with them.
 */
import { linesOf, splitMark, toByteText } from './byte-text.ts';
import { saysTheSame, withoutIndex } from './index-body.ts';
import { conflictMarker, settleConflicts } from './merge-conflicts.ts';

export const START_MARKER = '<!-- vextal:shared-memory:start v1 -->';
export const END_MARKER = '<!-- vextal:shared-memory:end -->';

/** Where earlier versions had the index for Claude Code, with an import in CLAUDE.md that led there. */
export const FORMER_INDEX_FILE = '.vextal/agent-memory.md';
export const FORMER_IMPORT = `@${FORMER_INDEX_FILE}`;
const IMPORTS = new RegExp(`(?<!\\S)${RegExp.escape(FORMER_IMPORT)}(?!\\S)`, 'g');

/** Some formatters take it for a part of the list above, and append it to the last line of that. */
const END_WITHIN = new RegExp(`(?<!\\S)${END_MARKER}(?:[ \\t]*$|(?=\\s))`, 'm');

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
  /** A formatter moved a marker, or a person quotes one: it is a section only with something of ours in it. */
  isMoved: boolean;
}

export function hasManagedSection(text: string): boolean {
  return findSections(splitMark(text)[1]).length > 0;
}

/** What a tool has copied from AGENTS.md is another section. */
export function hasFormerImport(text: string): boolean {
  return findSections(splitMark(text)[1]).some(({ lines }) => lines.join('').includes(FORMER_IMPORT));
}

/** Whether nobody but us has a line in it. */
export function isOursAlone(text: string): boolean {
  return stripManagedSections(text).trim() === '';
}

/** Puts the section in place of the first one, or at the end. Any others go. One that says the same stays. */
export function upsertManagedSection(text: string, section: string): string {
  const [mark, found] = splitMark(text);
  const body = withoutOwnConflicts(found);
  const sections = findSections(body);
  const first = sections.find(({ closed }) => closed);
  const next = toByteText(section);
  if (first && sections.length === 1 && saysTheSame(body.slice(first.from, first.to), next)) return mark + body;
  const rest = strip(body, sections, first && { section: first, text: next });
  if (first) return mark + rest;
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
  const isEdge = (line: string) => isMarker(line, START_MARKER) || isMarker(line, END_MARKER);
  const mayGo = (lines: string[]) =>
    lines.some(isEdge) && isBlank(withoutOurs(lines.filter((line) => !isEdge(line)).join('')));
  return settleConflicts(linesOf(text), mayGo).join('');
}

function strip(text: string, sections: Section[], replaced?: { section: Section; text: string }): string {
  let kept = '';
  let at = 0;
  for (const section of sections) {
    const { from, to } = section;
    const theirs = writtenByHand(section);
    if (section === replaced?.section) {
      kept += text.slice(at, from) + replaced.text + (theirs && `\n${theirs.replace(/\r?\n$/, '')}`);
      at = to;
    } else {
      // The empty line above came with the section.
      kept += text.slice(at, text.endsWith('\n\n', from) ? from - 1 : from) + theirs;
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
  const begin = (to: number, isRest: boolean, isMoved = false) => {
    open = { from: at, to, closed: false, lines: [], isRest, isMoved };
    sections.push(open);
  };
  for (const line of linesOf(text)) {
    const end = open && END_WITHIN.exec(line);
    if (isMarker(line, START_MARKER)) {
      begin(at + line.replace(/\r?\n$/, '').length, false, !line.startsWith(START_MARKER));
    } else if (open && end) {
      open.lines.push(line.slice(0, end.index));
      open.isMoved ||= line.trimEnd() !== END_MARKER;
      Object.assign(open, { to: at + end.index + end[0].length, closed: true });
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
  return sections.filter((section) =>
    section.isMoved ? section.closed && hasOurs(section.lines.join('')) : section.closed || !section.isRest,
  );
}

function isMarker(line: string, marker: string): boolean {
  return line.trim() === marker;
}

/** A section with nothing of ours in it is of a form that we do not know, and is replaced whole. */
function writtenByHand({ closed, lines, isRest }: Section): string {
  const text = lines.join('');
  const theirs = withoutOurs(text);
  if (!closed || (theirs === text && !isRest)) return '';
  const settled = settleConflicts(linesOf(theirs), (between) => between.every(isBlank));
  return settled.filter((line) => !isBlank(line)).join('');
}

function withoutOurs(text: string): string {
  return withoutIndex(text.replace(IMPORTS, ''));
}

function hasOurs(text: string): boolean {
  return withoutOurs(text) !== text;
}

function isBlank(text: string): boolean {
  return text.trim() === '';
}
