/*
 * Keeps a list of folders in a JSON file and in memory. The file is read at the first need and the
 * result is shared from then on; additions run one after another through a queue and update the
 * file before the memory. A full list first drops folders that are gone.
 */
import { join } from 'node:path';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { isMissing } from '@tarrowind/shared/files/is-missing.ts';
import { isAbsolutePath } from '@tarrowind/shared/files/paths.ts';
import { writeJsonFileAtomically } from '@tarrowind/shared/files/writing/write-json-file.ts';
import { parseJson } from '@tarrowind/shared/json.ts';

const MAX_ROOTS = 100;
const MAX_FILE_BYTES = 500_000;

/** The folders whose accounts' relays are polled: those that once had remote access or a workflow role. */
export class RememberedRoots {
  readonly #path: string;
  readonly #writes = new SerialQueue();
  #roots: Promise<string[]> | undefined;

  constructor(directory: string) {
    this.#path = join(directory, 'remote-roots.json');
  }

  roots(): Promise<readonly string[]> {
    this.#roots ??= this.#read();
    return this.#roots;
  }

  rememberRoot(folder: string): Promise<void> {
    return this.#writes.run(async () => {
      const known = await this.roots();
      if (known.includes(folder)) return;
      // With 100 known and 3 of them gone, 97 are kept and the new one makes 98. With none gone,
      // the next line throws and the file stays as it was.
      const kept = known.length < MAX_ROOTS ? known : await withoutGone(known, (root) => root);
      if (kept.length >= MAX_ROOTS) throw new Failure(UNEXPLAINED, 'Remote project discovery limit reached');
      await writeJsonFileAtomically(this.#path, [...kept, folder]);
      // Set only after the write, so a failed write leaves the old list in use.
      this.#roots = Promise.resolve([...kept, folder]);
    });
  }

  async #read(): Promise<string[]> {
    const file = await readBoundedFileNoFollow(this.#path, MAX_FILE_BYTES);
    const listed = file.kind === 'ok' && parseJson(file.text);
    // A file that could not be read, or that holds no array, counts as an empty list. Entries that
    // are not absolute paths drop out before the cut to 100.
    return Array.isArray(listed) ? listed.filter(isAbsolutePath).slice(0, MAX_ROOTS) : [];
  }
}

/** A folder that was deleted or moved can't be switched off by its user, so a full list lets go of it. */
export async function withoutGone<Entry>(
  entries: readonly Entry[],
  folderOf: (entry: Entry) => string,
): Promise<Entry[]> {
  // A check that fails counts as present, so only a folder known to be missing is let go.
  const gone = await Promise.all(entries.map((entry) => isMissing(folderOf(entry)).catch(() => false)));
  return entries.filter((_, at) => !gone[at]);
}
