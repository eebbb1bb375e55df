import type { IntegrationInspection, IntegrationPlanStep } from '@tarrowind/shared/app-records/integrations.ts';
import { codexLegacyCleanupStep } from '../../codex/legacy/approved-migration.ts';
import type { CodexLegacyCapture } from '../../codex/legacy/capture.ts';
import type { AgentProgram } from '../../hosts/integration-session.ts';
import { type LauncherMigration, launcherMigrationStep } from '../../launcher/legacy-launchers.ts';
import type { PreparedNativeArtifact } from '../../releases/prepare-artifact.ts';
import { commandStep, NATIVE_COMMANDS, registerCommand } from '../plugin-commands.ts';

/** A release, and all that its preview rested on. */
export interface PreparedNativeMarketplace {
  artifact: PreparedNativeArtifact;
  /** The folder in which it will lie, and which the agent will register. */
  directory: string;
  program: AgentProgram;
  previewed: PluginFacts;
  /** The new folder is registered over the old one, because removing that would take the plugin's data along. */
  keepsRegistration: boolean;
  legacy: CodexLegacyCapture | undefined;
  launcher: LauncherMigration | undefined;
}

export type PluginFacts = ReturnType<typeof pluginFactsOf>;

export function pluginFactsOf(inspection: IntegrationInspection) {
  const { marketplaceSource, vextalInstalled, vextalVersion, vextalEnabled } = inspection;
  return { source: marketplaceSource, installed: vextalInstalled, version: vextalVersion, enabled: vextalEnabled };
}

export function releaseSteps(release: PreparedNativeMarketplace): IntegrationPlanStep[] {
  const { artifact, directory, program, previewed, keepsRegistration, legacy, launcher } = release;
  const commands = NATIVE_COMMANDS[artifact.host];
  const registers = previewed.source !== directory;
  const unregisters = registers && previewed.source !== null && !keepsRegistration;
  // Claude Code's update leaves a disabled plugin disabled; its install enables it.
  const updates = previewed.installed && previewed.enabled !== false && !unregisters;
  return [
    {
      kind: 'managed-copy',
      executable: 'tarrowind',
      args: ['publish-verified-marketplace', directory],
      description: `Download, verify, and stage Vextal ${artifact.version} without Git`,
    },
    ...(unregisters ? [commandStep(program, commands.unregister)] : []),
    ...(registers ? [commandStep(program, registerCommand(artifact.host, directory))] : []),
    commandStep(program, updates ? commands.update : commands.install),
    ...(legacy ? [codexLegacyCleanupStep] : []),
    ...(launcher ? [launcherMigrationStep(launcher)] : []),
  ];
}
