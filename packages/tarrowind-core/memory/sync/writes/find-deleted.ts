/** Notes and plans whose texts the agents have deleted. Each of them keeps one of the edition's few places. */
import type { SkipReason } from '@tarrowind/shared/app-records/agent-files.ts';
import { mapWithRests, restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { compareNewestFirst } from '../../consolidation/clusters.ts';
import { plainForm } from '../../consolidation/similarity.ts';
import { toDisplayPath } from '../../host-files/display-paths.ts';
import { readFileText } from '../../host-files/file-access.ts';
import { hostReadLimits } from '../../host-files/host-reader.ts';
import { hasNameOf } from '../../host-files/item-keys.ts';
import { headingOf, linesOf } from '../../host-files/markdown-text.ts';
import { lastSourceHash } from '../../store/state.ts';
import { documentSources } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import { itemsRead, type PlannedArchiving, type Run } from '../run-record.ts';
import { claimToArchive, isRestored } from './prepare-archivings.ts';

/** What was passed over for one of these was read all the same. */
const READ: readonly SkipReason[] = ['empty', 'other_root'];

/** What may be missing or another where the same text stands again: a secret's mark, and what leads an item of a list. */
const FORM = /\[REDACTED-[\w-]+\]|^[^\p{L}\p{N}\n]*(?:\d+[.)]|x\])/gimu;

interface FolderRead {
  host: string;
  folder: string;
  unread: string[];
}

/** As many as are needed, the oldest first: of the texts that this checkout had, those that it finds nowhere any more. */
export async function findDeleted(run: Run, kind: 'memory' | 'plan', needed: number): Promise<PlannedArchiving[]> {
  const found: PlannedArchiving[] = [];
  if (needed === 0) return found;
  const present = new Set(itemsRead(run).map(({ item_key }) => item_key));
  const folders = foldersRead(run, kind);
  const keys = run.state.keys[kind];
  const becameOne = Map.groupBy(Object.keys(keys), (itemKey) => keys[itemKey]);
  const missing = Object.entries(run.state.docs[kind]).flatMap(([key, record]) => {
    const document = run.documents.get(record.document_id);
    // Another computer may have put its own text there since.
    const isOwn = !isRestored(record, document) && document?.recordedHash === lastSourceHash(record);
    const isMissing = isOwn && !record.item_keys?.some((itemKey) => present.has(itemKey));
    return isMissing && wasLookedFor(document, becameOne.get(key) ?? [], folders) ? { key, document } : [];
  });
  if (missing.length === 0) return found;

  const texts = await wordsRead(run);
  if (!texts) return found;
  missing.sort((a, b) => compareNewestFirst(b.document.updated_at, a.document.updated_at));
  for (const { key, document } of missing) {
    if (found.length === needed) break;
    if ((await standsIn(texts, document)) || !claimToArchive(run, kind, key)) continue;
    found.push({ kind, key, document_id: document.id, why: 'deleted' });
  }
  return found;
}

/** Those of the home that have a file. One that seems empty may only be away, and "<feryl-root>" is another in each checkout. */
function foldersRead({ memories, planReads, options }: Run, kind: 'memory' | 'plan'): FolderRead[] {
  const reads = [...memories.values(), ...planReads].filter((read) => read.kind === kind);
  return reads.flatMap(({ host, sources, files, skipped }) => {
    const hasFile = (folder: string) => files.some(({ abs }) => isIn(toDisplayPath(abs, options.home), folder));
    const unread = skipped.flatMap(({ displayPath, reason }) => (READ.includes(reason) ? [] : displayPath));
    return sources.flatMap((folder) => (folder.startsWith('~') && hasFile(folder) ? { host, folder, unread } : []));
  });
}

/**
 * Whether each place that a document names is one where this checkout had it, and was read. Another may be in another
 * checkout or on another computer. Only of a computer that has the text at the very same path no document tells: that one
 * has to share it again.
 */
function wasLookedFor(document: LiveDocument, itemKeys: readonly string[], folders: readonly FolderRead[]): boolean {
  const places = documentSources(document);
  const wasRead = ({ h, p }: { h: string; p: string }) =>
    itemKeys.some((itemKey) => hasNameOf(itemKey, p)) &&
    folders.some(
      ({ host, folder, unread }) =>
        host === h && isIn(p, folder) && !unread.some((path) => isIn(p, path) || isIn(path, p)),
    );
  return places.length > 0 && places.every(wasRead);
}

function isIn(path: string, folder: string): boolean {
  return `${path}/`.startsWith(`${folder}/`);
}

/** Each file and item as plain words, for a text may stand in a file in another form than it had. None if one can't be read. */
async function wordsRead(run: Run): Promise<string[] | undefined> {
  const texts = itemsRead(run).map(({ body }) => body);
  for (const entry of [...run.memories.values(), ...run.planReads].flatMap(({ files }) => files)) {
    const file = await readFileText(entry, hostReadLimits.hostBytes).catch(() => null);
    if (!file) return undefined;
    texts.push(file.text);
  }
  const read: string[] = [];
  for (const text of texts) {
    const lines = await mapWithRests(linesOf(text), wordsOf);
    read.push(` ${lines.filter(Boolean).join(' ')} `);
  }
  return read;
}

/** Headings don't count: a text may have come under another. */
async function standsIn(texts: readonly string[], { content }: LiveDocument): Promise<boolean> {
  const lines = linesOf(content.replace(FORM, '\n')).filter(wordsOf);
  const prose = lines.filter((line) => !headingOf(line));
  const said = (prose.length > 0 ? prose : lines).map((line) => ` ${wordsOf(line)} `);
  for (const text of texts) {
    await restWhenDue();
    if (said.every((words) => text.includes(words))) return true;
  }
  return false;
}

/** Without the targets of links. */
function wordsOf(text: string): string {
  const plain = plainForm(text.replace(/\]\([^()\s]*\)/g, ']'));
  return plain.match(/[\p{L}\p{N}]+/gu)?.join(' ') ?? '';
}
