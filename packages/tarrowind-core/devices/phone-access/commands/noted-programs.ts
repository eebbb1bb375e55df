/** An agent that phone access started must not go on working after a kill of the app, where nobody can stop it. */
import { spawn } from 'node:child_process';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { endOrphanedProcesses, forgetProcess, noteProcess } from '@tarrowind/shared/processes/process-notes.ts';
import { AgentPrograms } from '../../../agent/cli/sessions/agent-programs.ts';
import type { SpawnProcess } from '../../../agent/cli/sessions/contract.ts';

const notesFolder = () => userConfigPath('remote-control-processes');

export class NotedPrograms extends AgentPrograms {
  /**
   * End of a chain of writes. Each note waits for the one before it, and a failed one is swallowed
   * so that later notes still run.
   */
  #noted = Promise.resolve();

  readonly spawn: SpawnProcess = (program, args, options) => {
    const child = spawn(program, args, options);
    const { pid } = child;
    if (pid) {
      this.#note(pid);
      // The chain is read when the process exits, so forgetting waits for every note queued by
      // then and can't be overtaken by one.
      child.once('exit', () => void this.#noted.then(() => forgetProcess(notesFolder(), pid)));
    }
    return child;
  };

  override turnFinished(): void {
    super.turnFinished();
    // The note joins the same chain, behind whatever was queued before this turn ended.
    if (this.agent) this.#note(this.agent);
  }

  #note(pid: number): void {
    this.#noted = this.#noted.then(() => noteProcess(notesFolder(), pid, this)).catch(() => {});
  }
}

export async function endAgentsOfEarlierStart(): Promise<void> {
  await endOrphanedProcesses(notesFolder());
}
