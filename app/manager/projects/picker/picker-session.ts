/*
 * Carries one opening of the picker from loading its data through checking, creating and linking
 * to the close. Loading and applying both run inside one wrapper that raises the busy flag, clears
 * the old error and shows a new one. Each awaited answer passes a gate that throws once the
 * session is closed, so no later step starts. Applying reads accounts and links afresh, because
 * the choices may be stale by the time the user decides.
 */
import { signal } from '@preact/signals';
import type { ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { errorPlace } from '../../../windows/kit/error-place.ts';
import { bridge } from '../../frame/bridge.ts';
import { send } from '../../frame/page-events.ts';
import { loadProjects } from '../load-projects.ts';
import {
  type Choices,
  firstChoices,
  isSameProject,
  type Memberships,
  type PickerRequest,
  type ProjectEntry,
  projectPickerCurrentLink,
} from './choices.ts';

/**
 * Also the fallback for a failed load, which runs through the same wrapper.
 */
const LINK_FAILURE = 'Tarrowind couldn’t link this folder. Check the project and folder you selected, then retry.';

/** The picker from one opening to its closing. Once it is closed, what was under way goes no further. */
export class PickerSession {
  readonly request: PickerRequest;
  /** Absent until they have loaded. */
  readonly choices = signal<Choices | undefined>();
  readonly busy = signal(false);
  readonly errors = errorPlace();
  /**
   * An abort signal fires once, so closing twice runs the callback a single time.
   */
  readonly #closing = new AbortController();

  constructor(request: PickerRequest, onClosed: () => void) {
    this.request = request;
    this.#closing.signal.addEventListener('abort', onClosed);
  }

  close(): void {
    this.#closing.abort();
  }

  /**
   * Does nothing before the choices have loaded. A new object is assigned because a signal
   * notifies on a new value, not on a change inside the old one.
   */
  change(changes: Partial<Choices>): void {
    if (this.choices.value) this.choices.value = { ...this.choices.value, ...changes };
  }

  load(): Promise<void> {
    return this.#work(async () => {
      const targets = await this.#whileOpen(bridge.getProjectTargets(this.request.root));
      // The root in the answer is the owner folder, which may differ from the one asked about, as
      // with a worktree.
      if (!Array.isArray(targets.projects) || !targets.root) throw new Failure(UNEXPLAINED);
      const catalog = await this.#whileOpen(bridge.getProjectCatalog());
      const memberships = await this.#memberships(catalog);
      // This throws if there is no account to start with, and the choices then stay absent.
      this.choices.value = firstChoices(targets, catalog, memberships, this.request);
      // Shown beside usable choices: accounts that were read can still be linked while others are
      // missing.
      if (memberships.catalogError) this.errors.show(memberships.catalogError);
    });
  }

  apply(choices: Choices): Promise<void> {
    // Taken from the choices passed in, so edits made during the work don't alter what is linked.
    const { owner, accountId, creating, selected, currentLink, inConflict } = choices;
    return this.#work(async () => {
      // Checked before the creation, so that no project is made in an account that is no longer
      // listed.
      await this.#checkAccount(accountId);
      const project = creating ? await this.#create(choices) : selected;
      if (!project) return;
      const keeps = isSameProject(project, currentLink);
      if (keeps) await this.#checkLink(owner, project);
      // Checked again, as creating the project or checking the link took time in which the
      // accounts may have changed.
      await this.#checkAccount(accountId);
      // Keeping writes no link. It settles the conflicting folders, and with none it asks nothing
      // of the bridge. Closing doesn't withdraw a request already sent, but the steps after it are
      // skipped.
      await this.#whileOpen<unknown>(
        keeps
          ? Promise.all(inConflict.map((root) => bridge.keepLink(root)))
          : bridge.linkProject(owner, accountId, project.id),
      );

      const { root, nativeContext } = this.request;
      // Selects the folder that was asked for, not its owner: tasks run in the worktree even
      // though the link belongs to the owner.
      if (nativeContext) await this.#whileOpen(bridge.nativeAgent.selectWorkspace(root));
      this.close();
      if (nativeContext) send('vextal:project-linked', { root });
      else void loadProjects();
    });
  }

  /** The new project is chosen at once, so that a retry after a later failure links it and creates no second one. */
  async #create({ owner, accountId, accounts, projects, newName }: Choices): Promise<ProjectEntry> {
    const wanted = newName.trim();
    // Measured after trimming, so a single letter between spaces is refused.
    if (wanted.length < 2 || wanted.length > 64) throw new Failure(projectFailures.nameLength);
    // Asked again, since a folder that is refused only after the creation leaves a project without one.
    await this.#whileOpen(bridge.getProjectTargets(owner));
    const { id, name } = await this.#whileOpen(bridge.createSetupProject(accountId, wanted));
    const accountName = accounts.find((account) => account.id === accountId)?.name ?? '';
    const project = { id, name, accountId, accountName };
    // Searching for the new name brings its row into view however long the list is, and leaving
    // creating mode makes the next press use the selection.
    this.change({
      projects: [...projects, project],
      selected: project,
      leading: project,
      creating: false,
      search: name,
    });
    return project;
  }

  async #checkAccount(accountId: string): Promise<void> {
    // Called without a known catalog, which forces a fresh read.
    const { accounts, catalogError } = await this.#memberships();
    if (accounts.some(({ id }) => id === accountId)) return;
    throw new Failure(catalogError ?? projectFailures.accountChanged);
  }

  async #checkLink(owner: string, project: ProjectEntry): Promise<void> {
    const [targets, catalog] = await this.#whileOpen(
      Promise.all([bridge.getProjectTargets(owner), bridge.getProjectCatalog()]),
    );
    // Both must still hold: the folder resolves to the same owner, and its checkouts still agree
    // on the project shown as the current link.
    if (targets.root === owner && isSameProject(projectPickerCurrentLink(catalog, owner, targets.projects), project))
      return;
    throw new Failure(UNEXPLAINED);
  }

  /**
   * An agent's panel has its own list of accounts. Otherwise the catalog serves, and loading
   * passes the one it has just read to save a second request.
   */
  async #memberships(known?: ProjectCatalog): Promise<Memberships> {
    if (this.request.nativeContext) return this.#whileOpen(bridge.nativeAgent.projectCatalog());
    return known ?? this.#whileOpen(bridge.getProjectCatalog());
  }

  async #work(steps: () => Promise<void>): Promise<void> {
    this.busy.value = true;
    this.errors.clear();
    // Failures end here, so the busy flag is lowered afterwards in either case. The abort thrown
    // after closing lands here too, when the dialog is already gone.
    await steps().catch((failure) => this.errors.show(failure, { fallback: LINK_FAILURE }));
    this.busy.value = false;
  }

  async #whileOpen<Answer>(request: Promise<Answer>): Promise<Answer> {
    const answer = await request;
    // Looks after the answer has come, so the request itself runs to its end and only what follows
    // is stopped.
    this.#closing.signal.throwIfAborted();
    return answer;
  }
}
