import { randomUUID } from 'node:crypto';
import { sinceStart } from '@tarrowind/shared/network/service-clock.ts';
import { endFamily, hasOlderMembers } from '@tarrowind/shared/processes/process-family.ts';

/**
 * What an agent's turns have started. What runs when a turn finishes stays: it may be a server that its user wanted. The
 * rest ends with the turn that failed, or with an agent that was cut off.
 */
export class AgentPrograms {
  /** The mark that all of it inherits. The agents of one conversation may share it. */
  readonly family: string;
  /** While it runs. */
  agent: number | undefined;
  /** What ran at this moment stays. By `sinceStart`. */
  since = sinceStart();

  constructor(family: string = randomUUID()) {
    this.family = family;
  }

  turnFinished(): void {
    this.since = sinceStart();
  }

  async endUnfinished(): Promise<void> {
    await endFamily(this.family, this);
  }

  /** Whether finished turns have left anything running. Most of that would go with its agent. */
  async leftRunning(): Promise<boolean> {
    return hasOlderMembers(this.family, { since: this.since, agent: this.agent });
  }
}
