/** Carries out an install or an update. With legacy wiring, the plugin and the wiring change together or not at all. */
import type {
  IntegrationApplyResult,
  IntegrationPlan,
  IntegrationPlanStep,
} from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { AgentProgram, HostSession } from '../../../hosts/host-session.ts';
import { runSteps } from '../../../plans/run-steps.ts';
import type { PreparedArtifact } from '../../../releases/prepare-artifact.ts';
import { type CommandResult, failureResult, succeeded } from '../../../runtime/command-runner.ts';
import { assertPreparedAntigravityTree, verifyAntigravityTree } from '../../prepared-tree.ts';
import { runAgy } from '../agy-command.ts';
import { installAntigravityIdePlugin } from '../install-plugin.ts';
import { type AntigravityInstalledGuard, assertAntigravityInstalledGuard } from '../installed-guard.ts';
import { beginAntigravityNativeRollback } from '../legacy/begin.ts';
import { applyAntigravityLegacyMigration } from '../legacy/migrate.ts';
import { readAntigravityPluginVersion } from '../owned-plugin.ts';
import { recoverAntigravityOuterTransaction } from '../settle-all.ts';
import type { AntigravityLegacySnapshot } from '../wiring/snapshot.ts';

/** All that the preview rested on. */
export interface PreparedInstall {
  artifact: PreparedArtifact;
  target: AntigravityInstalledGuard;
  /** The other root, which must stay as it was. */
  alternate: AntigravityInstalledGuard;
  legacy: AntigravityLegacySnapshot | undefined;
  /** Present exactly when the target is its root. */
  agy: AgentProgram | undefined;
}

export async function applyAntigravityInstall(
  session: HostSession,
  plan: IntegrationPlan,
  install: PreparedInstall,
): Promise<IntegrationApplyResult> {
  await assertPreparedAntigravityTree(install.artifact);
  await assertAntigravityInstalledGuard(session.home, install.alternate);
  if (install.legacy) return installAndMigrate(session, plan, install, install.legacy);
  return runSteps(plan, (step) => installAlone(session, step, install));
}

async function installAlone(
  session: HostSession,
  step: IntegrationPlanStep,
  { artifact, target, agy }: PreparedInstall,
): Promise<CommandResult> {
  if (!agy) return installAntigravityIdePlugin(session.home, artifact, target);
  await assertAntigravityInstalledGuard(session.home, target);
  // The folder is the business of agy, so all that is asked of it is the version.
  return verified(await runAgy(session, agy, step.args), async () => {
    const version = await readAntigravityPluginVersion(target.destination, 'installed Antigravity Vextal plugin');
    if (version !== artifact.version) throw new Error(`Vextal ${version} is still installed`);
  });
}

async function installAndMigrate(
  session: HostSession,
  plan: IntegrationPlan,
  { artifact, target, agy }: PreparedInstall,
  legacy: AntigravityLegacySnapshot,
): Promise<IntegrationApplyResult> {
  const { home } = session;
  const journal = await beginAntigravityNativeRollback(home, artifact, legacy, target);

  async function perform(step: IntegrationPlanStep): Promise<CommandResult> {
    if (step.kind === 'managed-legacy-cleanup') return applyAntigravityLegacyMigration(legacy, journal);
    const result = await (agy ? runAgy(session, agy, step.args) : installAntigravityIdePlugin(home, artifact));
    return verified(result, () => verifyAntigravityTree(target.destination, artifact.files));
  }

  const outcome = await runSteps(plan, async (step) => {
    const result = await perform(step);
    try {
      if (!succeeded(result)) await recoverAntigravityOuterTransaction(home);
      return result;
    } catch (error) {
      return { ...result, stderr: `${result.stderr.trim()}; native rollback needs attention: ${errorMessage(error)}` };
    }
  });
  if (outcome.ok) await recoverAntigravityOuterTransaction(home);
  return outcome;
}

async function verified(result: CommandResult, verify: () => Promise<void>): Promise<CommandResult> {
  try {
    if (succeeded(result)) await verify();
    return result;
  } catch (error) {
    const stderr = `Native Antigravity plugin verification failed: ${errorMessage(error)}`;
    return { ...failureResult(stderr, 'NATIVE_INSTALL_VERIFY_FAILED'), stdout: result.stdout };
  }
}
