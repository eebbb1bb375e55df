/*
 * Turns the Markdown files of one folder under the home folder into memory items. A HostReader
 * gathers notes, sources, items and skips on the way, and each way out asks it for the result. The
 * text of each file goes through a parser that gives null when no body is left, which is recorded
 * as a skip.
 */
import { join } from 'node:path';
import { splitFrontMatter } from '../../host-files/front-matter.ts';
import type { HostReadResult } from '../../host-files/host-items.ts';
import { HostReader, hostReadLimits } from '../../host-files/host-reader.ts';
import { firstFilled, firstHeading, isMarkdownName, titleFromFileName } from '../../host-files/markdown-text.ts';

/** Instructions, not memories. */
const RULES = 'global_rules.md';

export async function readWindsurfMemory(home: string): Promise<HostReadResult> {
  const reader = new HostReader('windsurf', 'memory', home);
  reader.notes.push('Memories apply to the legacy Cascade agent only; Devin Local keeps none.');
  const folder = join(home, '.codeium', 'windsurf', 'memories');
  if (!(await reader.isDir(folder))) return reader.result('no_memories_yet');
  reader.addSource(folder);

  const entries = await reader.list(folder);
  for (const entry of entries.filter(({ name }) => isMarkdownName(name) && name !== RULES)) {
    const { name, abs } = entry;
    const file = await reader.readText(entry, hostReadLimits.memoryFileBytes);
    if (!file) continue;
    const memory = parseWindsurfMemory(file.text, name);
    if (memory)
      reader.addItem({
        ...memory,
        item_key: `windsurf:memory:${name}`,
        abs,
        scope: 'unscoped',
        updated_at: file.mtime,
      });
    else reader.skip(abs, 'empty');
  }

  // Tells an empty folder from one whose files are of another kind. The unsupported status needs
  // both: no item was read, and some file is not Markdown. A folder with nothing but the rules
  // file takes the ordinary status.
  const hasOtherFiles = entries.some(({ name, kind }) => kind === 'file' && !isMarkdownName(name));
  if (reader.items.length > 0 || !hasOtherFiles) return reader.result(reader.itemsStatus());
  reader.notes.push('Cascade memories exist but not as Markdown files Feryl recognises.');
  return reader.result('format_unsupported');
}

function parseWindsurfMemory(text: string, fileName: string): { title: string; body: string } | null {
  const { data, body: afterBlock } = splitFrontMatter(text);
  const body = afterBlock.trim();
  // A file with front matter alone has no body and makes no item, even if it has a title there.
  if (!body) return null;
  return { title: firstFilled(data?.title, data?.name) ?? firstHeading(body) ?? titleFromFileName(fileName), body };
}
