import { realpath } from 'node:fs/promises';
import { type CodedError, codedError } from '@tarrowind/shared/agent/errors.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { clipForDisplay, displayText } from '../../records/run-display.ts';
import { assertCaptureWritable } from '../access/capture-policy.ts';
import { checkedPath } from '../access/folders.ts';
import type { Ground } from '../access/ground.ts';
import type { LiveAuthority } from '../access/live-authority.ts';
import { isSameOwner, isUnderWay, type NativeRun, newAttempt, runKey, type SavedRun } from '../run/run.ts';
import type { TaskSummaries } from './task-summaries.ts';

const MAX_RECORD_BYTES = 8_000_000;
const MAX_ARTIFACTS = 1024;
const NOT_THEIRS = 'Run unavailable in this account or workspace';

/** Writes runs and the records beside them, and gives a run to those alone who may see it. */
export class RunRecords {
  readonly #ground: Ground;
  readonly #authority: LiveAuthority;
  readonly #summaries: TaskSummaries;

  constructor(ground: Ground, authority: LiveAuthority, summaries: TaskSummaries) {
    this.#ground = ground;
    this.#authority = authority;
    this.#summaries = summaries;
  }

  async save(run: NativeRun): Promise<void> {
    assertCaptureWritable(run);
    const { store, attempt, persistence, ...saved } = run;
    const { snapshot } = saved;
    snapshot.text = displayText(snapshot);
    for (const result of snapshot.results) result.text = clipForDisplay(result.text);
    // As it is now: the run goes on while this waits for its turn.
    const json = JSON.stringify(saved);
    if (Buffer.byteLength(json) > MAX_RECORD_BYTES)
      throw new Error('Saved native run exceeds its local storage budget');

    const assertWritable = async () => assertCaptureWritable(run);
    const written = store.exclusive(`save-run:${snapshot.id}`, async () => {
      await assertWritable();
      await store.writeJson(runKey(snapshot.id), json, assertWritable);
      this.#summaries.forget(store, snapshot.id);
    });
    run.persistence = written.catch(() => {});
    await written;
  }

  async artifact(run: NativeRun, key: string, value: unknown): Promise<void> {
    await this.#authority.current(run);
    await this.listArtifacts(run, key);
    assertCaptureWritable(run);
    await run.store.write(key, value);
  }

  /** Before a key is first written, or retiring the run would leave it behind. One save serves all keys. */
  async listArtifacts(run: NativeRun, ...keys: string[]): Promise<void> {
    const added = [...new Set(keys)].filter((key) => !run.artifacts.includes(key));
    if (added.length === 0) return;
    if (run.artifacts.length + added.length > MAX_ARTIFACTS)
      throw new Error('This run reached its local artifact limit');
    run.artifacts.push(...added);
    await this.save(run);
  }

  /**
   * Not from inside the admission queue. Only a load from disk waits there, so that no start holds up a poll. The service
   * is asked before: while it is silent, each start and a quit would wait behind that.
   */
  async authorizedRun(runId: unknown, cwd?: unknown): Promise<NativeRun> {
    const { queue, runs, folders } = this.#ground;
    if (isUuid(runId) && runs.get(runId) && !queue.stopped) return this.loadAuthorizedRun(runId, cwd);
    if (cwd !== undefined) await folders.identity(await resolveRunWorkspace(cwd));
    return queue.admitted(() => this.loadAuthorizedRun(runId, cwd));
  }

  /** From inside the admission queue. Without a folder, only a run that this process knows is found. */
  async loadAuthorizedRun(runId: unknown, cwd?: unknown): Promise<NativeRun> {
    if (!isUuid(runId)) throw new Error('Invalid run identifier');
    const run = this.#ground.runs.get(runId) ?? (await this.#load(runId, cwd));
    const folder = await resolveRunWorkspace(cwd ?? run.cwd);
    if (!isSameOwner(await this.#ground.folders.identity(folder), run) || folder !== run.cwd)
      throw runUnavailable(NOT_THEIRS);
    return run;
  }

  async #load(runId: string, path: unknown): Promise<NativeRun> {
    if (path === undefined) throw runUnavailable('Run recovery requires its original workspace');
    const { cwd, identity, store } = await this.#ground.folders.open(await resolveRunWorkspace(path));
    const saved = await store.read<SavedRun>(runKey(runId));
    if (saved?.snapshot?.id !== runId || !isSameOwner(saved, identity) || saved.cwd !== cwd || !isWhole(saved)) {
      throw runUnavailable(NOT_THEIRS);
    }
    const run: NativeRun = { ...saved, store, attempt: newAttempt() };
    // No execution survives a restart.
    if (isUnderWay(run.snapshot)) {
      if (run.workflowBinding && run.workflowWait) run.workflowInterrupted = true;
      run.snapshot.state = 'needs_attention';
      run.snapshot.error = taskFailures.interrupted;
      await this.save(run);
    }
    this.#ground.runs.add(run);
    return run;
  }
}

export async function resolveRunWorkspace(path: unknown): Promise<string> {
  return realpath(checkedPath(path)).catch((error) => {
    throw errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR'
      ? runUnavailable('Run workspace unavailable')
      : error;
  });
}

function isWhole({ childIds, artifacts, usageStopRequested = false, cli }: SavedRun): boolean {
  const flags = [usageStopRequested, cli?.launchAttempted ?? false];
  return Array.isArray(childIds) && Array.isArray(artifacts) && flags.every((flag) => typeof flag === 'boolean');
}

function runUnavailable(message: string): CodedError {
  return codedError('NATIVE_RUN_UNAVAILABLE', message);
}
