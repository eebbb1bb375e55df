import { failedStep } from '../../failures.ts';
import type { AgentProgram, IntegrationSession } from '../../hosts/integration-session.ts';
import type { CommandResult } from '../../runtime/command-runner.ts';
import { runNotedCommand } from '../running-command.ts';
import { transactionFolder } from './legacy/journal-place.ts';

/** Runs a command that changes the root of `agy`. If we die meanwhile, the next start leaves it to finish. */
export async function runAgy(
  session: IntegrationSession,
  agy: AgentProgram,
  args: readonly string[],
): Promise<CommandResult> {
  try {
    return await runNotedCommand(session, agy, args, await transactionFolder(session.home, true));
  } catch (error) {
    return failedStep(error);
  }
}
