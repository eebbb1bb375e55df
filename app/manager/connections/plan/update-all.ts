/** Prepares an update for several agents, shows them together and applies them in turn. */
import type { IntegrationHostId, IntegrationPlanPreview } from '@tarrowind/shared/app-records/integrations.ts';
import { hostDisplayName } from '../../../windows/bridge/records/hosts.ts';
import { formatCount } from '../../../windows/copy/format-count.ts';
import { bridge } from '../../frame/bridge.ts';
import { reloadScreen } from '../inventory.ts';
import { applyHeld, beginOpening, closeDialog, type Opening, type PlanDialogView } from './dialog-state.ts';

/**
 * Plans are requested one after another, and the dialog is next redrawn once the last agent has
 * answered. An agent whose plan fails or isn't ready becomes a skipped step instead of stopping
 * the rest.
 */
export async function openUpdateAll(hosts: readonly IntegrationHostId[]): Promise<void> {
  const opening = beginOpening();
  const title = `Update Vextal for ${hosts.length} agents`;
  opening.show({ title, copy: 'Checking each agent for its Vextal update…', apply: { label: 'Update all' } });

  const ready: IntegrationPlanPreview[] = [];
  const skipped: string[] = [];
  for (const hostId of hosts) {
    const plan = await bridge.planIntegration(hostId, 'update').catch(() => undefined);
    // Holding comes before the check below, so a plan that arrives after this opening stopped
    // being current is still handed to it, not dropped here.
    if (plan) opening.hold(plan);
    if (!opening.isCurrent()) return;
    if (plan?.status === 'ready') ready.push(plan);
    else skipped.push(`${hostDisplayName(hostId)}: update isn’t ready yet, skipped`);
  }

  // Ready agents are listed before skipped ones, whatever their order in `hosts`.
  const steps = [...ready.map(stepOf), ...skipped];
  if (ready.length === 0)
    return opening.show({ title, steps, copy: 'None of these updates are ready to install yet.' });
  const texts = {
    title,
    steps,
    copy: 'Install the latest Vextal for each agent. Your current work will stay open.',
    note: 'Restart each updated agent when you’re ready. Approve Vextal if asked.',
  };
  const label = `Update ${formatCount(ready.length, 'agent')}`;
  opening.show({ ...texts, apply: { label, run: () => applyBatch(opening, ready, texts, label) } });
}

function stepOf({ hostId, targetVersion }: IntegrationPlanPreview): string {
  return hostDisplayName(hostId) + (targetVersion ? ` to ${targetVersion}` : '');
}

/** One failure does not keep the other agents from their update. */
async function applyBatch(opening: Opening, plans: IntegrationPlanPreview[], texts: PlanDialogView, label: string) {
  const failed: string[] = [];
  for (const plan of plans) {
    const host = hostDisplayName(plan.hostId);
    opening.show({ ...texts, copy: `Updating ${host}…`, apply: { label }, applying: true });
    // A failure is turned into an entry in `failed`, so the loop goes on. Awaiting each call keeps
    // the updates from overlapping.
    await applyHeld(plan).catch(() => failed.push(host));
  }
  if (failed.length === 0) closeDialog();
  else {
    // Only ready plans are counted: with three of them and one failure this reads "Updated 2 of
    // 3.", however many agents were skipped.
    const copy = `Updated ${plans.length - failed.length} of ${plans.length}.`;
    opening.show({
      ...texts,
      copy,
      error: `Couldn’t update ${failed.join(', ')}. Use Update on that agent to see why.`,
    });
  }
  // Needed after failures too, since other agents in the batch may have been updated.
  await reloadScreen();
}
