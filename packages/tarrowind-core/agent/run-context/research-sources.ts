/*
 * Reads cited sources out of untyped document metadata. The list is cut to a fixed length first,
 * then each entry is rebuilt from its known fields or dropped, so malformed metadata yields fewer
 * sources or none, not an error.
 */
import { isRecord } from '@tarrowind/shared/json.ts';

export const RESEARCH_SOURCES_KEY = 'research_sources';

/**
 * Counts entries before the incomplete ones are dropped, so complete ones beyond this position are
 * not reached.
 */
const MAX_EXAMINED_ENTRIES = 100;

export interface ResearchSource {
  source: string;
  id: string;
  revision: string;
  title: string;
  url?: string;
  scope?: string;
}

/** The research sources that a document's metadata cites, in their order; incomplete entries are skipped. */
export function readResearchSources(metadata: Record<string, unknown> | null | undefined): ResearchSource[] {
  const cited = metadata?.[RESEARCH_SOURCES_KEY];
  if (!isRecord(cited) || !Array.isArray(cited.sources)) return [];
  return cited.sources.slice(0, MAX_EXAMINED_ENTRIES).flatMap((entry) => readSource(entry) ?? []);
}

function readSource(entry: unknown): ResearchSource | undefined {
  if (!isRecord(entry)) return undefined;
  const { source, id, revision, title, url, scope } = entry;
  if (!isFilled(source) || !isFilled(id) || !isFilled(revision)) return undefined;
  // An unusable title becomes an empty string, while an unusable `url` or `scope` leaves its key
  // out.
  return {
    source,
    id,
    revision,
    title: isFilled(title) ? title : '',
    ...(isFilled(url) && { url }),
    ...(isFilled(scope) && { scope }),
  };
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
