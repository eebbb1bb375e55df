/** Lists the conversations of all three agents for one identity, and remembers what each reference stands for. */
import { ageOf } from '@tarrowind/shared/age.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import { type ListingScope, MAX_TASKS } from './choose.ts';
import { ClaudeTranscriptIndex } from './claude-transcripts.ts';
import { discoverCodexTasks } from './codex.ts';
import { discoverCursorTasks } from './cursor.ts';
import type { ExistingTask, ExistingTaskTarget, FoundTask, TaskWorkspace } from './existing-task.ts';
import { resolveWorkspaceRoots } from './folders.ts';
import { type ExistingTasksHost, programIfSignedIn } from './host.ts';
import { existingTaskKey } from './references.ts';

/** For so long after a good listing, Codex's tasks rather go stale on the phone than vanish from it. */
const CODEX_GRACE_MS = 120_000;

export class TaskListing {
  readonly #host: ExistingTasksHost;
  readonly #cancel = new AbortController();
  readonly #transcripts = new ClaudeTranscriptIndex();
  #targets = new Map<string, ExistingTaskTarget>();
  #key: Buffer | undefined;
  #codexListedAt = -Infinity;

  constructor(host: ExistingTasksHost) {
    this.#host = host;
  }

  /** Aborted once this listing is of no more use; so ends all that was begun for it. */
  get signal(): AbortSignal {
    return this.#cancel.signal;
  }

  cancel(): void {
    this.#cancel.abort(new Error('Existing-task discovery was cancelled.'));
  }

  target(reference: string): ExistingTaskTarget | undefined {
    return this.#targets.get(reference);
  }

  /** Newest first. */
  async refresh(allowed: readonly TaskWorkspace[], codex: string | null): Promise<ExistingTask[]> {
    const { signal } = this;
    const host = this.#host;
    signal.throwIfAborted();
    const ownedIds = host.ownedIds();
    this.#key ??= await existingTaskKey(host.secrets, host.hostId());
    const workspaces = await resolveWorkspaceRoots(allowed);
    const scope = { workspaces, ownedIds, key: this.#key, now: host.now(), signal };
    const found = workspaces.length > 0 ? await this.#discover(scope, codex) : [];
    signal.throwIfAborted();
    const newest = found.sort((a, b) => compareTexts(b.task.activity_at, a.task.activity_at)).slice(0, MAX_TASKS);
    this.#targets = new Map(newest.map(({ task, target }) => [task.local_ref, target]));
    return newest.map(({ task }) => task);
  }

  async #discover(scope: ListingScope, codex: string | null): Promise<FoundTask[]> {
    return [
      ...(codex ? await this.#fromCodex(codex, scope) : []),
      ...(await this.#transcripts.discover(scope).catch(() => [])),
      ...(await this.#fromCursor(scope).catch(() => [])),
    ];
  }

  async #fromCodex(codex: string, scope: ListingScope): Promise<FoundTask[]> {
    try {
      const found = await discoverCodexTasks(codex, scope);
      this.#codexListedAt = this.#host.now();
      return found;
    } catch (failure) {
      if (ageOf(this.#codexListedAt, this.#host.now()) <= CODEX_GRACE_MS) throw failure;
      return [];
    }
  }

  async #fromCursor(scope: ListingScope): Promise<FoundTask[]> {
    const cursor = this.#host.cursorOffered() && programIfSignedIn(await this.#host.cursor());
    return cursor ? discoverCursorTasks(cursor, scope) : [];
  }
}
