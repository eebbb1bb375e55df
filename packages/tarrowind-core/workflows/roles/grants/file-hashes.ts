import { realpath, stat } from 'node:fs/promises';
import { digestFile } from '@tarrowind/shared/files/digest-file.ts';

export const MAX_RUNTIME_BYTES = 256 * 1024 * 1024;
export const MAX_TEST_FILE_BYTES = 1024 * 1024;

/** A file system may give two writes within this time the same time stamp. */
const SETTLED_AFTER_MS = 2000;
/** A file above this size is not rewritten between two ticks of a clock. */
const SMALL_BYTES = MAX_TEST_FILE_BYTES;

/** The files of the roles' checks are verified at every tick, and the runtime alone is over 100 MB: each is read only when it has changed. */
export class FileHashes {
  readonly #known = new Map<string, { stamp: string; sha256: Promise<string> }>();

  /** Undefined unless the path is a real one, of a file within the size. */
  async sha256(path: string, maxBytes: number): Promise<string | undefined> {
    const found = await Promise.all([realpath(path), stat(path, { bigint: true })]).catch(() => undefined);
    if (!found) return undefined;
    const [real, status] = found;
    if (real !== path || !status.isFile() || status.size > maxBytes) return undefined;
    const stamp = [status.dev, status.ino, status.size, status.mtimeNs, status.ctimeNs].join();
    const known = this.#known.get(path);
    if (known?.stamp === stamp) return known.sha256;

    const sha256 = digestFile(path).then((digest) => digest.sha256);
    if (status.size > SMALL_BYTES || Date.now() - Number(status.ctimeMs) > SETTLED_AFTER_MS) {
      this.#known.set(path, { stamp, sha256 });
      sha256.catch(() => this.#known.delete(path));
    }
    return sha256;
  }
}
