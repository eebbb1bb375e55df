/*
 * Keeps the files that a stage returns in one stored record and verifies them whenever they are
 * read. Adding runs under an exclusive lock on the record's key: it reads the earlier files,
 * answers a repeated operation from them, checks the limits and writes the whole list back. The
 * record's key and the files' ids derive from the same binding of scope and peer, so another run,
 * step or device has a record of its own. The stage must still hold when files are read and after
 * they are written.
 */
import { jsonBytes } from '@tarrowind/shared/json.ts';
import { between } from '@tarrowind/shared/refusal.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { z } from 'zod';
import { sameRecord } from '../../agent/records/digests.ts';
import { type ToolContext, ToolRefusal } from '../../agent/run-loop/tool.ts';
import { TaskFile, TaskFiles } from '../../engine/api/records/task-files.ts';
import { digestUuid } from '../digests.ts';
import { assertReady, type StageScope } from './scope.ts';

const MAX_FILES = 4;
/** Escapes can make a text six times as large, and a sealed result holds some 35 KB of JSON in all. */
const MAX_JSON_BYTES = 28_000;

export const NewFile = TaskFile.pick({ name: true, title: true, content: true });
export type NewFile = z.output<typeof NewFile>;

/** The files that a stage's agent has returned, kept until they are sealed into its result. */
export class ReturnedFiles {
  readonly #scope: StageScope;
  readonly #binding: string;
  readonly #key: string;
  readonly #whileReady = between(() => assertReady(this.#scope));

  constructor(scope: StageScope) {
    const { accountId, projectId, runId, handoffId, stepId, peer } = scope;
    this.#scope = scope;
    this.#binding = JSON.stringify([accountId, projectId, runId, handoffId, stepId, peer]);
    this.#key = `native-task-files:${sha256Hex(this.#binding)}`;
  }

  all(): Promise<TaskFile[]> {
    return this.#whileReady(() => this.#read());
  }

  /** The same operation again returns the same file once. */
  add(given: NewFile, { operationId, signal }: ToolContext): Promise<TaskFile> {
    const { persistence } = this.#scope;
    const file = { id: digestUuid(`${this.#binding}:${operationId}`), ...given, ...measure(given.content) };
    return persistence.exclusive(this.#key, async () => {
      signal.throwIfAborted();
      const files = await this.all();
      // Looked up before the limits are checked, so repeating an operation still gives its file
      // when four are already kept.
      const earlier = files.find(({ id }) => id === file.id);
      if (earlier) {
        if (!sameRecord(earlier, file)) throw new ToolRefusal('Conflicting task file');
        return earlier;
      }
      if (files.length >= MAX_FILES) throw new ToolRefusal('Task file limit reached');
      if (!fitResult([...files, file])) throw new ToolRefusal('Task files must fit the original protected result');
      signal.throwIfAborted();
      await persistence.write(this.#key, { binding: this.#binding, files: [...files, file] });
      // A failure here comes after the write: the caller gets an error, yet the file stays in the
      // record, and the same operation with the same file would find it.
      await assertReady(this.#scope);
      return file;
    });
  }

  async #read(): Promise<TaskFile[]> {
    const stored = await this.#scope.persistence.read<{ binding: unknown; files: unknown }>(this.#key);
    if (!stored) return [];
    if (stored.binding !== this.#binding) throw new Error('Task file scope changed');
    const { data: files } = TaskFiles.safeParse(stored.files);
    // Hash and size are computed anew from the content. A list that does not parse leaves `files`
    // undefined and fails here too.
    if (!files?.every(({ content, sha256, bytes }) => sameRecord(measure(content), { sha256, bytes })))
      throw new Error('Task file changed');
    return files;
  }
}

function measure(content: string): Pick<TaskFile, 'sha256' | 'bytes'> {
  return { sha256: sha256Hex(content), bytes: Buffer.byteLength(content) };
}

/**
 * The size is measured as JSON, where one control character such as U+001B takes six bytes: 6000
 * of them make 36,000, over the limit.
 */
function fitResult(files: TaskFile[]): boolean {
  return TaskFiles.safeParse(files).success && jsonBytes(files) <= MAX_JSON_BYTES;
}
