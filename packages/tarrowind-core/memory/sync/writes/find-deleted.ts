/** Notes and plans whose texts the agents have deleted. Each of them keeps one of the edition's few places. */
import type { SkipReason } from '@tarrowind/shared/app-records/agent-files.ts';
import { mapWithRests, restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { compareNewestFirst } from '../../consolidation/clusters.ts';
import { plainForm } from '../../consolidation/similarity.ts';
import { readFileText } from '../../host-files/file-access.ts';
import { hostReadLimits } from '../../host-files/host-reader.ts';
import { headingOf, linesOf } from '../../host-files/markdown-text.ts';
import { documentSources } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import { itemsRead, type PlannedArchiving, type Run } from '../run-record.ts';
import { claimToArchive } from './prepare-archivings.ts';

/** A file that was passed over for one of these was read all the same. */
const READ: readonly SkipReason[] = ['empty', 'other_root'];

/** As many as are needed, the oldest first. Only a text that this checkout had, and that stands nowhere any more, is deleted. */
export async function findDeleted(run: Run, kind: 'memory' | 'plan', needed: number): Promise<PlannedArchiving[]> {
  const found: PlannedArchiving[] = [];
  if (needed === 0) return found;
  const present = new Set(itemsRead(run).map(({ item_key }) => item_key));
  const missing = Object.entries(run.state.docs[kind]).flatMap(([key, { document_id, item_keys = [] }]) => {
    const document = run.documents.get(document_id);
    const isMissing = document && !item_keys.some((itemKey) => present.has(itemKey)) && wasLookedFor(run, document);
    return isMissing ? { key, document } : [];
  });
  if (missing.length === 0) return found;

  const texts = await wordsRead(run);
  if (!texts) return found;
  missing.sort((a, b) => compareNewestFirst(b.document.updated_at, a.document.updated_at));
  for (const { key, document } of missing) {
    if (found.length === needed) break;
    await restWhenDue();
    if (standsIn(texts, document) || !claimToArchive(run, kind, key)) continue;
    found.push({ kind, key, document_id: document.id, why: 'deleted' });
  }
  return found;
}

/**
 * Whether this pass has read each place that a document names. One may be in another checkout or on another computer,
 * or its folder is away for a moment and seems absent or empty. And a file may have grown too long.
 */
function wasLookedFor({ memories, planReads }: Run, document: LiveDocument): boolean {
  const places = documentSources(document);
  const reads = [...memories.values(), ...planReads].filter(
    ({ kind, files }) => kind === document.kind && files.length > 0,
  );
  const wasRead = ({ h, p }: { h: string; p: string }) =>
    reads.some(
      ({ host, sources, skipped }) =>
        host === h &&
        // "<feryl-root>" is another folder in each checkout.
        sources.some((folder) => folder.startsWith('~') && isIn(p, folder)) &&
        !skipped.some(
          ({ displayPath, reason }) => !READ.includes(reason) && (isIn(p, displayPath) || isIn(displayPath, p)),
        ),
    );
  return places.length > 0 && places.every(wasRead);
}

function isIn(path: string, folder: string): boolean {
  return `${path}/`.startsWith(`${folder}/`);
}

/**
 * Each file and item as plain words, for a text may stand in a file in another form than it had. None where a file has
 * just changed: the next pass will see.
 */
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
function standsIn(texts: readonly string[], { content }: LiveDocument): boolean {
  const lines = linesOf(content).filter(wordsOf);
  const prose = lines.filter((line) => !headingOf(line));
  const said = (prose.length > 0 ? prose : lines).map((line) => ` ${wordsOf(line)} `);
  return texts.some((text) => said.every((words) => text.includes(words)));
}

function wordsOf(text: string): string {
  return (
    plainForm(text)
      .match(/[\p{L}\p{N}]+/gu)
      ?.join(' ') ?? ''
  );
}
