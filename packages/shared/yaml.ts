import { type ParseOptions, parse } from 'yaml';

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

/** The value of a YAML text, whose maps are of the class `Map`. It fails as the parser does. */
export function parseYaml(text: string, options?: Pick<ParseOptions, 'uniqueKeys'>): unknown {
  // Markdown has asterisks too, but no limit refuses those. The parser's own check can take a minute, so it is off.
  const maxAliasCount = text.split('*').length - 1 > MOST_ALIASES ? 0 : -1;
  return parse(text, { ...QUICK, ...options, maxAliasCount });
}

/** The members of a parsed map that a text names, or null when it is no map. */
export function recordOf(value: unknown): Record<string, unknown> | null {
  return value instanceof Map ? Object.fromEntries([...value].filter(([key]) => typeof key === 'string')) : null;
}
