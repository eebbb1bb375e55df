/** Antigravity's application, its IDE and its command line each have a folder in the home, laid out alike. */
import { join } from 'node:path';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { expandHomePath } from '../../host-files/display-paths.ts';
import type { DirEntry } from '../../host-files/file-access.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import type { HostReader } from '../../host-files/host-reader.ts';

export const ANTIGRAVITY_FOLDERS = ['.gemini/antigravity', '.gemini/antigravity-ide', '.gemini/antigravity-cli'];

/** What lies in the folder of this name, for one program after the other. */
export async function* listEach(reader: HostReader, name: string): AsyncGenerator<DirEntry[]> {
  for (const program of ANTIGRAVITY_FOLDERS) {
    const folder = join(reader.home, program, name);
    // Whoever wants the programs to share one has linked the others to it.
    if (!(await reader.isDir(folder, reader.sources.length === 0))) continue;
    reader.addSource(folder);
    // Else copies would take the room of what only one program has.
    reader.renewLimits();
    const entries = await reader.list(folder);
    for (const { kind, abs } of entries) if (kind === 'symlink') reader.skip(abs, 'symlink');
    yield entries;
  }
}

/** What a program took over from another is the same item still, as it was changed last. */
export function foldCopies({ home, files, items }: HostReader): void {
  const lastWrite = ({ displayPath }: HostItem) => {
    const folder = expandHomePath(displayPath, home) ?? home;
    return Math.max(...files.filter(({ abs }) => isSameOrInside(abs, folder)).map(({ mtimeMs }) => mtimeMs));
  };
  const isNewer = (a: HostItem, b: HostItem) =>
    (Date.parse(a.updated_at) - Date.parse(b.updated_at) || lastWrite(a) - lastWrite(b)) > 0;

  const latest = new Map<string, HostItem>();
  for (const item of items.splice(0)) {
    const known = latest.get(item.item_key);
    if (!known || (item.content_hash !== known.content_hash && isNewer(item, known))) latest.set(item.item_key, item);
  }
  items.push(...latest.values());
}
