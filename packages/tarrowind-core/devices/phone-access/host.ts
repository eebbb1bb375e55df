/*
 * Builds the sessions, the continued tasks, the command runner and the delivery around one shared
 * journal. They meet through callbacks: a turn that ends goes from the sessions to the continued
 * tasks, and the delivery asks the sessions for a waiting approval.
 */
import { CliSessions, type CliSessionsOptions } from './commands/cli-sessions.ts';
import { ContinuedTasks, type ContinuedTasksOptions } from './commands/continue-task.ts';
import { RemoteCommandRunner, type RemoteCommandRunnerOptions } from './commands/execute.ts';
import { Delivery, type DeliveryOptions } from './journal/delivery.ts';
import type { Journal } from './journal/journal.ts';

export type HostOptions = Pick<CliSessionsOptions, 'log' | 'journal' | 'claude' | 'cursor'> &
  Pick<ContinuedTasksOptions, 'existingTasks'> &
  Pick<RemoteCommandRunnerOptions, 'secrets'> &
  Pick<DeliveryOptions, 'post'>;

/** This computer as one signed-in identity knows it. Nothing here outlasts a change of identity. */
export class Host {
  readonly journal: Journal;
  readonly sessions: CliSessions;
  readonly commands: RemoteCommandRunner;
  readonly delivery: Delivery;
  /** As in the reply to the last poll. */
  features: unknown[] = [];
  readonly #continued: ContinuedTasks;

  constructor(options: HostOptions) {
    // Looks at the features on each call, so a later poll takes effect without building anything
    // anew.
    const takesApprovals = () => this.isOffered('approvals');
    // The sessions do not exist yet at this point, so they are looked up only when the pids are
    // asked for.
    const continued = new ContinuedTasks({ ...options, ownPids: () => this.sessions.pids() });
    const sessions = new CliSessions({
      ...options,
      takesApprovals,
      onTurnEnd: (session) => continued.remember(session),
    });
    this.journal = options.journal;
    this.sessions = sessions;
    this.commands = new RemoteCommandRunner({ ...options, sessions, continued });
    this.delivery = new Delivery({
      ...options,
      // Undefined keeps the approval field out of a batch, while null is sent along.
      waitingApproval: (id) => (takesApprovals() ? sessions.waitingApproval(id) : undefined),
    });
    this.#continued = continued;
  }

  isOffered(feature: 'approvals' | 'cursor'): boolean {
    return this.features.includes(feature);
  }

  /** Ends its agents and its writes. It can be used again afterwards. */
  async close(): Promise<void> {
    // Sessions go first, as a turn that ends here still reaches the continued tasks. The journal
    // goes last, to cover the writes begun before.
    await this.sessions.closeAll();
    await this.#continued.settled();
    await this.journal.settled();
  }
}
