/*
 * Turns the kind of an agent's last automatic update into one line for a person. Failures are
 * worded by updateError, and a success asks for a restart when its detail speaks of one. The other
 * kinds come from a table that is built at each call, because one of its lines names the agent. A
 * kind without a line there gets a general hint to check the connection.
 */
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { agentName } from './agent-name.ts';
import { updateError } from './failures/error.ts';
import { activation } from './plans.ts';
import { rowOf } from './row-of.ts';

/**
 * Looks anywhere in the detail, in either case. At most one word may stand between "new" and
 * "task": "new task" and "new Codex task" match, "new Codex agent task" does not.
 */
const asksForRestart = /restart|reload|new (?:\S+ )?task/i;

const linesByKind = (agent: string) => ({
  blocked: 'The update hasn’t been installed yet.',
  running: 'Updating Vextal. You can keep working.',
  'skipped-up-to-date': 'You have the latest Vextal update.',
  'skipped-host-managed': 'The update is paused. Try again in a moment.',
  'skipped-ownership-unresolved': 'Tarrowind will check again automatically.',
  'skipped-host-not-detected': `Open ${agent}, then check again.`,
  'skipped-not-installed': 'Choose Install to connect Vextal.',
  'skipped-disabled': 'You can enable automatic updates in Agent settings.',
  'migration-available': 'An improved Vextal setup is available.',
  'ownership-check-pending': 'Tarrowind couldn’t check this connection. Choose Recheck.',
});

/** One line about the last automatic update of an agent's plugin. */
export function activity(
  hostId: string | undefined,
  { kind, detail, sentence }: { kind?: string | undefined; detail?: string | undefined; sentence?: Sentence },
): string {
  // Results of earlier versions have a detail alone.
  if (kind === 'failed' || kind === 'skipped-inspection-unavailable') {
    return updateError(hostId, sentence ?? detail);
  }
  if (kind === 'succeeded') {
    return asksForRestart.test(detail ?? '')
      ? activation({ hostId, action: 'update', restartRequired: true })
      : 'The Vextal update is installed.';
  }
  return rowOf(linesByKind(agentName(hostId)), kind) ?? 'Check this agent’s connection for the next step.';
}
