/** Antigravity's memory: a folder for each item, with its metadata.json and its texts under artifacts. */
import { join } from 'node:path';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import type { DirEntry } from '../../host-files/file-access.ts';
import type { HostReadResult } from '../../host-files/host-items.ts';
import { HostReader, hostReadLimits } from '../../host-files/host-reader.ts';
import { firstFilled, isMarkdownName, linesOf } from '../../host-files/markdown-text.ts';
import { listEach, readEach } from './folders.ts';

const METADATA_BYTES = 64 * 1024;
const experimental = true;

/**
 * Only folders in the lists can become items. readKnowledgeItem either adds one to the reader or
 * answers with a reason, which is counted here and noted as a skip of that folder.
 */
export async function readAntigravityKnowledge(home: string): Promise<HostReadResult> {
  const reader = new HostReader('antigravity', 'memory', home);
  const lists = await listEach(reader, 'knowledge');
  const folders = lists.map((entries) => entries.filter(({ kind }) => kind === 'dir'));
  if (folders.flat().length === 0) {
    // every() holds for an empty list too, so no entries at all and nothing but .lock files both
    // mean that there are no memories yet. A single other file, say notes.txt, makes it an unknown
    // format.
    if (lists.flat().every(({ name }) => name.endsWith('.lock'))) {
      return reader.result('no_memories_yet', { experimental });
    }
    reader.notes.push('Antigravity Knowledge exists but not in a format Feryl recognises.');
    return reader.result('format_unsupported', { experimental });
  }

  let unsupported = 0;
  await readEach(reader, folders, async (folder) => {
    const lack = await readKnowledgeItem(reader, folder);
    if (!lack) return;
    unsupported++;
    reader.skip(folder.abs, 'format_unsupported', lack);
  });
  Object.assign(reader.counts, { knowledgeItems: reader.items.length, unsupported });
  // Two unrecognised folders and no item give format_unsupported; with one item beside them the
  // status is left to itemsStatus. A folder whose artifacts hold no text is not counted in
  // unsupported.
  const isUnsupported = reader.items.length === 0 && unsupported > 0;
  return reader.result(isUnsupported ? 'format_unsupported' : reader.itemsStatus(), { experimental });
}

/** Answers what the folder lacks to be a knowledge item, if anything. */
async function readKnowledgeItem(reader: HostReader, { abs, name }: DirEntry): Promise<string | null> {
  const metadataFile = await reader.readText(join(abs, 'metadata.json'), METADATA_BYTES);
  const metadata = metadataFile && parseKnowledgeMetadata(metadataFile.text);
  if (!metadataFile || !metadata) return 'metadata.json missing or unrecognised';
  const artifacts = join(abs, 'artifacts');
  if (!(await reader.isDir(artifacts))) return 'no artifacts/ folder';

  const parts: string[] = [];
  // Stands in when the metadata has no readable date. Artifacts without text do not raise it, as
  // the loop passes them over first.
  let newest = metadataFile.mtime;
  for (const entry of await reader.list(artifacts)) {
    const file = isMarkdownName(entry.name) ? await reader.readText(entry, hostReadLimits.memoryFileBytes) : null;
    if (!file?.text.trim()) continue;
    parts.push(`## ${entry.name.slice(0, -'.md'.length)}\n\n${file.text.trim()}`);
    if (file.mtime > newest) newest = file.mtime;
  }
  if (parts.length === 0) return reader.skip(artifacts, 'empty');

  const { title, introduction, updatedAt } = metadata;
  reader.addItem({
    item_key: `antigravity:memory:knowledge/${name}`,
    title,
    body: (introduction ? [introduction, ...parts] : parts).join('\n\n'),
    abs,
    scope: 'unscoped',
    updated_at: updatedAt ?? newest,
    experimental,
  });
  return null;
}

/**
 * The title falls back to the first line of the summary. The summary becomes the introduction only
 * beside a title of its own, so that the body does not open with a repeated title.
 */
function parseKnowledgeMetadata(text: string) {
  const json = parseJson(text);
  if (!isRecord(json)) return null;
  const ownTitle = firstFilled(json.title, json.name);
  const summary = firstFilled(json.summary, json.description);
  const title = ownTitle ?? linesOf(summary ?? '')[0];
  if (!title) return null;
  // A missing date is parsed as '' and gives NaN, just as an unreadable one does. The check below
  // has to come first, since toISOString throws on an invalid date.
  const time = Date.parse(firstFilled(json.updatedAt, json.updated_at, json.lastModified) ?? '');
  return {
    title,
    introduction: ownTitle && summary,
    updatedAt: Number.isNaN(time) ? null : new Date(time).toISOString(),
  };
}
