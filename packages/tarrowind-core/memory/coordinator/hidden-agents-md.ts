import { join } from 'node:path';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { driveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { findHidingRepository, type HidingRepository } from '../delivery/hiding-repository.ts';
import { AGENTS_FILE } from '../delivery/owned-files.ts';
import { FolderWatch } from './folder-watch.ts';

/** Git notes where a new worktree lies just after it has made the folder for that. */
const LOOK_AFTER_MS = 250;

/**
 * Git ignores an AGENTS.md that holds nothing but memories, in all worktrees of its repository. As soon as somebody else
 * writes in one, it has to see that: a pull would replace what they wrote, and their next commit leave it out.
 */
export class HiddenAgentsMd {
  readonly #log: Logger;
  readonly #onRelease: () => void;
  readonly #watch = new FolderWatch(() => this.#lookSoon(), 1);
  readonly #looks = new SerialQueue();
  /** All checkouts of the repositories that hide one, and folders that are yet to be looked at. */
  #folders = new Set<string>();
  #timer: NodeJS.Timeout | undefined;
  #stopped = false;

  constructor(log: Logger, onRelease: () => void) {
    this.#log = log;
    this.#onRelease = onRelease;
  }

  /** Never fails. From now on the repositories of these folders are watched too. */
  look(folders: string[] = []): Promise<void> {
    return this.#looks.run(async () => {
      for (const folder of folders) this.#folders.add(folder);
      if (this.#folders.size > 0) await this.#look();
    });
  }

  /** Waits for no look: it takes seconds to find that a drive is away. */
  async stop(): Promise<void> {
    this.#stopped = true;
    clearTimeout(this.#timer);
    await this.#watch.follow([]);
  }

  #lookSoon(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.look(), LOOK_AFTER_MS).unref();
  }

  async #look(): Promise<void> {
    const known = await this.#find();
    const files = known.flatMap(agentsMdsOf);
    const watched: string[] = [];
    // The app waits where a watch begins.
    for (const file of files) if (await driveAnswers(file)) watched.push(file);
    if (this.#stopped) return;
    const worktrees = known.map(({ gitFolder }) => join(gitFolder, 'worktrees'));
    const projects = known.flatMap(({ gitFolder, checkouts }) => [gitFolder, ...checkouts]);
    await this.#watch.follow(worktrees, watched, projects);
    // Only now, or what came in between would be missed.
    const found = await this.#find();
    if (found.flatMap(agentsMdsOf).some((file) => !files.includes(file))) return this.#lookSoon();
    for (const repository of found) await this.#release(repository);
  }

  async #release({ checkouts: [checkout = ''] }: HidingRepository): Promise<void> {
    try {
      const { deliveryTurns, releaseAgentsMd } = await import('../delivery/apply-delivery.ts');
      if (await deliveryTurns.run(() => releaseAgentsMd(checkout))) this.#onRelease();
    } catch (failure) {
      this.#log.debug(`AGENTS.md stays hidden from Git: ${errorMessage(failure)}`);
    }
  }

  async #find(): Promise<HidingRepository[]> {
    const found = new Map<string, HidingRepository>();
    const checkouts = new Set<string>();
    for (const folder of this.#folders) {
      // Its drive may be away, and may be back after the next pass.
      if (checkouts.has(folder) || !(await driveAnswers(folder))) continue;
      const repository = await findHidingRepository(folder).catch(() => undefined);
      if (repository) found.set(repository.gitFolder, repository);
      for (const checkout of repository?.checkouts ?? []) checkouts.add(checkout);
    }
    this.#folders = checkouts;
    return [...found.values()];
  }
}

/** Where one is hidden, or would be. */
function agentsMdsOf({ workspaces }: HidingRepository): string[] {
  return workspaces.flatMap(({ roots }) => roots.map((root) => join(root, AGENTS_FILE)));
}
