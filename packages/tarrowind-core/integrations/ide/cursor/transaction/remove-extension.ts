/**
 * The one step that cannot be undone: Cursor itself deletes the old extension. So the journal says before the command
 * that it may have run, and from the moment the extension is gone the transaction only goes forward.
 */
import { dirname } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { commandFailureText, failedStep } from '../../../failures.ts';
import type { AgentProgram, IntegrationSession } from '../../../hosts/integration-session.ts';
import { type CommandResult, succeeded } from '../../../runtime/command-runner.ts';
import { runNotedCommand } from '../../running-command.ts';
import type { CursorLegacySnapshot } from '../legacy/snapshot.ts';
import { LEGACY_EXTENSION_ID, queryCursorLegacyVsixIdentity } from '../owners/legacy-extension.ts';
import { assertCursorMarketplaceAbsent } from '../owners/marketplace-cache.ts';
import type { CursorTransactionHandle } from './journal-file.ts';
import { verifyNewPlugin } from './moves.ts';

/**
 * Names the extension by LEGACY_EXTENSION_ID and not by the approved identity, which is why that
 * identity is compared before and after the command.
 */
export const UNINSTALL_EXTENSION_ARGS = ['--uninstall-extension', LEGACY_EXTENSION_ID] as const;

/** What Cursor reports afterwards decides the result, whatever the command's exit code. */
export async function uninstallCursorLegacyVsix(
  session: IntegrationSession,
  handle: CursorTransactionHandle,
  snapshot: CursorLegacySnapshot,
): Promise<CommandResult> {
  const { journal } = handle;
  const approved = snapshot.legacyVsixIdentity;
  // Snapshot and journal must agree on one identity. The first half is needed as well: two nulls
  // would be equal, yet approve nothing.
  if (!approved || approved !== journal.record.legacyVsixIdentity) {
    throw new Error('Cursor transaction lost its exact legacy VSIX identity');
  }
  await journal.update({ phase: 'vsix-uninstalling' });
  // Before the command starts, everything can still be brought back, so a failed check asks for a
  // rollback. If the journal cannot be updated either, that error is the one thrown.
  const program = await checkBeforehand(session, handle, snapshot).catch(async (error) => {
    await journal.update({ phase: 'rollback-required' });
    throw error;
  });
  // From here on an error leaves the phase at vsix-uninstalling and does not ask for a rollback,
  // because the command may have had its effect.
  const result = await runNotedCommand(session, program, UNINSTALL_EXTENSION_ARGS, dirname(journal.place.path));
  await journal.assertUnchanged();

  const failureText = commandFailureText(result);
  const failure = (errorCode: string, stderr: string, cause?: unknown) => ({
    ...failedStep(new Failure(agentFailures.cursor.oldExtension, stderr, { cause }), errorCode),
    stdout: result.stdout,
  });
  let found: string | null;
  try {
    // If this query fails, neither the presence nor the absence of the extension is proven, so the
    // phase stays at vsix-uninstalling.
    found = await queryCursorLegacyVsixIdentity(session, { afterRemoval: true });
  } catch (error) {
    return failure(
      'CURSOR_VSIX_VERIFY_FAILED',
      `${failureText}; post-uninstall inventory failed: ${errorMessage(error)}`,
    );
  }
  if (found === approved) {
    return failure(
      'CURSOR_VSIX_STILL_INSTALLED',
      `${failureText}; Cursor still reports the approved Vextal VSIX ID as ${approved}`,
    );
  }
  // The approved extension is gone, so the phase moves on before the remaining checks. If one of
  // those fails, the journal already says that there is no way back.
  await journal.update({ phase: 'vsix-uninstalled' });
  // Only another identity can get here. If A was approved and Cursor now reports B, then A is gone
  // and the phase has moved on, but nobody approved the removal of B.
  if (found) {
    return failure(
      'CURSOR_VSIX_OWNERSHIP_UNRESOLVED',
      `Cursor still reports the approved Vextal VSIX ID as ${found} after the ID-scoped uninstall. Tarrowind preserved the verified native plugin and left ownership unresolved.`,
    );
  }
  try {
    await assertCursorMarketplaceAbsent(session.home, snapshot);
  } catch (error) {
    return failure(
      'CURSOR_VSIX_OWNERSHIP_UNRESOLVED',
      `${errorMessage(error)}; Cursor no longer reports the approved Vextal VSIX ID, so Tarrowind preserved the verified native plugin and left ownership unresolved`,
    );
  }
  // A command that exited with 1 although the extension is gone still gives exit code 0 here; its
  // failure text is kept in stderr.
  return {
    exitCode: 0,
    stdout: result.stdout || 'Verified that the legacy Cursor extension is unregistered',
    stderr: succeeded(result) ? result.stderr : failureText,
  };
}

/** Gives the program to run. */
async function checkBeforehand(
  session: IntegrationSession,
  handle: CursorTransactionHandle,
  snapshot: CursorLegacySnapshot,
): Promise<AgentProgram> {
  const program = session.programs.get('cursor');
  if (!program) throw new Error('Cursor executable is unavailable for migration recovery');
  // The new plugin has to be in place and whole before the old extension goes, or Cursor could end
  // up with neither.
  await verifyNewPlugin(handle, 'installed Cursor native plugin before legacy VSIX uninstall');
  const found = await queryCursorLegacyVsixIdentity(session);
  // The extension may have changed since the snapshot was taken, and the command would remove the
  // changed one just the same.
  if (found !== snapshot.legacyVsixIdentity) {
    throw new Error(
      `The exact legacy Cursor VSIX changed before uninstall (expected ${snapshot.legacyVsixIdentity}, found ${found ?? 'none'}); Tarrowind did not run the irreversible uninstall`,
    );
  }
  await assertCursorMarketplaceAbsent(session.home, snapshot);
  // Comes last, because the checks above take time in which the journal could change.
  await handle.journal.assertUnchanged();
  return program;
}
