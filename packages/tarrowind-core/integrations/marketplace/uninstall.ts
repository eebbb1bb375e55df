/** Removes the plugin from Claude Code or Codex by the agent's own command, after keeping a copy of exactly what goes. */
import type { IntegrationPlanStep } from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { because, commandFailureText, failedStep, failureOf } from '../failures.ts';
import { archiveNativePlugin, type PluginTreeSnapshot } from '../files/plugin-archive.ts';
import { agentFolders } from '../hosts/host-table.ts';
import type { AgentProgram, IntegrationSession } from '../hosts/integration-session.ts';
import { resolveAgentFolder } from '../inventory/agent-folder.ts';
import { inventoryText, parseJsonLenient } from '../inventory/lenient-json.ts';
import { type MarketplaceState, normalizeGitSource } from '../inventory/marketplace-state.ts';
import {
  findProductPluginRecords,
  type InstalledPluginRecord,
  readNativePluginInventory,
} from '../inventory/plugin-records.ts';
import { assertNativePluginUnchanged, captureNativePluginTree, findNativePlugin } from '../inventory/plugin-tree.ts';
import { isForProject } from '../inventory/record-fields.ts';
import { issueBlockedPlan } from '../plans/blocked-plan.ts';
import { hasExactSteps } from '../plans/plan.ts';
import { type IssuedPlan, issuePlan } from '../plans/prepared-plan.ts';
import { appendArchiveNote, runSteps } from '../plans/run-steps.ts';
import type { MarketplaceHostId } from '../releases/release-folders.ts';
import { type CommandResult, succeeded } from '../runtime/command-runner.ts';
import { captureSettledWiring } from './inspect/codex-state.ts';
import { refreshNativeMarketplace } from './inspect/marketplace.ts';
import { commandStep, NATIVE_COMMANDS } from './plugin-commands.ts';
import { CacheProtection } from './release/cache-protection.ts';

/** All that the preview of a removal rested on. */
interface PreparedNativeUninstall {
  hostId: MarketplaceHostId;
  /**
   * The program seen at the preview; applying the plan is refused if the session would by now run
   * another one.
   */
  program: AgentProgram;
  marketplace: MarketplaceState;
  /**
   * Its fingerprint is compared with that of a fresh listing, and its version is the plan's target
   * version.
   */
  record: InstalledPluginRecord;
  /**
   * Describes the plugin's files as they were at the preview. Both the archive and the checks for
   * changes are based on it.
   */
  pluginTree: PluginTreeSnapshot;
}

const ACTIVATION = {
  'claude-code':
    'Restart Claude Code so it no longer uses the removed Vextal plugin. Existing sessions keep the plugin paths captured when they started.',
  codex:
    'Start a new Codex task so it no longer uses the removed Vextal plugin. Existing tasks keep the plugin paths captured when they started.',
};

const listPlugins = (session: IntegrationSession, hostId: MarketplaceHostId) =>
  session.runHostExecutable(hostId, session.hosts[hostId].inventoryArgs);

/**
 * Gathers the facts for a removal without removing anything. Failures on the way become blocked
 * plans; on success the facts are bound to the issued plan, which checks them again when it is
 * applied.
 */
export async function prepareNativeUninstallPlan(
  session: IntegrationSession,
  hostId: MarketplaceHostId,
): Promise<IssuedPlan> {
  const blocked = (refusal: Failure) => issueBlockedPlan(hostId, 'uninstall', refusal);
  const told = agentFailures[hostId];
  const program = session.programs.get(hostId);
  if (!program) {
    const { displayName } = session.hosts[hostId];
    const reason = `${displayName} has not been detected. Refresh integrations before removing Vextal.`;
    return blocked(new Failure(told.notFound, reason));
  }
  try {
    // Comes first because removing the plugin alone would leave the legacy wiring behind, pointing
    // at something that has gone.
    if (hostId === 'codex' && (await captureSettledWiring(session))) {
      const reason =
        'Tarrowind found exact legacy Codex wiring. Review and complete the Tarrowind migration before removing the native plugin so no stale direct MCP, hook, trust, or launcher wiring is left behind.';
      return blocked(new Failure(told.updateFirst, reason));
    }
    const { marketplace, failure } = await refreshNativeMarketplace(session, hostId);
    const { state, source } = marketplace;
    // In these two states it is not established whose marketplace this is. If a command failed on
    // the way, that failure is reported in preference to the one about another copy.
    if (state === 'unknown' || state === 'conflict') {
      const reason = `Tarrowind cannot safely verify the Vextal marketplace before removal: ${state}${source ? ` (${source})` : ''}. Refresh or repair the marketplace first.`;
      return blocked(failure ? failureOf(hostId, failure, reason) : new Failure(told.otherCopy, reason));
    }
    const listed = await listPlugins(session, hostId);
    if (!succeeded(listed)) {
      const reason = 'Tarrowind could not verify the installed Vextal plugin before removal';
      return blocked(failureOf(hostId, listed, `${reason}: ${commandFailureText(listed)}`));
    }
    // Throws for an inventory it cannot accept, for instance when only a project's installation is
    // listed; the catch turns that into a blocked plan.
    const record = readNativePluginInventory(hostId, inventoryText(listed));
    const pluginTree = await captureNativePluginTree(session.home, hostId, record, session.env);
    return issueUninstallPlan(session, { hostId, program, marketplace, record, pluginTree });
  } catch (error) {
    return blocked(because('Tarrowind could not safely prepare the Vextal removal', error));
  }
}

function issueUninstallPlan(session: IntegrationSession, removal: PreparedNativeUninstall): IssuedPlan {
  const { hostId, program, record } = removal;
  const steps = [commandStep(program, NATIVE_COMMANDS[hostId].uninstall)];
  return issuePlan(
    {
      hostId,
      action: 'uninstall',
      status: 'ready',
      steps,
      restartRequired: true,
      targetVersion: record.version,
      activationInstruction: ACTIVATION[hostId],
    },
    {
      // The version is compared as well as the steps, because the uninstall command names no
      // version and would look the same for another one.
      matchesAllowlist: (plan) => plan.targetVersion === record.version && hasExactSteps(plan, steps),
      async apply(plan) {
        // Runs before any step, so a change since the preview rejects the whole plan and no step
        // result is recorded.
        await assertNativeUninstallGuard(session, removal);
        return runSteps(plan, async (step) => {
          const result = await uninstallNativePluginWithArchive(session, step, removal);
          // A command that failed is returned as it is. Only a reported success is put in doubt
          // and checked against the inventory.
          const doubt = succeeded(result) && (await doubtOfRemoval(session, hostId));
          // The output is kept because its last line tells where the archive lies, which matters
          // even though the plugin was not removed.
          return doubt ? { ...failedStep(doubt, 'NATIVE_UNINSTALL_VERIFY_FAILED'), stdout: result.stdout } : result;
        });
      },
      // The preview creates no files; the archive is made only when the plan is applied.
      discard: async () => {},
    },
  );
}

/**
 * Repeats the observations of the preview and throws at the first difference: program,
 * marketplace, plugin record and its place, then the files. It refreshes the marketplace and lists
 * the plugins again, since the session's earlier answers could be out of date.
 */
async function assertNativeUninstallGuard(
  session: IntegrationSession,
  removal: PreparedNativeUninstall,
): Promise<void> {
  const { hostId, program, marketplace: previewed, record, pluginTree } = removal;
  const told = agentFailures[hostId];
  if (!session.stillRunsAs(hostId, program)) {
    throw new Failure(told.changed, 'The native host executable changed after the removal preview');
  }
  const { marketplace, failure } = await refreshNativeMarketplace(session, hostId);
  if (failure) {
    const reason = 'Tarrowind could not revalidate the Vextal marketplace before removal';
    throw failureOf(hostId, failure, `${reason}: ${commandFailureText(failure)}`);
  }
  // Both sources are normalized first, so two spellings that normalize alike do not count as a
  // change.
  const sourceOf = ({ source }: MarketplaceState) => normalizeGitSource(source ?? '');
  if (marketplace.state !== previewed.state || sourceOf(marketplace) !== sourceOf(previewed)) {
    throw new Failure(
      told.changed,
      'The Vextal marketplace changed after the removal preview; Tarrowind left the installed plugin untouched',
    );
  }
  const listed = await listPlugins(session, hostId);
  if (!succeeded(listed)) {
    const reason = 'Tarrowind could not revalidate the installed Vextal plugin before removal';
    throw failureOf(hostId, listed, `${reason}: ${commandFailureText(listed)}`);
  }
  const now = readNativePluginInventory(hostId, inventoryText(listed));
  // Both conditions are needed. If the agent's folder is a link that now leads to an identical
  // copy, the fingerprint can still match while the path differs. The lookup of the path runs only
  // if the fingerprints agree.
  const isSame =
    now.fingerprint === record.fingerprint &&
    // The agent's folder may be a link, which leads elsewhere by now.
    (await findNativePlugin(session.home, hostId, now, session.env)) === pluginTree.pluginPath;
  if (!isSame) {
    const reason = 'The installed Vextal plugin changed after the removal preview; Tarrowind left it untouched';
    throw new Failure(told.changed, reason);
  }
  // The record can be the same while a file was edited. One byte appended to package.json, for
  // example, is caught here by its size.
  await assertNativePluginUnchanged(hostId, record.version, pluginTree);
}

/**
 * Archives the plugin, checks it again and only then runs the agent's command. A failure up to
 * that check returns a failed step without the command having run.
 */
async function uninstallNativePluginWithArchive(
  session: IntegrationSession,
  step: IntegrationPlanStep,
  { hostId, program, record, pluginTree }: PreparedNativeUninstall,
): Promise<CommandResult> {
  let archive: string;
  try {
    // The lookup gets an empty environment instead of the session's, so the archive goes under the
    // agent's usual folder. If that cannot be resolved, the folder from the table is used.
    const usualFolder = await resolveAgentFolder(hostId, session.home, {});
    const way = usualFolder?.relative ?? agentFolders[hostId];
    archive = await archiveNativePlugin(
      pluginTree,
      [...way.split('/'), 'vextal-tarrowind-backups'],
      `${hostId}-native-uninstall-${pluginTree.id}`,
      `${hostId} plugin removal archive`,
    );
    // Copying takes time, so the files are compared with the snapshot once more. Otherwise an edit
    // made meanwhile would be removed without being in the archive.
    await assertNativePluginUnchanged(hostId, record.version, pluginTree);
  } catch (error) {
    const what =
      'Tarrowind left the Vextal plugin installed because its reversible archive could not be created and verified';
    // Returned and not thrown, so that the plan's result shows a failed step with its own error
    // code.
    return failedStep(because(what, error), 'REVERSIBLE_ARCHIVE_FAILED');
  }
  const cache = new CacheProtection();
  // Codex's running tasks still read the cached files, so the cache is put under protection before
  // the command can delete them.
  if (hostId === 'codex') await cache.beginIfPossible(session);
  try {
    // Uses the environment of the program that was previewed, together with the step's executable
    // and arguments.
    const result = await session.run(step.executable, step.args, session.applyTimeoutMs, program.env);
    return appendArchiveNote(result, archive);
  } finally {
    // By now the agent's command has been run. A failure to finish the protection is therefore
    // logged, because throwing here would replace the result of the removal.
    await cache.finish().catch((failure) => {
      session.log?.warn(`codex cache after a removal: ${redactForLog(errorMessage(failure))}`);
    });
    // Comes after finish has settled, and runs for both agents, also when no protection was begun.
    cache.release();
  }
}

/** Why the agent's word that it has removed the plugin cannot be taken, if it cannot. */
async function doubtOfRemoval(session: IntegrationSession, hostId: MarketplaceHostId): Promise<Failure | undefined> {
  const but = (doubt: string) => `The host plugin manager returned success, but ${doubt}`;
  const listed = await listPlugins(session, hostId);
  // If the list cannot be read, the removal counts as unverified and therefore as failed, not as
  // done.
  if (!succeeded(listed)) {
    return failureOf(hostId, listed, but(`Tarrowind could not verify removal: ${commandFailureText(listed)}`));
  }
  const list = parseJsonLenient(inventoryText(listed));
  // Without this check, unreadable output could pass for a list from which the plugin is missing.
  if (list === undefined) return new Failure(UNEXPLAINED, but('its inventory was not valid JSON'));
  // Installations of projects are left out, since the command removes the user's only. One project
  // record left over gives an empty list and no doubt; a user record still there gives a failure.
  const left = findProductPluginRecords(hostId, list).filter((record) => !isForProject(record));
  if (left.length === 0) return undefined;
  return new Failure(agentFailures[hostId].stillActive, but('the exact Vextal plugin is still installed'));
}
