import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { rename } from '@tarrowind/shared/files/disk.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { writeJsonFileAtomically } from '@tarrowind/shared/files/writing/write-json-file.ts';
import { fieldsOf, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { scrubLocalPathError } from './scrub-local-path.ts';

const LOCAL_SOURCE_STATE_VERSION = 1;

/** A scan whose worker was started and has not finished. */
export interface PendingScanJob {
  id: string;
  sourceId: string;
  jobFile: string;
  payloadFile: string;
  resultFile: string;
  createdAt: string;
}

/** A payload that waits for its upload. */
export interface ScanQueueEntry {
  id: string;
  sourceId: string;
  payloadFile: string;
  components: number;
  functions: number;
  createdAt: string;
}

export interface LocalSourceState {
  version: typeof LOCAL_SOURCE_STATE_VERSION;
  installationId: string;
  sources: Record<string, LocalSource>;
  queue: Record<string, ScanQueueEntry>;
  pendingJobs: Record<string, PendingScanJob>;
}

/**
 * The linked sources of this computer and their unfinished scans. Its users change `state` in place and then persist.
 * A source may be disconnected during any wait, so they look it up again after each.
 */
export class SourceStore {
  state: LocalSourceState = {
    version: LOCAL_SOURCE_STATE_VERSION,
    installationId: randomUUID(),
    sources: {},
    queue: {},
    pendingJobs: {},
  };

  readonly #file = process.env.VEXTAL_LOCAL_SOURCES_FILE || userConfigPath('local-sources.json');
  readonly #log: Logger;
  readonly #writes = new SerialQueue();
  #loading: Promise<void> | undefined;
  /** The file is there but could not be taken. The next start may do better, so it is never written over. */
  #unread = false;

  constructor(log: Logger) {
    this.#log = log;
  }

  load(): Promise<void> {
    this.#loading ??= this.#read();
    return this.#loading;
  }

  find(sourceId: string): LocalSource | undefined {
    return Object.hasOwn(this.state.sources, sourceId) ? this.state.sources[sourceId] : undefined;
  }

  requireSource(sourceId: string): LocalSource {
    const source = this.find(sourceId);
    if (!source) throw new Failure(projectFailures.sourceNotHere);
    return source;
  }

  /** Writes the state as it is now, after the writes asked for before. */
  persist(): Promise<void> {
    const state = structuredClone(this.state);
    return this.#writes.run(async () => {
      if (this.#unread) await this.#setAside();
      await writeJsonFileAtomically(this.#file, state);
    });
  }

  /** For work that nobody waits for: a failure is logged, and the next write carries the change. */
  persistOrLog(): Promise<void> {
    return this.persist().catch((error) => this.#log.warn(`local sources not saved: ${scrubLocalPathError(error)}`));
  }

  settled(): Promise<void> {
    return this.#writes.settled();
  }

  async #read(): Promise<void> {
    try {
      this.state = stateOf(parseJson(await readFile(this.#file, 'utf8')));
    } catch (error) {
      this.#unread = errorCode(error) !== 'ENOENT';
      if (this.#unread) this.#log.warn(`local sources not loaded: ${scrubLocalPathError(error)}`);
    }
  }

  async #setAside(): Promise<void> {
    await rename(this.#file, `${this.#file}.unread-${Date.now()}`).catch((error) => {
      if (errorCode(error) !== 'ENOENT') throw error;
    });
    this.#unread = false;
  }
}

function stateOf(stored: unknown): LocalSourceState {
  const { version, installationId, sources, queue, pendingJobs = {} } = fieldsOf(stored);
  const holds = (table: unknown, fits: (row: Record<string, unknown>) => boolean) =>
    isRecord(table) &&
    Object.values(table).every((row) => isRecord(row) && typeof row.sourceId === 'string' && fits(row));
  const isWhole =
    version === LOCAL_SOURCE_STATE_VERSION &&
    typeof installationId === 'string' &&
    holds(
      sources,
      ({ root, documents, consent }) => typeof root === 'string' && Array.isArray(documents) && isRecord(consent),
    ) &&
    [queue, pendingJobs].every((table) => holds(table, ({ payloadFile }) => typeof payloadFile === 'string'));
  if (!isWhole) throw new Failure(UNEXPLAINED, 'the file is damaged, or of another version');
  return { version, installationId, sources, queue, pendingJobs } as LocalSourceState;
}
