/** The migration as a plan and an inspection see it: previewed, approved by the user, and carried out then or later. */
import { join } from 'node:path';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { commandFailureText, failureOf } from '../../failures.ts';
import { PathFailure } from '../../files/path-failure.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { fingerprintJson } from '../../inventory/fingerprint-json.ts';
import { legacyCacheVersion, mentionsLegacyCodexCache } from '../../inventory/legacy-cache-paths.ts';
import { safeCliLauncherPath } from '../../launcher/launcher-path.ts';
import { runtimeCliLauncherScript } from '../../launcher/launcher-scripts.ts';
import { parseLegacyShellLauncher } from '../../launcher/shell-launcher.ts';
import { managedStep } from '../../plans/plan.ts';
import { type CommandResult, succeeded } from '../../runtime/command-runner.ts';
import {
  type CodexLegacyCapture,
  type CodexLegacyFile,
  captureOf,
  inspectCodexLegacyWiring,
  isSameCodexHome,
  legacyFilePath,
  snapshotCodexLegacyFile,
} from './capture.ts';
import { type CodexLegacyTransaction, isWaitingFor, readCodexLegacyJournal } from './journal.ts';
import { runCodexLegacyMigration } from './migration.ts';
import { assertCodexNativeMigrationOwner } from './native-owner.ts';

/** Always the last step of its plan. */
export const codexLegacyCleanupStep = managedStep(
  'managed-legacy-cleanup',
  ['migrate-owned-codex-no-git-wiring'],
  'Back up and migrate exact Tarrowind-owned Codex no-git MCP, hook, trust, and launcher wiring',
);

/** The wiring in Codex's files, with the user's command `vextal` if that belongs to it. */
export async function captureCodexLegacyMigration(
  session: IntegrationSession,
  strict: boolean,
): Promise<CodexLegacyCapture | undefined> {
  const capture = await inspectCodexLegacyWiring(session.home, session.env, strict);
  return capture && session.platform !== 'win32' ? withLauncher(capture) : capture;
}

async function withLauncher(capture: CodexLegacyCapture): Promise<CodexLegacyCapture> {
  const { realHome, codexHomeNamed } = capture;
  const relativeHomePath = legacyFilePath(capture.codexHomeRelative, 'launcher');
  const path = join(realHome, relativeHomePath);
  if (!(await linkStatus(path))) return capture;
  if ((await safeCliLauncherPath(realHome)) !== path) {
    throw new PathFailure(
      'The legacy Vextal launcher cannot be migrated because its directory is not a safe directory inside the user home',
      path,
    );
  }
  const snapshot = await snapshotCodexLegacyFile(path, 'legacy Vextal CLI launcher');
  const text = snapshot?.original.toString() ?? '';
  const target = parseLegacyShellLauncher(text);
  const version = target && legacyCacheVersion(target, codexHomeNamed, ['dist', 'cli', 'main.js']);
  if (!snapshot || !version) {
    if (!mentionsLegacyCodexCache(text, codexHomeNamed)) return capture;
    throw new PathFailure('The Vextal CLI launcher contains a legacy Codex cache path in an unsupported shape', path);
  }
  const launcher: CodexLegacyFile = {
    ...snapshot,
    role: 'launcher',
    relativeHomePath,
    migrated: Buffer.from(runtimeCliLauncherScript('codex')),
    ownedFingerprint: fingerprintJson({ role: 'launcher', version, target }),
  };
  return captureOf(capture, [...capture.files, launcher], [...capture.legacyVersions, version]);
}

/** Fails, with the journal left waiting, unless the plugin in Codex can take over and our entries are as approved. */
export async function applyCodexLegacyMigration(
  session: IntegrationSession,
  approved: CodexLegacyCapture,
  transaction: CodexLegacyTransaction,
): Promise<CommandResult> {
  const assertOwner = () => assertCodexNativeMigrationOwner(session, approved);
  await assertOwner();
  return runCodexLegacyMigration(
    await recaptureApprovedCodexLegacyMigration(session, approved),
    transaction,
    assertOwner,
  );
}

/** The files as they are now: Codex writes to them when it installs a plugin, and the user may have too. */
async function recaptureApprovedCodexLegacyMigration(
  session: IntegrationSession,
  approved: CodexLegacyCapture,
): Promise<CodexLegacyCapture> {
  const now = await captureCodexLegacyMigration(session, true);
  if (!now) return { ...approved, files: [] };
  if (!isSameCodexHome(now, approved)) throw new Error('CODEX_HOME changed after the approved Codex migration preview');
  for (const { role, ownedFingerprint } of now.files) {
    if (approved.files.find((file) => file.role === role)?.ownedFingerprint !== ownedFingerprint) {
      throw new Error(
        `The owned legacy Codex ${role} wiring changed after the migration preview; Tarrowind preserved it`,
      );
    }
  }
  return { ...approved, files: now.files };
}

/** Carries out a migration that the user approved and that did not come to begin. False if none is waiting. */
export async function resumeApprovedCodexMigration(
  session: IntegrationSession,
  capture: CodexLegacyCapture,
): Promise<boolean> {
  const transaction = await readCodexLegacyJournal(session.home);
  if (transaction?.journal.record.phase !== 'native-pending') return false;
  if (!isWaitingFor(transaction, capture)) {
    throw new Error('The pending approved migration no longer matches the exact legacy wiring');
  }
  const result = await applyCodexLegacyMigration(session, capture, transaction);
  if (!succeeded(result)) throw failureOf('codex', result, commandFailureText(result));
  return true;
}
