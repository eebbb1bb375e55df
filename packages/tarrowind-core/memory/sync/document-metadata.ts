/** What memory sync keeps in the free `custom` object of a document. */
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import { type MemoryHost, syncHostNames } from '@tarrowind/shared/memory-agents.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';

const MOST_SOURCES = 12;

type Described = { custom?: unknown };

/** Host, display path and content hash. */
export interface DocumentSource {
  h: string;
  p: string;
  c?: string;
}

/** Where a text came from. */
export interface Provenance {
  hosts: MemoryHost[];
  sources: DocumentSource[];
}

export function customOf({ custom }: Described): Record<string, unknown> {
  return fieldsOf(custom);
}

/**
 * A value of another type counts as missing, so callers need only handle undefined.
 */
export function customText(document: Described, name: string): string | undefined {
  const value = customOf(document)[name];
  return typeof value === 'string' ? value : undefined;
}

/** Edited on the service, made elsewhere or added by hand: no pass replaces or archives it. */
export function isFrozenDocument(document: Described): boolean {
  // Only an exact true in vextal_feryl lets a pass touch the document, so one without that field
  // counts as frozen.
  const { vextal_frozen, vextal_feryl, vextal_origin } = customOf(document);
  return vextal_frozen === true || vextal_feryl !== true || vextal_origin === 'note';
}

/**
 * Keeps the stored order and does not check for known hosts: the index delivery takes the first
 * entry as a plan's source host.
 */
export function documentHosts(document: Described): string[] {
  const hosts = customOf(document).vextal_hosts;
  return Array.isArray(hosts) ? hosts.filter((host) => typeof host === 'string') : [];
}

export function documentSources(document: Described): DocumentSource[] {
  const sources = customOf(document).vextal_sources;
  return (Array.isArray(sources) ? sources : []).filter(
    (source) => isRecord(source) && typeof source.h === 'string' && typeof source.p === 'string',
  );
}

export function isKnownHost(name: string | undefined): name is MemoryHost {
  return syncHostNames.includes(name as MemoryHost);
}

/**
 * Without repeats and sorted, so the order in which hosts were met does not show in the result.
 */
export function knownHostList(names: readonly string[]): MemoryHost[] {
  return [...new Set(names.filter(isKnownHost))].sort();
}

/** The first entry for each host and path. */
export function provenanceSources(entries: readonly DocumentSource[]): DocumentSource[] {
  const sources: DocumentSource[] = [];
  for (const { h, p, c } of entries) {
    if (sources.length === MOST_SOURCES) break;
    // Skipped entries do not use up the limit: with 3 unknown hosts among 15 distinct sources, the
    // other 12 all fit. For a repeated host and path, the first hash stays, even if a later one
    // differs.
    if (!isKnownHost(h) || sources.some((source) => source.h === h && source.p === p)) continue;
    sources.push(c === undefined ? { h, p } : { h, p, c });
  }
  return sources;
}

export function provenanceOf(hosts: readonly string[], sources: readonly DocumentSource[]): Provenance {
  return { hosts: knownHostList(hosts), sources: provenanceSources(sources) };
}

/** Equal for two provenances that say the same. */
export function provenanceText({ hosts, sources }: { hosts: string[]; sources: DocumentSource[] }): string {
  // Both lists are sorted, so order makes no difference. A missing hash and an empty one give the
  // same text. The hosts are copied first, to leave the caller's array as it was.
  return JSON.stringify([hosts.toSorted(), sources.map(({ h, p, c }) => `${h}|${p}|${c ?? ''}`).sort()]);
}

export function normalizeDocumentTitle(title: string): string {
  // Whitespace is collapsed before the cut, so runs of blanks or line breaks do not use up the 256
  // units. A blank title becomes 'Untitled'.
  return firstUnits(title.replace(/\s+/g, ' ').trim() || 'Untitled', 256);
}

export function safeNoteKey(key: string): string {
  // For example, '/my note!' becomes 'my-note-', and '!!!' is stripped to nothing and becomes
  // 'note'. Different keys can end up the same: 'a b' and 'a?b' both give 'a-b'.
  return (key.replace(/[^\w.:/-]/g, '-').replace(/^[^A-Za-z0-9]+/, '') || 'note').slice(0, 128);
}
