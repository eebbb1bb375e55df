/** Answers the service's requests for what lately happened in a conversation that it was shown. */
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { textOf } from '../../../agent/cli/sessions/lines.ts';
import type { ExistingTaskTarget } from '../existing-tasks/existing-task.ts';
import { type ExistingTasksHost, programIfSignedIn } from '../existing-tasks/host.ts';
import type { TaskListing } from '../existing-tasks/listing.ts';
import { Outlet } from '../existing-tasks/outlet.ts';
import { ifBlocked } from '../service-requests.ts';
import { composeTaskDetail, type DetailLevel, fingerprintOf, type TaskDetail } from './detail.ts';
import { TaskDetailCache } from './detail-cache.ts';
import { readActivity } from './read-activity.ts';
import { summarizeTaskLog } from './summary.ts';

const MAX_REQUESTS = 5;

const DETAILS = {
  path: '/agent-control/worker/tasks/detail',
  unsupported:
    'remote control: this Vextal service does not accept task catch-up detail; the phone shows the latest message only',
  notShared: "remote control: a task's recent activity was not shared",
  localReason: 'local task reading unavailable',
};

interface DetailRequest {
  reference: string;
  level: DetailLevel;
  target: ExistingTaskTarget;
}

export class RecentActivity {
  readonly #host: ExistingTasksHost;
  readonly #allowsWorkspace: (id: string) => boolean;
  readonly #outlet: Outlet;
  readonly #cache: TaskDetailCache;
  #pass: Promise<void> | undefined;

  constructor(host: ExistingTasksHost, allowsWorkspace: (id: string) => boolean) {
    this.#host = host;
    this.#allowsWorkspace = allowsWorkspace;
    this.#outlet = new Outlet(host, DETAILS);
    this.#cache = new TaskDetailCache(() => host.now());
  }

  /** Starts a pass in the background, unless one runs. The service asks again for what it still wants. */
  answerDetailRequests(asked: unknown, listing: TaskListing): void {
    if (this.#pass || !Array.isArray(asked)) return;
    const requests = asked.slice(0, MAX_REQUESTS).flatMap((request): DetailRequest | [] => {
      const reference = textOf(fieldsOf(request).local_ref) ?? '';
      const target = listing.target(reference);
      return target ? { reference, target, level: request.level === 'full' ? 'full' : 'compact' } : [];
    });
    this.#pass = this.#answer(requests, listing.signal)
      .catch((failure) => this.#outlet.warn(failure, listing.signal))
      .finally(() => {
        this.#pass = undefined;
      });
  }

  forget(): void {
    this.#cache.forget();
  }

  async settled(): Promise<void> {
    await this.#pass;
  }

  async #answer(requests: DetailRequest[], signal: AbortSignal): Promise<void> {
    const built: (DetailRequest & { detail: TaskDetail })[] = [];
    const isAllowed = ({ target }: DetailRequest) => this.#allowsWorkspace(target.workspaceId);
    for (const request of requests) {
      if (!isAllowed(request) || this.#cache.fresh(request.reference, request.level)) continue;
      if (!(await this.#outlet.isOpen(signal))) return;
      const detail = await this.#buildTaskDetail(request, signal).catch(() => undefined);
      if (detail) built.push({ ...request, detail });
    }
    if (!built.some(isAllowed)) return;
    const send = (shown: typeof built) =>
      this.#outlet.send(signal, () => ({
        details: shown.filter(isAllowed).map(({ reference, detail }) => ({ local_ref: reference, ...detail })),
      }));
    // The service goes on asking for one that is blocked, which would hold back all others each time.
    const sendEach = async () => {
      for (const one of built) await send([one]).catch((failure) => this.#outlet.warn(failure, signal));
    };
    await send(built).catch(ifBlocked(sendEach));
  }

  async #buildTaskDetail({ reference, target, level }: DetailRequest, signal: AbortSignal) {
    const host = this.#host;
    const activity = await readActivity(target, {
      codex: target.provider === 'codex' ? await host.executable() : null,
      cursor: target.provider === 'cursor' ? programIfSignedIn(await host.cursor()) : null,
      now: host.now(),
      signal,
    });
    if (activity.entries.length === 0) return undefined;
    const fingerprint = fingerprintOf(activity.entries);
    const claude = programIfSignedIn(await host.claude());
    const summary =
      this.#cache.reusableSummary(reference, fingerprint) ??
      (claude && (await summarizeTaskLog(activity.entries, claude, signal)));
    signal.throwIfAborted();
    this.#cache.record(reference, { fingerprint, summary, level });
    return composeTaskDetail(activity, level, summary, host.now());
  }
}
