import { agentName } from './agent-name.ts';

/** What the texts read of a plan. Its own step texts and instruction are never shown. */
export interface PlanFacts {
  hostId?: string | undefined;
  action?: string | undefined;
  targetVersion?: string | undefined;
  restartRequired?: boolean | undefined;
  activationInstruction?: string | undefined;
}

export interface PlanSummary {
  title: string;
  copy: string;
  steps: string[];
  note: string;
  button: string;
}

const strictVersion = /^\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?$/;

/** How the user makes an installed, updated or removed plugin take effect; empty when nothing is needed. */
export function activation(plan: PlanFacts): string {
  if (!plan.restartRequired && !plan.activationInstruction) return '';
  const agent = agentName(plan.hostId);
  if (plan.action === 'uninstall') {
    return plan.hostId === 'codex'
      ? 'Start a new Codex task to finish removing Vextal. Existing tasks keep their current connection.'
      : `Save your work, then restart ${agent} to finish removing Vextal.`;
  }
  // An open Codex would call "Trusted" what an update has changed.
  return plan.hostId === 'codex' && plan.action !== 'update'
    ? 'Start a new Codex task when you’re ready. Approve Vextal if asked, otherwise with /hooks.'
    : `Restart ${agent} when you’re ready. Approve Vextal if asked.`;
}

/** The texts of the dialog in which the user reviews a plan. */
export function planSummary(plan: PlanFacts): PlanSummary {
  const agent = agentName(plan.hostId);
  const version = strictVersion.test(plan.targetVersion ?? '') ? ` ${plan.targetVersion}` : '';
  const note = activation(plan);
  switch (plan.action) {
    case 'uninstall':
      return {
        title: `Remove Vextal from ${agent}?`,
        copy: `Disconnect Vextal from ${agent}. Your account, linked projects, and saved memories will stay in Vextal.`,
        steps: [],
        note,
        button: 'Remove Vextal',
      };
    case 'update':
      return {
        title: `Update Vextal for ${agent}`,
        copy: `Install Vextal${version} for ${agent}. Your current work will stay open.`,
        steps: [],
        note,
        button: 'Update Vextal',
      };
    case 'repair':
      return {
        title: `Repair Vextal for ${agent}`,
        copy: `Repair the Vextal connection in ${agent}. Your current work will stay open.`,
        steps: [],
        note,
        button: 'Repair Vextal',
      };
    default:
      return {
        title: `Connect Vextal to ${agent}`,
        copy: `Give ${agent} access to Vextal’s tools and project guidance.`,
        steps:
          plan.action === 'install'
            ? [
                'Install and connect Vextal. Your prompts are then sent to it from every folder, linked or not.',
                'Memory imports and automatic updates remain separate choices.',
              ]
            : [],
        note,
        button: 'Install Vextal',
      };
  }
}
