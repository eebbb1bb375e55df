/*
 * Turns what the running plugin reports into a short label and a longer detail. An agent without a
 * report, or without the plugin, gets no activity. The tone does more than colour the text:
 * integrationRowStatus lets a 'warn' take over the whole status line, while other activity is
 * added to it.
 */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { hostDisplayName } from '../../../windows/bridge/records/hosts.ts';
import type { Tone } from '../../../windows/look/tone.ts';
import { isInstalled, type Line, line } from './agent-status.ts';

export interface RuntimeActivity extends Line {
  detail: string;
}

/** What the plugin that runs inside the agent has told of itself. */
export function integrationRuntimeActivity(agent: IntegrationInspection): RuntimeActivity | undefined {
  const { runtime, vextalVersion } = agent;
  if (!runtime || !isInstalled(agent)) return undefined;
  const host = hostDisplayName(agent.hostId);
  const vextal = vextalVersion ? `Vextal ${vextalVersion}` : 'Vextal';
  // Settled before the state is read, so an incomplete report never asks for a restart.
  if (runtime.incomplete) {
    return activity(
      'Activity check busy',
      'Too many sessions to confirm activity right now. Nothing needs to be reinstalled.',
    );
  }
  switch (runtime.state) {
    case 'active':
      return activity('Active', `${vextal}: connected and working.`, 'ok');
    case 'older':
    case 'mixed': {
      const versions = runtime.connected_versions.join(', ');
      // With no versions listed this stays an empty string, and the detail is the advice alone.
      const running = versions && `Open sessions are still running Vextal ${versions}. `;
      const advice = `Save your work, then restart ${host} to use ${vextal}.`;
      return activity(`Restart ${host} to finish updating`, running + advice, 'warn');
    }
    case 'connected': {
      // An inspection warning drops the promise that the next task will work.
      const outlook = agent.inspectionWarning ? '' : ' It will be ready when you start your next task.';
      return activity('Connected · waiting for first task', `${vextal} is connected.${outlook}`);
    }
    case 'hooks_only':
      return activity(
        'Waiting for the next task',
        `${vextal} was used recently. Start a new task to check the connection.`,
      );
    // Takes every state not named above, so a new one reads as installed but not yet used.
    default:
      return activity(
        'Installed · waiting for first task',
        `${vextal} is installed. Activity appears here after you start a task in ${host}.`,
      );
  }
}

function activity(label: string, detail: string, tone?: Tone): RuntimeActivity {
  // An undefined tone falls back to the default of line, 'muted'.
  return { ...line(label, tone), detail };
}
