/** What setup makes of an inspected agent. */
import type { IntegrationHostId, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { hostDisplayName } from '../../bridge/records/hosts.ts';
import type { Tone } from '../../look/tone.ts';

export interface Agent extends IntegrationInspection {
  /** The user chose to set it up later. */
  deferred: boolean;
}

export function isOnComputer(agent: Agent): boolean {
  // Any one trace is enough, so an agent known only by its desktop app or its installed plugin
  // counts too.
  return Boolean(agent.detected || agent.applicationPath || agent.vextalInstalled);
}

export function hasOnlyDesktopApp(agent: Agent): boolean {
  return Boolean(agent.applicationPath) && !agent.detected;
}

export function needsRecheck(agent: Agent): boolean {
  // `null` means that the inspection could not tell whether the plugin is installed, which differs
  // from a plain `false`.
  return Boolean(agent.inspectionError) || agent.vextalInstalled === null;
}

export function hasWorkingPlugin(agent: IntegrationInspection): boolean {
  // Compared with `true`, so an unknown state does not pass for an installed plugin.
  return agent.vextalInstalled === true && !agent.inspectionError;
}

export function awaitsActivation(agent: Agent): boolean {
  return agent.vextalInstalled === true && agent.runtime?.state !== 'active';
}

/** Setup cannot go on until the user has connected such an agent or put it off. */
export function isUnresolved(agent: Agent): boolean {
  // A plugin that is installed but came with an inspection error still blocks. Deferring releases
  // any agent, and an undetected one never blocks.
  return agent.detected && !hasWorkingPlugin(agent) && !agent.deferred;
}

/**
 * The first match wins. The desktop app comes before the recheck, so such an agent with an
 * inspection error is still told about its command line. Installed comes before deferred, so an
 * agent put off earlier shows its real state once it has the plugin.
 */
export function statusLabel(agent: Agent): string {
  if (hasOnlyDesktopApp(agent)) return 'Desktop app found · command-line setup needed';
  if (needsRecheck(agent)) return 'Needs a recheck';
  if (agent.vextalInstalled) return installedLabel(agent);
  if (agent.deferred) return 'Set up later';
  return agent.detected ? 'Ready to connect' : 'App not found';
}

function installedLabel({ runtime, vextalEnabled }: Agent): string {
  // The runtime's own evidence outranks the setting: an active agent reads "Active" even if
  // `vextalEnabled` is false.
  switch (runtime?.state) {
    case 'active':
      return 'Active';
    case 'connected':
      return 'Connected · waiting for a task';
    case 'hooks_only':
      return 'Waiting for the next task';
    default:
      // Only a definite `false` asks the user to enable it; `null` leads to the advice to start a
      // task.
      return vextalEnabled === false ? 'Installed · enable in your agent' : 'Installed · start a task to connect';
  }
}

/**
 * Tests in the same order as `statusLabel`, so colour and words agree. The last line covers
 * deferred, ready and missing agents alike.
 */
export function statusTone(agent: Agent): Tone {
  if (hasOnlyDesktopApp(agent)) return 'muted';
  if (needsRecheck(agent)) return 'warn';
  if (agent.vextalInstalled) return awaitsActivation(agent) ? 'accent' : 'ok';
  return 'muted';
}

export function activationGuidance(host: IntegrationHostId): string {
  switch (host) {
    case 'codex':
      return 'Open Codex, approve Vextal’s permissions if asked (otherwise with /hooks), then start a new task. Recheck here to verify the connection.';
    case 'claude-code':
      return 'Start a new Claude Code session and enable Vextal if asked. Recheck here to verify the connection.';
    // Hosts without steps of their own get general advice with their display name filled in.
    default:
      return `Restart ${hostDisplayName(host)}, enable Vextal if asked, and start a new task. Recheck here to verify the connection.`;
  }
}
