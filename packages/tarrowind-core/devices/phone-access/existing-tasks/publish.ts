/** Shows the phone the owner's own recent conversations in the allowed folders, anew every half minute. */
import { ageOf } from '@tarrowind/shared/age.ts';
import { RecentActivity } from '../recent-activity/answer-requests.ts';
import { ifBlocked } from '../service-requests.ts';
import { type ExistingTask, type ExistingTaskTarget, namelessTitles, type TaskWorkspace } from './existing-task.ts';
import type { ExistingTasksHost } from './host.ts';
import { TaskListing } from './listing.ts';
import { Outlet } from './outlet.ts';

const PERIOD_MS = 30_000;

const SNAPSHOTS = {
  path: '/agent-control/worker/tasks',
  unsupported:
    'remote control: this Vextal service does not accept existing-task updates; they are not shared until Tarrowind restarts',
  notShared: 'remote control: existing local tasks were not shared',
  localReason: 'local task listing unavailable',
};

export class ExistingTasks {
  readonly #host: ExistingTasksHost;
  readonly #outlet: Outlet;
  readonly #activity: RecentActivity;
  #listing: TaskListing;
  /** As the worker last told them. A folder may be switched off while its conversations are being read. */
  #allowed: readonly TaskWorkspace[] = [];
  #pass: Promise<void> | undefined;
  #publishedAt = Number.NEGATIVE_INFINITY;
  #accepted = false;
  #isStopped = false;

  constructor(host: ExistingTasksHost) {
    this.#host = host;
    this.#outlet = new Outlet(host, SNAPSHOTS);
    this.#activity = new RecentActivity(host, (id) => this.#allows(id));
    this.#listing = new TaskListing(host);
  }

  /** Whether the service has taken a snapshot for this identity, and so knows of such tasks. */
  get accepted(): boolean {
    return this.#accepted;
  }

  /** From now on, nothing of any other folder is sent. */
  allow(workspaces: readonly TaskWorkspace[]): void {
    this.#allowed = workspaces;
  }

  /** Starts a pass in the background, if one is due. */
  schedule(workspaces: readonly TaskWorkspace[], codex: string | null): void {
    this.allow(workspaces);
    if (this.#pass || ageOf(this.#publishedAt, this.#host.now()) < PERIOD_MS) return;
    const listing = this.#listing;
    this.#pass = this.#publish(listing, codex)
      .catch((failure) => this.#outlet.warn(failure, listing.signal))
      .finally(() => {
        this.#pass = undefined;
      });
  }

  /** What a reference stands for. One that is not known is looked for anew, which may fail. */
  async find(
    reference: string,
    workspaces: readonly TaskWorkspace[],
    codex: string | null,
  ): Promise<ExistingTaskTarget | undefined> {
    const listing = this.#listing;
    if (!listing.target(reference)) await this.#pass;
    if (!listing.target(reference)) await listing.refresh(workspaces, codex);
    return listing.target(reference);
  }

  /** Forgets all that belongs to the present identity, and ends what runs for it. */
  reset(): void {
    this.#listing.cancel();
    if (!this.#isStopped) this.#listing = new TaskListing(this.#host);
    this.#activity.forget();
    this.#accepted = false;
    this.#publishedAt = Number.NEGATIVE_INFINITY;
  }

  /** Completes when nothing runs in the background. */
  async settled(): Promise<void> {
    await this.#pass;
    await this.#activity.settled();
  }

  stop(): Promise<void> {
    this.#isStopped = true;
    this.reset();
    return this.settled();
  }

  async #publish(listing: TaskListing, codex: string | null): Promise<void> {
    const { signal } = listing;
    if (!(await this.#outlet.isOpen(signal))) return;
    this.#publishedAt = this.#host.now();
    const tasks = await listing.refresh(this.#allowed, codex);
    const send = (shown: ExistingTask[]) =>
      this.#outlet.send(signal, () => ({ tasks: shown.filter((task) => this.#allows(task.workspace_id)) }));
    // Without any snapshot, the phone could not start Claude Code or Cursor. A title may be what is blocked, too, and some
    // firewalls block whatever is long.
    const silent = tasks.map((task) => ({ ...task, latest_message: null }));
    const reply = await send(tasks)
      .catch(ifBlocked(() => send(silent)))
      .catch(ifBlocked(() => send(silent.map((task) => ({ ...task, title: namelessTitles[task.provider] })))))
      .catch(ifBlocked(() => send([])));
    if (!reply || signal.aborted) return;
    if (reply.ok !== true) throw new Error('Invalid task snapshot response.');
    this.#accepted = true;
    this.#activity.answerDetailRequests(reply.detail_requests, listing);
  }

  #allows(workspaceId: string): boolean {
    return this.#allowed.some(({ id }) => id === workspaceId);
  }
}
