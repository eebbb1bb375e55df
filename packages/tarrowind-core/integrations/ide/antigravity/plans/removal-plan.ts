/*
 * Prepares the removal of the one installed plugin as a plan with a single step, and carries that
 * step out. Preparation finds the root that holds the plugin, takes a snapshot of it and chooses
 * between `agy` and a local move; refusals and errors come back as blocked plans. The snapshot
 * travels inside the plan, and applying asserts it again before the step runs. After a successful
 * removal a last check looks at both roots and, for a plugin from the root of `agy`, at the
 * agent's own list. A failure of that check turns the step into a failed one.
 */
import { randomUUID } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import type { IntegrationPlanStep } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { because, failedStep } from '../../../failures.ts';
import { isSameIdentity } from '../../../files/entry-identity.ts';
import type { AgentProgram, IntegrationSession } from '../../../hosts/integration-session.ts';
import { inventoryText } from '../../../inventory/lenient-json.ts';
import { parsePluginInventoryRecord } from '../../../inventory/plugin-state.ts';
import { issueBlockedPlan } from '../../../plans/blocked-plan.ts';
import { hasExactSteps, managedStep } from '../../../plans/plan.ts';
import { type IssuedPlan, issuePlan } from '../../../plans/prepared-plan.ts';
import { runSteps } from '../../../plans/run-steps.ts';
import { type CommandResult, succeeded } from '../../../runtime/command-runner.ts';
import { archivesFolder } from '../archives.ts';
import { captureAntigravityInstalledGuards } from '../installed-guard.ts';
import { snapshotAntigravityPlugin } from '../owned-plugin.ts';
import {
  AGY_UNINSTALL,
  type AntigravityUninstallPlan,
  assertAntigravityUninstallCompleted,
  assertAntigravityUninstallGuard,
  SELECTED,
  uninstallAntigravityCliPluginWithArchive,
  uninstallAntigravityLocalPlugin,
} from '../remove-plugin.ts';

const told = agentFailures.antigravity;
const refuse = (refusal: Failure) => issueBlockedPlan('antigravity', 'uninstall', refusal);
const blocked = (sentence: Sentence, reason: string) => refuse(new Failure(sentence, reason));

export async function prepareAntigravityUninstallPlan(
  session: IntegrationSession,
  isDetected: boolean,
): Promise<IssuedPlan> {
  if (!isDetected) {
    return blocked(told.notFound, 'Antigravity has not been detected. Refresh integrations before removing Vextal.');
  }
  try {
    const { 'managed-ide': managed, agy: ofAgy } = await captureAntigravityInstalledGuards(session.home);
    if (managed.plugin && ofAgy.plugin) {
      const reason =
        'Vextal is installed in both Antigravity plugin roots. Resolve the duplicate before removing either copy.';
      return refuse(new Failure(told.installedTwice, reason, { path: managed.destination }));
    }
    // Both roots being full is ruled out above, and the app's root is the fallback. So a missing
    // `guard.plugin` below means that neither root has the plugin.
    const [guard, alternate] = ofAgy.plugin ? [ofAgy, managed] : [managed, ofAgy];
    if (!guard.plugin) {
      return blocked(told.notInstalled, 'No exact Tarrowind-owned native Vextal plugin is installed in Antigravity.');
    }
    // Falsy for a plugin in the app's root, even when `agy` is available. That leaves `agy`
    // undefined further down and leads to the local move.
    const program = ofAgy.plugin && session.programs.get('antigravity');
    if (ofAgy.plugin && !program) {
      return blocked(
        told.managerMissing,
        'The installed Vextal plugin belongs to the Antigravity CLI manager, but agy is unavailable. Restore agy and refresh before removal so its registry is cleaned safely.',
      );
    }
    // What cannot be kept is better known before anything moves.
    await archivesFolder(session.home, false);
    const plugin = await snapshotAntigravityPlugin(guard.destination, SELECTED);
    // The guard was captured before the snapshot. A plugin updated or replaced in between differs
    // in version or identity, and must not be removed on the strength of the earlier look.
    if (plugin.version !== guard.plugin.version || !isSameIdentity(plugin.identity, guard.plugin.identity)) {
      throw new Failure(told.changed, 'Antigravity plugin identity changed while preparing the removal');
    }
    // A plugin in the root of `agy` can also end up without `agy` here, when its list denies the
    // plugin. `installMode` stays `agy` all the same, so the list is still asked after the
    // removal.
    const agy = program && (await mayRemove(session)) ? program : undefined;
    return issueRemovalPlan(session, agy, {
      id: randomUUID(),
      realHome: await realpath(session.home),
      installMode: guard.installMode,
      pluginPath: guard.destination,
      alternatePluginPath: alternate.destination,
      plugin,
    });
  } catch (error) {
    return refuse(because('Tarrowind could not safely prepare the owned Antigravity removal', error));
  }
}

/** Since 1.0.2, `agy` neither lists nor removes what lies in its former root. */
async function mayRemove(session: IntegrationSession): Promise<boolean> {
  // Only a list that was read and says `installed: false` rules `agy` out. A failed command or an
  // unclear answer keeps `agy` in charge, because a local move would leave its registry untouched.
  const listed = await session.askForList('antigravity', session.hosts.antigravity.inventoryArgs);
  return !succeeded(listed) || parsePluginInventoryRecord(inventoryText(listed)).installed !== false;
}

/** Without `agy`, the plugin is moved away here. */
function issueRemovalPlan(
  session: IntegrationSession,
  agy: AgentProgram | undefined,
  removal: AntigravityUninstallPlan,
): IssuedPlan {
  const { version } = removal.plugin;
  const steps = [removalStep(agy, removal)];
  return issuePlan(
    {
      hostId: 'antigravity',
      action: 'uninstall',
      status: 'ready',
      steps,
      restartRequired: true,
      targetVersion: version,
      activationInstruction: 'Restart or reload Antigravity so it releases the removed Vextal plugin.',
    },
    {
      // Besides the steps, the version must match the snapshot. With `agy`, the program must also
      // still be the one seen at the preview.
      matchesAllowlist: (plan) =>
        plan.targetVersion === version &&
        hasExactSteps(plan, steps) &&
        (!agy || session.stillRunsAs('antigravity', agy)),
      async apply(plan) {
        // Time may have passed since the preview. A change throws here, before `runSteps`, so no
        // step has begun.
        await assertAntigravityUninstallGuard(session.home, removal);
        return runSteps(plan, () => removeAndConfirm(session, agy, removal));
      },
      // A removal prepares nothing on the disk that would have to be released.
      discard: async () => {},
    },
  );
}

function removalStep(agy: AgentProgram | undefined, removal: AntigravityUninstallPlan): IntegrationPlanStep {
  if (agy) {
    const description =
      'Archive the exact Vextal plugin tree, then remove it through Antigravity and clean its plugin registry';
    // The description names the archive too, though the command does not make it: the copy is
    // taken by Tarrowind just before the command runs.
    return { executable: agy.executable, args: AGY_UNINSTALL, description };
  }
  return managedStep(
    'managed-uninstall',
    ['uninstall-owned-native-plugin', removal.pluginPath],
    `Remove Tarrowind-managed native Vextal ${removal.plugin.version} from Antigravity and preserve a reversible archive`,
  );
}

async function removeAndConfirm(
  session: IntegrationSession,
  agy: AgentProgram | undefined,
  removal: AntigravityUninstallPlan,
): Promise<CommandResult> {
  // Goes by `agy` and not by the root, so a plugin that `agy` no longer lists is moved away
  // locally.
  const result = agy
    ? await uninstallAntigravityCliPluginWithArchive(session, agy, removal)
    : await uninstallAntigravityLocalPlugin(session.home, removal);
  try {
    // A failed removal is passed on as it is; checking for absence would only hide its cause. When
    // the check itself fails, the stdout of the removal is kept in the failed step.
    if (succeeded(result)) await assertAntigravityUninstallCompleted(session, removal);
    return result;
  } catch (error) {
    return { ...failedStep(error, 'ANTIGRAVITY_UNINSTALL_VERIFY_FAILED'), stdout: result.stdout };
  }
}
