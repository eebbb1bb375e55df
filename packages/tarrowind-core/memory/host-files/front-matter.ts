import { parseYaml, recordOf } from '@tarrowind/shared/yaml.ts';
import { KeptValues } from './kept-values.ts';

const BLOCK = /^---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;

export interface FrontMatter {
  present: boolean;
  data: Readonly<Record<string, unknown>> | null;
  /** There is a block, but it is no YAML map. */
  invalid: boolean;
  body: string;
}

const parsed = new KeptValues<Pick<FrontMatter, 'data'>>();

/** The block between two lines of "---" that a text begins with, unparsed, and the text after it. */
export function cutFrontMatter(text: string): { block: string | undefined; body: string } {
  const withoutMark = text.replace(/^\uFEFF/, '');
  const [whole = '', block] = BLOCK.exec(withoutMark) ?? [];
  return { block, body: withoutMark.slice(whole.length) };
}

export function splitFrontMatter(text: string): FrontMatter {
  const { block, body } = cutFrontMatter(text);
  if (block === undefined) return { present: false, data: null, invalid: false, body };
  const { data } = parsed.getOrMake(block, () => ({ data: parseMap(block) }));
  return { present: true, data, invalid: data === null, body };
}

function parseMap(block: string): FrontMatter['data'] {
  try {
    return recordOf(parseYaml(block) ?? new Map());
  } catch {
    return null;
  }
}
