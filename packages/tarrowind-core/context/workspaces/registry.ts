import { resolve } from 'node:path';
import { ageOf } from '@tarrowind/shared/age.ts';
import {
  isObservedWorkspace,
  NEVER_SEEN,
  type WorkspaceRecord,
  type WorkspaceResolution,
} from '@tarrowind/shared/app-records/workspaces.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { findWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import {
  assertCheckoutAnswers,
  checkoutAnswers,
  isLinkedWorktree,
  resolveGitWorkspaceIdentity,
} from '@tarrowind/shared/workspace/git-identity.ts';
import { isImpossiblePath, isUnsafeWorkspaceRoot } from './allowed-roots.ts';
import { newClaudeProjectRoots } from './claude-projects.ts';
import { collectGitRemotes, findGitRoot } from './git-origin.ts';
import { hazardNotice } from './hazard-notice.ts';
import { AccountProjects, bindingMtime, lookUpWorkspace, type WorkspaceLookup } from './lookup.ts';
import { newRecord, onlyConfirms, withBinding, withLookup } from './records.ts';
import { RefreshCycle } from './refresh-cycle.ts';
import { RegistryFile } from './registry-file.ts';
import { findLocalBinding } from './topology.ts';

const CACHE_LIFE_MS = 30_000;
const FIRST_CYCLE_MS = 15_000;
const CYCLE_PERIOD_MS = 6 * 60 * 60_000;

/** An account and project that the user works in. */
export interface SyncGroup {
  account_id: string;
  project_id: string | null;
}

/** A link that the user has just made. */
interface ExplicitBinding {
  bindingRoot: string;
  accountId: string;
  projectId: string;
  projectName: string;
}

interface CachedResolution {
  resolution: WorkspaceResolution;
  bindingTime: number | null;
  at: number;
}

/** Every folder in which the user works with a coding agent, by its canonical root, with the project it belongs to. */
export class WorkspaceRegistry {
  readonly #log: Logger;
  readonly #notifier: Notifier;
  readonly #onChange: () => void;
  readonly #file = new RegistryFile();
  readonly #records = new Map<string, WorkspaceRecord>();
  readonly #cache = new Map<string, CachedResolution>();
  readonly #projects = new AccountProjects();
  /** When each root was last linked, unlinked or forgotten. A lookup that began before is out of date. */
  readonly #changedAt = new Map<string, number>();
  /** Where agents have started, until `takeStarts` tells. */
  readonly #startedIn = new Set<string>();
  readonly #stopping = new AbortController();
  #timers: NodeJS.Timeout[] = [];
  #loading: Promise<boolean> | undefined;
  /** Whether the folders are to be resolved at the next sign-in: nobody has, or it was for whoever was signed in before. */
  #awaitsSignIn = false;

  /** @param onChange hears of every session, link and lookup that changed a record */
  constructor(log: Logger, notifier: Notifier, onChange: () => void) {
    this.#log = log;
    this.#notifier = notifier;
    this.#onChange = onChange;
  }

  async start(): Promise<void> {
    if (await this.#load()) await this.#persist();
    await this.#seedFromClaudeProjects();
    const cycle = () =>
      this.proactiveCycle().catch((error) => this.#log.debug(`proactive resolve cycle failed: ${errorMessage(error)}`));
    this.#timers = [setTimeout(cycle, FIRST_CYCLE_MS).unref(), setInterval(cycle, CYCLE_PERIOD_MS).unref()];
  }

  async stop(): Promise<void> {
    this.#stopping.abort();
    for (const timer of this.#timers) clearTimeout(timer);
    await this.#file.settled();
  }

  list(): WorkspaceRecord[] {
    return [...this.#records.values()];
  }

  syncGroups(): SyncGroup[] {
    const groups = new Map<string, SyncGroup>();
    for (const { account_id, project_id = null } of this.#records.values()) {
      if (account_id) groups.set(JSON.stringify([account_id, project_id]), { account_id, project_id });
    }
    return [...groups.values()];
  }

  /** The roots in which agents have started since the last call. A new one is told of once its project was looked up. */
  takeStarts(): string[] {
    const started = [...this.#startedIn].filter((root) => this.#records.get(root)?.last_resolved_at);
    for (const root of started) this.#startedIn.delete(root);
    return started;
  }

  /** Whether the session's folder was new. */
  async reportSession(folder: string, host: string): Promise<boolean> {
    const root = await this.#workspaceOf(folder);
    if (!this.#records.has(root) && !(await mayRegister(root, false))) return false;
    const known = this.#records.get(root);
    this.#startedIn.add(root);
    await this.#save({ ...(known ?? newRecord(root, host)), host, last_seen_at: new Date().toISOString() });
    if (known) return false;
    this.#log.info(`registered workspace ${root} (via ${host} session)`);
    // The next cycle makes up for a failure.
    this.resolveWorkspace(folder).catch(() => {});
    return true;
  }

  async resolveWorkspace(folder: string): Promise<WorkspaceResolution> {
    const root = await this.#workspaceOf(folder);
    const cached = this.#cache.get(root);
    if (cached && ageOf(cached.at) < CACHE_LIFE_MS && cached.bindingTime === (await bindingMtime(root))) {
      return { ...cached.resolution, cached: true };
    }
    const lookup = await lookUpWorkspace(root, this.#projects, this.#records);
    if (!lookup) throw new Failure(appFailures.signInEnded, 'not signed in');
    const { resolution, bindingTime } = lookup;
    if (this.#isCurrent(lookup)) this.#cache.set(root, { resolution, bindingTime, at: Date.now() });
    if (!this.#notedAsUnchanged(lookup)) await this.#recordResolution(lookup);
    return resolution;
  }

  async proactiveCycle(): Promise<void> {
    await this.#load();
    const cycle = new RefreshCycle(this.#log, this.#projects, {
      vanished: (root) => this.forget(root),
      resolved: async (lookup) => {
        // A root that was forgotten since the cycle began stays forgotten.
        if (!this.#records.has(lookup.root)) return;
        await this.#noteWorktree(lookup.root);
        await this.#recordResolution(lookup);
        await this.#maybeNotifyHazard(lookup);
      },
    });
    this.#awaitsSignIn = false;
    const wasSignedIn = await cycle.run(this.#records, this.#stopping.signal);
    // A sign-out meanwhile has set it.
    if (!wasSignedIn) this.#awaitsSignIn = true;
  }

  /** Resolves the known folders, if that was not yet done for whoever is signed in. */
  async onTokenChanged(): Promise<void> {
    if (this.#awaitsSignIn) await this.proactiveCycle();
  }

  onSignedOut(): void {
    this.#awaitsSignIn = true;
    this.#cache.clear();
  }

  async recordExplicitBinding(folder: string, binding: ExplicitBinding): Promise<WorkspaceRecord> {
    const [root, bindingRoot] = await Promise.all([this.#canonical(folder), realpathOrResolved(binding.bindingRoot)]);
    const { accountId: account_id, projectId: project_id, projectName: project_name } = binding;
    const known = this.#records.get(root) ?? newRecord(root, 'tarrowind');
    const record = {
      ...withBinding(known, { root: bindingRoot, account_id, project_id }),
      host: 'tarrowind',
      project_name,
      last_seen_at: new Date().toISOString(),
    };
    this.#invalidate(root);
    await this.#save(record);
    return record;
  }

  /** Ends the conflict of a folder's link with its remotes. The binding file stays as it is: it may be read-only. */
  async keepLink(folder: string): Promise<void> {
    const root = await this.#canonical(folder);
    const remotes = await collectGitRemotes(root);
    const record = this.#records.get(root);
    if (!record?.explicitly_bound) return;
    this.#invalidate(root);
    await this.#save({ ...record, hazard: 'none', kept_link: { project_id: record.project_id, remotes } });
  }

  /** Reads anew the binding that applies to each folder, and registers those that are not known yet. */
  async refreshLocalBindings(folders: string[]): Promise<WorkspaceRecord[]> {
    const spellingsByRoot = new Map<string, string[]>();
    for (const folder of folders) {
      // The next cycle makes up for it.
      if (!(await checkoutAnswers(folder))) continue;
      const root = await this.#canonical(folder);
      spellingsByRoot.set(root, [...(spellingsByRoot.get(root) ?? []), folder, resolve(folder)]);
    }
    const refreshed: WorkspaceRecord[] = [];
    const now = Date.now();
    for (const [root, spellings] of spellingsByRoot) {
      const [binding, git] = await Promise.all([findLocalBinding(root), resolveGitWorkspaceIdentity(root)]);
      const isWorktree = git.state === 'worktree' && git.checkout_root === root;
      const isLinked = binding && (binding.root === root || (isWorktree && binding.root === git.repository_root));
      const known = this.#takeOverFrom(spellings, root) ?? newRecord(root, 'tarrowind');
      // A folder that only an agent's list names stays out of sight, unless it or its main checkout was linked itself.
      const isOutOfSight = !isObservedWorkspace(known) && !isLinked;
      // Memory is synced where was worked last. After an unlink that must not be a worktree which only the link brought in.
      const last_seen_at = isOutOfSight ? NEVER_SEEN : new Date(isWorktree ? now - 1 : now).toISOString();
      const record = { ...withBinding(known, binding), root, last_seen_at };
      this.#records.set(root, record);
      this.#invalidate(root);
      refreshed.push(record);
    }
    if (refreshed.length > 0) await this.#persist();
    return refreshed;
  }

  /** Whether the folder was known. */
  async forget(folder: string): Promise<boolean> {
    const root = await this.#canonical(folder);
    if (!this.#records.delete(root)) return false;
    this.#invalidate(root);
    await this.#persist();
    return true;
  }

  /** The checkout that a session's folder lies in, or the folder in that checkout that was linked by itself. */
  async #workspaceOf(folder: string): Promise<string> {
    await assertCheckoutAnswers(folder);
    const [checkout, found] = await Promise.all([findGitRoot(folder), findWorkspaceBinding(folder)]);
    const isLinkedByItself = found && isSameOrInside(found.workspaceRoot, checkout);
    return this.#canonical(isLinkedByItself ? found.workspaceRoot : checkout);
  }

  /** A folder's key. It waits for the load: a hook may call before `start`, and must not write over the stored records. */
  async #canonical(folder: string): Promise<string> {
    await this.#load();
    return realpathOrResolved(folder);
  }

  /** Reads the file, once, and tells whether it should be written anew. */
  #load(): Promise<boolean> {
    this.#loading ??= this.#readFile();
    return this.#loading;
  }

  async #readFile(): Promise<boolean> {
    const stored = await this.#file.read();
    if (!stored) return false;
    for (const record of stored.records) {
      const isLinked = record.explicitly_bound || Boolean(record.project_id);
      const isKept = stored.silent.has(record.root) || (await mayRegister(record.root, isLinked));
      if (isKept) this.#records.set(record.root, record);
    }
    const dropped = stored.records.length - this.#records.size;
    if (dropped > 0) this.#log.info(`dropped ${dropped} unlinked temporary workspace(s)`);
    this.#log.info(`loaded ${this.#records.size} workspace(s) from registry`);
    return stored.outdated || dropped > 0;
  }

  async #seedFromClaudeProjects(): Promise<void> {
    const roots = await newClaudeProjectRoots(this.#records);
    if (roots.length === 0) return;
    for (const root of roots) this.#records.set(root, newRecord(root, 'claude-code', NEVER_SEEN));
    this.#log.info(`seeded ${roots.length} workspace(s) from ~/.claude.json`);
    // Not worth a failed start: the next one finds them again.
    await this.#persist().catch(() => {});
  }

  async #recordResolution(lookup: WorkspaceLookup): Promise<void> {
    const { root, binding } = lookup;
    if (!this.#records.has(root) && !(await mayRegister(root, Boolean(binding)))) return;
    if (!this.#isCurrent(lookup)) return;
    // A prompt may wait for this, and none waits for the disk. The next write makes up for a failure.
    this.#save(withLookup(this.#records.get(root) ?? newRecord(root, 'claude-code'), lookup)).catch(() => {});
  }

  /** Its time waits for the next write, or whatever keeps asking about a folder would rewrite the file twice a minute. */
  #notedAsUnchanged(lookup: WorkspaceLookup): boolean {
    const known = this.#records.get(lookup.root);
    if (!known || !this.#isCurrent(lookup) || !onlyConfirms(known, lookup)) return false;
    this.#records.set(lookup.root, withLookup(known, lookup));
    return true;
  }

  async #maybeNotifyHazard(lookup: WorkspaceLookup): Promise<void> {
    const { root } = lookup;
    const record = this.#records.get(root);
    // Projects would not show a folder that only an agent's list names.
    if (!record || !isObservedWorkspace(record)) return;
    // In an outage every bound checkout looks as if its remote were unknown.
    if (lookup.outcome === 'unanswered' || !this.#isCurrent(lookup)) return;
    const notice = hazardNotice(lookup);
    const signature = notice?.signature ?? '';
    if (signature === (record.notified_hazard ?? '')) return;
    await this.#save({ ...record, notified_hazard: signature });
    if (notice) await this.#notifier.notify(notice);
  }

  /** The record of a root, or else the first under another spelling of it. Those other spellings are removed. */
  #takeOverFrom(spellings: string[], root: string): WorkspaceRecord | undefined {
    const record = [root, ...spellings].map((key) => this.#records.get(key)).find(Boolean);
    for (const alias of spellings.filter((spelling) => spelling !== root)) {
      this.#records.delete(alias);
      this.#invalidate(alias);
    }
    return record;
  }

  #invalidate(root: string): void {
    this.#cache.delete(root);
    this.#changedAt.set(root, performance.now());
  }

  /** After the stop none is: the file may be a newer instance's by then. */
  #isCurrent({ root, startedAt }: WorkspaceLookup): boolean {
    return !this.#stopping.signal.aborted && startedAt >= (this.#changedAt.get(root) ?? startedAt);
  }

  async #save(record: WorkspaceRecord): Promise<void> {
    const isNew = !this.#records.has(record.root);
    this.#records.set(record.root, record);
    await Promise.all([this.#persist(), isNew && this.#noteWorktree(record.root)]);
  }

  /** For when it is gone. The note waits for the next write, and where nobody can tell, the earlier one stands. */
  async #noteWorktree(root: string): Promise<void> {
    const seen_as_worktree = await isLinkedWorktree(root);
    const record = this.#records.get(root);
    if (!record || seen_as_worktree === undefined || seen_as_worktree === Boolean(record.seen_as_worktree)) return;
    this.#records.set(root, { ...record, seen_as_worktree });
  }

  #persist(): Promise<void> {
    this.#onChange();
    return this.#file.write(this.#records);
  }
}

async function mayRegister(root: string, isLinked: boolean): Promise<boolean> {
  return !(await isImpossiblePath(root)) && (isLinked || !(await isUnsafeWorkspaceRoot(root)));
}
