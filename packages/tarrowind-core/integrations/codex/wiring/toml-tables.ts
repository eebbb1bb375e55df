/**
 * Reads as much of TOML, line by line, as the early installer wrote. A library would understand more, but could not
 * take tables out of a file and leave the user's own lines as they are.
 */
import { parseJson } from '@tarrowind/shared/json.ts';

export interface TomlTable {
  name: string;
  /** The line of its header. */
  start: number;
  /** The first line that is no longer its own. */
  end: number;
}

const HEADER = /^\[(?!\[)((?:[^\]"']|"(?:[^"\\]|\\.)*"|'[^']*')*)\]\s*(?:#.*)?$/;
/** An element of a list of tables is never ours, but it ends the table before it. */
const LIST_HEADER = /^\[\[.*\]\]\s*(?:#.*)?$/;
/** The four kinds of string, closed or not, and comments, in which a quote begins none. */
const STRING_OR_COMMENT =
  /"""(?:[^\\]|\\.)*?(?:"{3,5}|\\?$)|'{3}.*?(?:'{3,5}|$)|"(?:[^"\\\n]|\\[^\n])*"?|'[^'\n]*'?|#[^\n]*/gs;

/** The same lines, without the text of strings that span several: what looks like a header in there is none. */
function withoutLongStrings(lines: readonly string[]): string[] {
  return lines
    .join('\n')
    .replace(STRING_OR_COMMENT, (found) => (found.includes('\n') ? found.replace(/[^\n]+/g, '""') : found))
    .split('\n');
}

export function splitTomlTables(lines: readonly string[]): TomlTable[] {
  const tables: TomlTable[] = [];
  let open: TomlTable | undefined;
  for (const [index, line] of withoutLongStrings(lines).entries()) {
    const name = HEADER.exec(line.trim())?.[1]?.trim();
    if (name === undefined && !LIST_HEADER.test(line.trim())) continue;
    if (open) open.end = index;
    open = name === undefined ? undefined : { name, start: index, end: lines.length };
    if (open) tables.push(open);
  }
  return tables;
}

/** Where a line's comment begins, or -1. */
export function tomlCommentStart(line: string): number {
  let depth = 0;
  let inString = false;
  for (let at = 0; at < line.length; at++) {
    const character = line[at];
    if (character === '"') inString = !inString;
    else if (inString) at += character === '\\' ? 1 : 0;
    else if (character === '[') depth++;
    else if (character === ']') depth = Math.max(depth - 1, 0);
    else if (character === '#' && depth === 0) return at;
  }
  return -1;
}

export function isBlankOrComment(line: string): boolean {
  return /^\s*(?:#|$)/.test(line);
}

/** The text of each value by its key; undefined if the table holds anything but plain assignments of one line. */
export function readTomlTableKeys(lines: readonly string[], table: TomlTable): Map<string, string> | undefined {
  const keys = new Map<string, string>();
  for (const line of lines.slice(table.start + 1, table.end)) {
    if (isBlankOrComment(line)) continue;
    const comment = tomlCommentStart(line);
    const [, key, value] = /^\s*(\w+)\s*=(.*)$/.exec(comment < 0 ? line : line.slice(0, comment)) ?? [];
    if (!key || !value || keys.has(key)) return undefined;
    keys.set(key, value.trim());
  }
  return keys;
}

export function readTomlBasicString(value = ''): string | undefined {
  const decoded = parseJson(value);
  return typeof decoded === 'string' ? decoded : undefined;
}

export function readTomlSingleStringArray(value = ''): string | undefined {
  return readTomlBasicString(/^\[(.*)\]$/.exec(value)?.[1]);
}
