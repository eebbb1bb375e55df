import { join } from 'node:path';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { toResolveError } from '../failures.ts';
import { isFiniteNumber } from '../requests/fields.ts';
import { isInScope, isLookupKey, type LookupScope, type ResolveLookupKey, scopeHash } from '../requests/lookup-key.ts';
import type { RunRecord } from '../run.ts';
import { listPrivateFolder, protectFolders, RECORD_NAME, readUnexpired } from './private-files.ts';

export const LOOKUP_FOLDER = 'lookup';
const MAX_MARKERS_IN_BUCKET = 64;

export interface LookupMarker {
  version: 1;
  resolve_id: string;
  created_at: number;
  expires_at: number;
  lookup: ResolveLookupKey;
}

export function markerOf({ identity, created_at, expires_at, lookup }: RunRecord): LookupMarker | undefined {
  return lookup && { version: 1, resolve_id: identity.resolve_id, created_at, expires_at, lookup };
}

/** An index of the stored runs: a small file for each, in one folder for each scope. Its failures are only logged. */
export class LookupMarkers {
  readonly #log: Logger;
  readonly #storageFolder: string;
  readonly #written = new WeakMap<RunRecord, string>();

  constructor(log: Logger, storageFolder: string) {
    this.#log = log;
    this.#storageFolder = storageFolder;
  }

  /** Most writes of a run are about its deliveries and leave its marker as it is; those are skipped. */
  async persistLookupMarker(run: RunRecord): Promise<void> {
    const marker = markerOf(run);
    const text = JSON.stringify(marker);
    if (!marker || this.#written.get(run) === text) return;
    const { parents, bucket } = this.#lookupBucket(marker.lookup);
    try {
      await protectFolders(...parents, bucket);
      await replaceFile(join(bucket, `${marker.resolve_id}.json`), text, { flush: false });
      this.#written.set(run, text);
    } catch (failure) {
      this.#log.debug(`resolve lookup persistence unavailable: ${toResolveError(failure).message}`);
    }
  }

  /** The markers of a scope that have not expired. */
  async read(scope: LookupScope): Promise<LookupMarker[]> {
    const { parents, bucket } = this.#lookupBucket(scope);
    try {
      await protectFolders(...parents);
      const names = await listPrivateFolder(bucket, RECORD_NAME);
      if (names.length > MAX_MARKERS_IN_BUCKET) return overflowMarkers(scope);
      const markers = await Promise.all(names.map((name) => this.#readMarker(bucket, name, scope)));
      return markers.filter((marker) => marker !== undefined);
    } catch (failure) {
      this.#log.debug(`resolve lookup unavailable: ${toResolveError(failure).message}`);
      return [];
    }
  }

  async #readMarker(bucket: string, name: string, scope: LookupScope): Promise<LookupMarker | undefined> {
    try {
      return await readUnexpired(join(bucket, name), (value) => checkMarker(value, name, scope));
    } catch (failure) {
      this.#log.debug(`ignored corrupt resolve lookup marker: ${toResolveError(failure).message}`);
      return undefined;
    }
  }

  #lookupBucket(scope: LookupScope): { parents: string[]; bucket: string } {
    const hash = scopeHash(scope);
    const index = join(this.#storageFolder, LOOKUP_FOLDER);
    const shard = join(index, hash.slice(0, 2));
    return { parents: [this.#storageFolder, index, shard], bucket: join(shard, hash) };
  }
}

function checkMarker(value: unknown, fileName: string, scope: LookupScope): LookupMarker {
  const { version, resolve_id, created_at, expires_at, lookup } = fieldsOf(value);
  // The id becomes the path of a run file, and a run file that does not load is deleted.
  const isOwn = version === 1 && typeof resolve_id === 'string' && `${resolve_id}.json` === fileName;
  const hasTimes = isFiniteNumber(created_at) && isFiniteNumber(expires_at);
  if (!isOwn || !hasTimes || !isLookupKey(lookup) || !isInScope(lookup, scope)) {
    throw new Error('invalid resolve lookup marker');
  }
  return { version, resolve_id, created_at, expires_at, lookup };
}

/** They match no task, so that a bucket too full to read is told from an empty one. */
function overflowMarkers(scope: LookupScope): LookupMarker[] {
  const now = Date.now();
  return ['index-overflow-a', 'index-overflow-b'].map((resolve_id) => ({
    version: 1,
    resolve_id,
    created_at: now,
    expires_at: now + 1,
    lookup: { ...scope, task_hash: '*', request_profile: '*' },
  }));
}
