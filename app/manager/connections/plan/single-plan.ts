/** Prepares, shows and applies one change to one agent. */
import type {
  IntegrationAction,
  IntegrationHostId,
  IntegrationPlanPreview,
} from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { hostDisplayName } from '../../../windows/bridge/records/hosts.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { bridge } from '../../frame/bridge.ts';
import { evidenceOfAppliedPlan, evidenceOfBlockedPlan } from '../card/manual-evidence.ts';
import { keepEvidence, reloadScreen } from '../inventory.ts';
import { applyHeld, beginOpening, closeDialog, type Opening, type PlanDialogView } from './dialog-state.ts';

/**
 * Beginning an opening ends the one before and discards its plans, so calling this again is how a
 * retry works. Failures end up in the dialog and are not thrown to the caller.
 */
export async function openPlan(hostId: IntegrationHostId, action: IntegrationAction): Promise<void> {
  const opening = beginOpening();
  const { title, copy, label } = preparingTexts(hostId, action);
  // The action has no `run` yet, so its button is inactive and the dialog shows that it is
  // preparing.
  opening.show({ title, copy, apply: { label, dangerous: action === 'uninstall' } });
  try {
    const plan = await bridge.planIntegration(hostId, action);
    // Must come before the check below: a plan that arrives after closing is discarded here, and
    // returning earlier would leave it behind.
    opening.hold(plan);
    if (opening.isCurrent()) opening.show(plan.status === 'ready' ? review(opening, plan) : refusal(opening, plan));
  } catch (failure) {
    opening.show({ title, copy: '', ...failed(hostId, action, TarrowindCopy.error(failure, { hostId })) });
  }
}

function preparingTexts(hostId: IntegrationHostId, action: IntegrationAction) {
  const host = hostDisplayName(hostId);
  const copy = 'Preparing your connection…';
  return {
    install: { title: `Install ${host}`, copy, label: 'Apply' },
    repair: { title: `Repair ${host}`, copy, label: 'Repair Vextal' },
    update: { title: `Check ${host} for updates`, copy: 'Checking for an available Vextal update…', label: 'Update' },
    uninstall: { title: `Remove Vextal from ${host}`, copy: 'Preparing removal…', label: 'Remove Vextal' },
  }[action];
}

/**
 * Builds the view of a ready plan. The plan serves one attempt; after a failure, Retry prepares
 * another.
 */
function review(opening: Opening, plan: IntegrationPlanPreview): PlanDialogView {
  const { hostId, action } = plan;
  const { button: label, ...texts } = TarrowindCopy.planSummary(plan);
  const button = { label, dangerous: action === 'uninstall' };

  async function run() {
    // This view has no `run`, so a second press does nothing, and `applying` keeps the dialog from
    // being closed.
    opening.show({ ...texts, apply: button, applying: true });
    try {
      const result = await applyHeld(plan);
      // Dropped before the reload, or the card could go on claiming something about a plugin that
      // is gone.
      if (action === 'uninstall') keepEvidence(hostId, undefined);
      // This also ends the opening, so nothing that fails further down can bring the dialog back.
      closeDialog();
      // Undefined when the load failed or was overtaken by a later one, or when the agent is no
      // longer listed.
      const installed = (await reloadScreen())?.find((agent) => agent.hostId === hostId)?.vextalVersion;
      const evidence = evidenceOfAppliedPlan(plan, result, installed);
      if (evidence) keepEvidence(hostId, evidence);
    } catch (failure) {
      const fallback = 'Tarrowind couldn’t finish this change. Try again.';
      opening.show({ ...texts, ...failed(hostId, action, TarrowindCopy.error(failure, { hostId, fallback })) });
      // The cards are read again, since a removal that failed may still have changed something.
      if (action === 'uninstall') await reloadScreen();
    }
  }
  return { ...texts, apply: { ...button, run } };
}

/**
 * Sorts a blocked plan into three cases: already current, runtime to be repaired, or anything
 * else, which can be checked again.
 */
function refusal(opening: Opening, plan: IntegrationPlanPreview): PlanDialogView {
  const { hostId, action, blockedCode: code, attentionPath } = plan;
  const host = hostDisplayName(hostId);
  const evidence = evidenceOfBlockedPlan(plan);
  if (evidence) keepEvidence(hostId, evidence);
  // The cards are out of date, or name no file yet that is in the way.
  void reloadScreen();
  if (evidence) {
    return { title: `${host} is up to date`, copy: 'You already have the latest Vextal update.' };
  }

  const title = action === 'update' ? `Update pending for ${host}` : preparingTexts(hostId, action).title;
  const fallback = `Tarrowind couldn’t prepare this ${action === 'uninstall' ? 'removal' : 'connection'}. Try again.`;
  // When this gives back the fallback, a pending update shows no alert, as its copy already says
  // that it isn't ready. Other actions show the reason as their copy.
  const reason = TarrowindCopy.error(plan.sentence, { hostId, code, fallback });
  const retry = () => openPlan(hostId, action);
  if (code !== 'RUNTIME_REPAIR_REQUIRED') {
    const texts =
      action === 'update'
        ? { copy: 'The update isn’t ready to install yet.', ...(reason !== fallback && { error: reason }) }
        : { copy: reason };
    return { title, ...texts, attentionPath, help: true, retry: { label: 'Check again', run: retry } };
  }

  const view: PlanDialogView = { title, copy: reason, help: true, runtime: { repair, retry } };
  async function repair() {
    try {
      const runtime = await bridge.repairRuntime();
      if (runtime.state !== 'ready') throw new Failure(runtime.message);
      // The dialog may have been closed or opened anew during the repair, and a retry would then
      // open it again unasked.
      if (opening.isCurrent()) await retry();
    } catch (failure) {
      // The same view with the error added, so the repair can be tried again and focus still
      // retries the plan.
      opening.show({ ...view, error: TarrowindCopy.error(failure) });
    }
  }
  return view;
}

/**
 * Has no `apply`, so the dialog offers "Close" and not "Cancel". Callers spread it over their own
 * title and copy.
 */
function failed(hostId: IntegrationHostId, action: IntegrationAction, error: string) {
  return { error, help: true, retry: { label: 'Retry', run: () => openPlan(hostId, action) } } as const;
}
