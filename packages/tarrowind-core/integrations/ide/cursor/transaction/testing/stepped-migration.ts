/** A migration that a test takes step by step, so that it can meddle between any two. */
import {
  smallCursorPlugin,
  writeCleanCursor,
  writeInstalledCursorPlugin,
  writeLegacyCursor,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { IntegrationSession } from '../../../../hosts/integration-session.ts';
import { type CommandResult, type CommandRunner, succeeded } from '../../../../runtime/command-runner.ts';
import { layOutRelease } from '../../../../testing/crash-proof.ts';
import { laidOutArtifact, runnerOf } from '../../../../testing/quick-manager.ts';
import { captureCursorLegacySnapshot } from '../../legacy/current-state.ts';
import { guardInstalledPlugin } from '../../owners/installed-plugin.ts';
import { beginCursorOuterTransaction } from '../begin.ts';
import { finalizeCursorOuterTransaction } from '../finish.ts';
import { applyCursorLegacyMigration } from '../migrate-wiring.ts';
import { uninstallCursorLegacyVsix } from '../remove-extension.ts';
import { recoverCursorOuterTransaction } from '../settle.ts';

export const RELEASE = { version: '1.0.0', files: smallCursorPlugin('1.0.0') };
export const standInCursor = runnerOf('cursor');

export function writeLegacyHome(home: string, { registered = true } = {}): void {
  writeCleanCursor(home);
  writeInstalledCursorPlugin(home, { launcher: false });
  writeLegacyCursor(home, { registered });
}

function cursorSession(home: string, runner: CommandRunner = standInCursor): IntegrationSession {
  const session = new IntegrationSession({ home, runner, cursorLegacyInventoryMode: 'filesystem' });
  session.programs.set('cursor', { executable: 'cursor', commandPrefix: [] });
  return session;
}

/** What the next start does. */
export const settle = (home: string) => recoverCursorOuterTransaction(cursorSession(home));

export async function previewMigration(home: string, runner?: CommandRunner, installed = '0.9.0') {
  const session = cursorSession(home, runner);
  const artifact = await laidOutArtifact('cursor', layOutRelease(RELEASE));
  const snapshot = await captureCursorLegacySnapshot(session, 'everything');
  const guard = await guardInstalledPlugin(home, installed);
  return { session, snapshot, begin: () => beginCursorOuterTransaction(session, artifact, snapshot, guard) };
}

/** Goes as far as the launcher: all that can still be undone. */
export async function migrateWiring(home: string, runner?: CommandRunner) {
  const { session, snapshot, begin } = await previewMigration(home, runner);
  const handle = await begin();
  // In place of the install, which has its own tests and would take most of the time.
  writeInstalledCursorPlugin(home, { files: RELEASE.files, launcher: false });
  mustSucceed(await applyCursorLegacyMigration(snapshot, handle, 'global'));
  mustSucceed(await applyCursorLegacyMigration(snapshot, handle, 'launcher'));
  return {
    journal: handle.journal,
    removeExtension: () => uninstallCursorLegacyVsix(session, handle, snapshot),
    quarantine: () => applyCursorLegacyMigration(snapshot, handle, 'extension'),
    finish: () => finalizeCursorOuterTransaction(session, handle),
    recover: () => recoverCursorOuterTransaction(session, handle),
  };
}

function mustSucceed(result: CommandResult): void {
  if (!succeeded(result)) throw new Error(result.stderr);
}
