/*
 * Turns the role's approved check commands into runners, keyed by the name of the check. A runner
 * works out its command, passes on a way to confirm that it still holds, and runs it in the role's
 * folder or, elsewhere, with packages lent from there. Failures are logged and thrown on.
 */
import type { CheckCommand } from '@tarrowind/shared/contracts/workflows/steps/check-command.ts';
import { traceForLog } from '@tarrowind/shared/logging/trace-for-log.ts';
import { withLentPackages } from '../../../agent/coding/lent-packages.ts';
import { worktreesFolder } from '../../../agent/coding/worktrees-folder.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import { unavailable } from '../../refusals.ts';
import { workflowCommandCheck } from '../../stage/check-command.ts';
import type { CheckRunner } from '../../stage/required-checks.ts';
import type { ActiveHandoff } from '../active-handoff.ts';

/** A runner for each check that the user gave a command. A model's runs in the worktree that holds its changes. */
export function checkRunners(active: ActiveHandoff): Map<string, CheckRunner> {
  const { approval, service, session, log } = active.host;
  const { modelAgent, cwd } = approval;
  const runnerOf =
    (reviewed: CheckCommand): CheckRunner =>
    async (call) => {
      const derive = async () => {
        await active.recheck();
        return modelAgent ? service.workflowCheckCommand(call.executionId, cwd, modelAgent.id, reviewed) : reviewed;
      };
      const command = await derive();
      // Works the command out a second time when called, role check included, and refuses if it no
      // longer equals the one about to be used.
      const authorize = async () => unavailable.need(sameRecord(await derive(), command));
      const notesFolder = worktreesFolder(service.directory);
      const { persistence } = session.crypto;
      const check = () => workflowCommandCheck({ command, persistence, authorize, notesFolder })(call);
      return command.cwd === cwd ? check() : withLentPackages({ root: command.cwd, repository: cwd }, check);
    };
  const logged =
    (runner: CheckRunner): CheckRunner =>
    (call) =>
      runner(call).catch((failure) => {
        // `call.index` counts from 0, so index 0 is logged as check 1.
        const name = `check ${call.index + 1} of handoff ${active.entry.id.slice(0, 8)}`;
        log.warn(`workflows: ${name} counts as not run (${traceForLog(failure)})`);
        throw failure;
      });
  // Keyed by check name: of two commands for the same check, the later one would replace the
  // earlier.
  return new Map(approval.commandChecks.map((command) => [command.check, logged(runnerOf(command))]));
}
