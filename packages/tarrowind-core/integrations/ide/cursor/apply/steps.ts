/** The steps of Cursor's plans. They follow from what the preview captured. */
import type { IntegrationPlanStep } from '@tarrowind/shared/app-records/integrations.ts';
import { launcherMigrationStep } from '../../../launcher/legacy-launchers.ts';
import { managedStep } from '../../../plans/plan.ts';
import { managedCursorPluginPath } from '../../managed-roots.ts';
import type { CursorLegacySnapshot } from '../legacy/snapshot.ts';
import { UNINSTALL_EXTENSION_ARGS } from '../transaction/remove-extension.ts';

/**
 * Exported because `performLegacyStep` compares steps with it. The quarantine step has the same
 * kind, so the two can be told apart only by their arguments, which must stay different.
 */
export const CLEAN_UP_STEP = managedStep(
  'managed-legacy-cleanup',
  ['backup-and-remove-owned-cursor-legacy'],
  'Back up and remove exact legacy Vextal Cursor hooks, MCP wiring, rules, and commands',
);

const QUARANTINE_STEP = managedStep(
  'managed-legacy-cleanup',
  ['quarantine-owned-cursor-extensions'],
  'Quarantine exact retired local Vextal Cursor directories after registration checks',
);

/**
 * The target path is part of the step's arguments, so plans for two homes differ in their
 * commands.
 */
export function copyStep(home: string, description: string): IntegrationPlanStep {
  return managedStep('managed-copy', ['install-verified-plugin', managedCursorPluginPath(home)], description);
}

export function uninstallStep({ pluginPath, version }: { pluginPath: string; version: string }): IntegrationPlanStep {
  return managedStep(
    'managed-uninstall',
    ['uninstall-owned-native-plugin', pluginPath],
    `Uninstall Tarrowind-managed native Vextal ${version} from Cursor and preserve a reversible archive`,
  );
}

/** What clears the legacy items away. `executable` is Cursor's, which alone can uninstall the extension. */
export function legacySteps(snapshot: CursorLegacySnapshot, executable = ''): IntegrationPlanStep[] {
  const { files, directories, legacyVsixIdentity } = snapshot;
  const launcher = files.find(({ role }) => role === 'launcher');
  // Steps are pushed in the order in which they run. A snapshot with a global file, a launcher, an
  // extension and two folders gives four steps: clean-up, launcher, extension, quarantine. An
  // empty snapshot gives none.
  const steps: IntegrationPlanStep[] = [];
  if (files.some(({ role }) => role === 'global')) steps.push(CLEAN_UP_STEP);
  if (launcher) steps.push(launcherMigrationStep({ hostId: 'cursor', launcherPath: launcher.absolutePath }));
  if (legacyVsixIdentity) {
    const description = 'Remove the obsolete Vextal VSIX after the native Cursor plugin is installed';
    // Has no `kind`, unlike the managed steps, and that is how `performLegacyStep` recognizes it.
    steps.push({ executable, args: UNINSTALL_EXTENSION_ARGS, description });
  }
  // One step covers all the folders, and it comes after the extension has been uninstalled.
  if (directories.length > 0) steps.push(QUARANTINE_STEP);
  return steps;
}
