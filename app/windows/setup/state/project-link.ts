import { signal } from '@preact/signals';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import type { SetupBridge } from '../../bridge/contracts.ts';
import type { SavedProgress } from './saved-progress.ts';

export type ProjectMode = 'existing' | 'new';

interface Named {
  id: string;
  name: string;
}

interface AccountChoice extends Named {
  projects: Named[];
}

const SHORTEST_NAME = 2;
export const LONGEST_NAME = 64;

/** The link between a folder and a project, from the first choice until it is saved. */
export class ProjectLink {
  readonly mode = signal<ProjectMode>();
  /** Empty while the catalog cannot be used. */
  readonly accounts = signal<AccountChoice[]>([]);
  readonly draft = signal({ accountId: '', projectId: '', name: '', root: '' });
  readonly confirming = signal(false);
  readonly #bridge: SetupBridge;
  readonly #progress: SavedProgress;

  constructor(bridge: SetupBridge, progress: SavedProgress) {
    this.#bridge = bridge;
    this.#progress = progress;
  }

  get account(): AccountChoice | undefined {
    return this.accounts.value.find(({ id }) => id === this.draft.value.accountId);
  }

  get project(): Named | undefined {
    return this.account?.projects.find(({ id }) => id === this.draft.value.projectId);
  }

  get newName(): string {
    return this.draft.value.name.trim();
  }

  get canReview(): boolean {
    const hasName = this.mode.value === 'new' && this.newName.length >= SHORTEST_NAME;
    return Boolean(this.draft.value.root && this.account && (this.project || hasName));
  }

  /** The mode opens only when the catalog has come or failed, so that the form is never seen empty. */
  async chooseMode(mode: ProjectMode): Promise<void> {
    if (mode !== this.mode.value) this.edit({ projectId: '', name: '' });
    this.accounts.value = [];
    try {
      const { accounts, catalogError } = await this.#bridge.getProjectCatalog();
      this.accounts.value = accounts;
      // The form opens with those that could be read, and the error names the others.
      if (catalogError) throw new Failure(catalogError);
      if (accounts.length === 0) throw new Failure(projectFailures.noAccount);
    } finally {
      this.confirming.value = false;
      this.mode.value = mode;
    }
  }

  edit(changes: Partial<typeof this.draft.value>): void {
    this.draft.value = { ...this.draft.value, ...changes };
  }

  async chooseFolder(): Promise<void> {
    const folder = await this.#bridge.chooseWorkspace();
    if (!folder) return;
    try {
      const { root } = await this.#bridge.getProjectTargets(folder);
      this.edit({ root });
    } catch (failure) {
      // "This folder" in the refusal would else be read as the one that was chosen before.
      this.edit({ root: '' });
      throw failure;
    }
  }

  review(): void {
    this.confirming.value = this.canReview;
  }

  leaveReview(): void {
    this.confirming.value = false;
  }

  async link(): Promise<void> {
    if (!this.draft.value.projectId) await this.#createProject();
    const { root, accountId, projectId } = this.draft.value;
    await this.#bridge.linkProject(root, accountId, projectId);
    await this.#progress.send({ action: 'project-linked', root });
    this.close();
  }

  async skip(): Promise<void> {
    await this.#progress.send({ action: 'defer-project' });
    this.close();
  }

  close(): void {
    this.mode.value = undefined;
    this.confirming.value = false;
  }

  /** From here on it is an existing project: trying again after a failed link does not create a second one. */
  async #createProject(): Promise<void> {
    const { accountId, root } = this.draft.value;
    // Asked again, since a folder that is refused only after the creation leaves a project without one.
    await this.#bridge.getProjectTargets(root);
    const created = await this.#bridge.createSetupProject(accountId, this.newName);
    this.accounts.value = this.accounts.value.map((account) =>
      account.id === accountId ? { ...account, projects: [...account.projects, created] } : account,
    );
    this.edit({ projectId: created.id });
  }
}
