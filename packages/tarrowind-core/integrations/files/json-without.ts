/** Takes our entries out of a JSON file that also holds the user's. */
import { isUtf8 } from 'node:buffer';
import { type JsonNode, parseJsonWithPositions } from './json-positions.ts';

/** The keys and list positions that lead from the top of a document to a value. */
export type JsonPath = readonly (string | number)[];

/**
 * The document without these values and without the objects and lists that they leave empty, indented by two spaces;
 * null when nothing is left. Every other value keeps its place and its spelling, where `JSON.parse` would round long
 * numbers and move keys that look like numbers to the front.
 */
export function withoutJsonEntries(bytes: Buffer, paths: readonly JsonPath[], label: string): Buffer | null {
  if (!isUtf8(bytes)) throw new Error(`${label} cannot be rewritten without risking unrelated content: invalid UTF-8`);
  const text = bytes.toString('utf8');

  function print(node: JsonNode, unwanted: readonly JsonPath[], indent: string): string | null {
    if (unwanted.some((path) => path.length === 0)) return null;
    const members = node.properties ?? node.items?.entries();
    if (!members) return text.slice(node.start, node.end);
    const inner = `${indent}  `;
    const lines: string[] = [];
    for (const [key, member] of members) {
      const below = unwanted.filter(([first]) => first === key).map((path) => path.slice(1));
      const value = print(member, below, inner);
      if (value !== null) lines.push(node.items ? inner + value : `${inner}${JSON.stringify(key)}: ${value}`);
    }
    const [opener, closer] = node.items ? ['[', ']'] : ['{', '}'];
    if (lines.length > 0) return `${opener}\n${lines.join(',\n')}\n${indent}${closer}`;
    return unwanted.length > 0 ? null : opener + closer;
  }

  const rest = print(parseJsonWithPositions(text, label), paths, '');
  return rest === null ? null : Buffer.from(`${rest}\n`);
}
