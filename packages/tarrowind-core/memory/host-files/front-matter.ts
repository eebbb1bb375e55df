import { parse } from 'yaml';
import { KeptValues } from './kept-values.ts';

const BLOCK = /^---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;
/** Programs write some for repeated values. So few do no harm. */
const MOST_ALIASES = 100;
/** Merged maps, and maps that are keys of others, could keep the parser for hours. Nobody reads either here. */
const QUICK = {
  logLevel: 'error',
  prettyErrors: false,
  schema: 'core',
  resolveKnownTags: false,
  mapAsMap: true,
} as const;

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
  // Markdown has asterisks too, but no limit refuses those. The parser's own check can take a minute, so it is off.
  const maxAliasCount = block.split('*').length - 1 > MOST_ALIASES ? 0 : -1;
  try {
    const value: unknown = parse(block, { ...QUICK, maxAliasCount }) ?? new Map();
    return value instanceof Map ? Object.fromEntries([...value].filter(([key]) => typeof key === 'string')) : null;
  } catch {
    return null;
  }
}
