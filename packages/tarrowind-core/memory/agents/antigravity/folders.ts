/** Antigravity's application, its IDE and its command line each have a folder in the home, laid out alike. */
import { join } from 'node:path';
import type { DirEntry } from '../../host-files/file-access.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import type { HostReader } from '../../host-files/host-reader.ts';

export const ANTIGRAVITY_FOLDERS = ['.gemini/antigravity', '.gemini/antigravity-ide', '.gemini/antigravity-cli'];

type Read = (folder: DirEntry) => Promise<void>;

/** What lies in the folder of this name, for each program that has one. */
export async function listEach(reader: HostReader, name: string): Promise<DirEntry[][]> {
  const lists: DirEntry[][] = [];
  for (const program of ANTIGRAVITY_FOLDERS) {
    const folder = join(reader.home, program, name);
    // Whoever wants the programs to share one has linked the others to it.
    if (!(await reader.isDir(folder, lists.length === 0))) continue;
    reader.addSource(folder);
    const entries = await reader.list(folder);
    for (const { kind, abs } of entries) if (kind === 'symlink') reader.skip(abs, 'symlink');
    lists.push(entries);
  }
  return lists;
}

/** Reads one item after the other, each with the copies that other programs took over. */
export async function readEach(reader: HostReader, lists: DirEntry[][], read: Read): Promise<void> {
  const copies = Map.groupBy(lists.flat(), ({ name }) => name);
  for (const folders of lists) {
    // Else one program's many items, or their copies, would take the room of another's.
    reader.renewLimits(lists.length);
    for (const { name } of folders) {
      await readLatest(reader, copies.get(name) ?? [], read);
      copies.delete(name);
    }
  }
}

/** A copy is the same item still, as it was changed last. */
async function readLatest(reader: HostReader, copies: DirEntry[], read: Read): Promise<void> {
  const { items, files, skipped } = reader;
  const [itemsBefore, skipsBefore] = [items.length, skipped.length];
  let latest: { item: HostItem; changed: number; written: number } | undefined;
  for (const folder of copies) {
    const filesBefore = files.length;
    await read(folder);
    const written = Math.max(...files.slice(filesBefore).map(({ mtimeMs }) => mtimeMs));
    for (const item of items.splice(itemsBefore)) {
      const changed = Date.parse(item.updated_at);
      const isNewer = !latest || (changed - latest.changed || written - latest.written) > 0;
      if (isNewer && item.content_hash !== latest?.item.content_hash) latest = { item, changed, written };
    }
  }
  const skips = skipped.splice(skipsBefore);
  const limit = skips.find(({ reason }) => reason === 'file_cap' || reason === 'host_byte_cap');
  if (limit) {
    // Its document would lose what the rest says, or the copy that was changed last.
    for (const { abs } of copies) reader.skip(abs, limit.reason, limit.detail);
  } else {
    skipped.push(...skips);
    if (latest) items.push(latest.item);
  }
}
