import { stat } from 'node:fs/promises';
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { isMissing } from '@tarrowind/shared/files/is-missing.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { keepBindingOutOfGit } from '@tarrowind/shared/workspace/binding.ts';
import { checkoutAnswers } from '@tarrowind/shared/workspace/git-identity.ts';
import { type AccountProjects, lookUpWorkspace, type WorkspaceLookup, type WorkspaceRecords } from './lookup.ts';
import { repairStaleBinding } from './stale-binding.ts';
import { findLocalBinding } from './topology.ts';

const PRUNE_AFTER_MS = 168 * 60 * 60_000;
const AGENT_WORKTREE = /(?:^|[\\/])\.claude[\\/]worktrees[\\/][^\\/]/;

/** Where a cycle's findings go. */
export interface CycleFindings {
  vanished(root: string): Promise<unknown>;
  resolved(lookup: WorkspaceLookup): Promise<void>;
}

/** One walk over the workspaces: prunes those that vanished, resolves the others again and repairs stale bindings. */
export class RefreshCycle {
  readonly #log: Logger;
  readonly #findings: CycleFindings;
  readonly #projects: AccountProjects;

  constructor(log: Logger, projects: AccountProjects, findings: CycleFindings) {
    this.#log = log;
    this.#projects = projects;
    this.#findings = findings;
  }

  /**
   * Goes one workspace at a time, which leaves the file threads to the hooks.
   *
   * @returns whether somebody was signed in to the end; without them nothing can be resolved
   */
  async run(records: WorkspaceRecords, stop: AbortSignal): Promise<boolean> {
    if (records.size === 0) return true;
    this.#log.debug(`proactive resolve cycle over ${records.size} workspace(s)`);
    this.#projects.clear();
    for (const record of [...records.values()]) {
      if (!(await checkoutAnswers(record.root))) continue;
      const exists = await stat(record.root).catch(() => undefined);
      if (stop.aborted) return true;
      if (!exists) {
        await this.#pruneIfDue(record);
        continue;
      }
      try {
        const lookup = await lookUpWorkspace(record.root, this.#projects, records);
        if (!lookup) return false;
        if (stop.aborted) return true;
        await this.#findings.resolved(await this.#withBindingRepaired(lookup));
        // Earlier versions left that to whoever committed.
        if (lookup.binding) await keepBindingOutOfGit(lookup.binding.root);
      } catch (error) {
        this.#log.debug(`proactive resolve failed for ${record.root}: ${errorMessage(error)}`);
      }
    }
    return true;
  }

  async #pruneIfDue(record: WorkspaceRecord): Promise<void> {
    const why = await whyPruned(record);
    if (!why) return;
    this.#log.info(`pruning vanished workspace ${record.root} (${why})`);
    await this.#findings.vanished(record.root);
  }

  async #withBindingRepaired(lookup: WorkspaceLookup): Promise<WorkspaceLookup> {
    const { root, binding, resolution: resolved, api } = lookup;
    const { account_id, project_id } = resolved;
    if (!binding?.project_id || !account_id || !project_id || binding.project_id === project_id) return lookup;
    const knownProjectIds = new Set((await this.#projects.list(api, account_id)).map(({ id }) => id));
    // The user may have linked or unlinked the folder while the service was asked.
    if ((await findLocalBinding(root))?.project_id !== binding.project_id) return lookup;
    const { repaired } = await repairStaleBinding({ bindingRoot: binding.root, binding, resolved, knownProjectIds });
    if (!repaired) return lookup;
    this.#log.info(`repaired stale workspace pin ${root}: ${binding.project_id} → ${project_id}`);
    return { ...lookup, binding: { ...binding, project_id } };
  }
}

async function whyPruned(record: WorkspaceRecord): Promise<string | undefined> {
  if (AGENT_WORKTREE.test(record.root)) return 'ephemeral agent worktree';
  // The tray would ask for its review, and Projects leaves it out. A linked one stays, for its drive may be away.
  const isUnlinkedWorktree = record.seen_as_worktree && !record.explicitly_bound && !record.project_id;
  // Projects still shows one that is only out of reach.
  if (isUnlinkedWorktree && (await isMissing(record.root).catch(() => false))) return 'unlinked worktree';
  return Date.now() - Date.parse(record.last_seen_at) > PRUNE_AFTER_MS ? 'missing for over a week' : undefined;
}
