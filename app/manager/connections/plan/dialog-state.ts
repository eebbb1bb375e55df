/** The one dialog in which every change to a plugin is reviewed, and the plans that it holds meanwhile. */
import { signal } from '@preact/signals';
import type { IntegrationPlanPreview } from '@tarrowind/shared/app-records/integrations.ts';
import { Scope } from '../../../windows/kit/scope.ts';
import { bridge } from '../../frame/bridge.ts';

/** What the dialog shows. A button whose member is absent is not there. */
export interface PlanDialogView {
  title: string;
  copy: string;
  steps?: readonly string[];
  note?: string;
  error?: string;
  /** The file or folder that is in the way. */
  attentionPath?: string | undefined;
  /** Inactive without `run`. Without this member nothing is left to cancel, only to close. */
  apply?: { label: string; dangerous?: boolean; run?(): unknown };
  /** The dialog stays until the outcome is known. */
  applying?: true;
  retry?: { label: string; run(): unknown };
  /** The included runtime is in the way. */
  runtime?: { repair(): unknown; retry(): unknown };
  help?: true;
}

export const planDialog = signal<PlanDialogView>();

const openings = new Scope();
const held = new Set<string>();

/** One opening of the dialog. It is over when the dialog closes or is opened anew, as by "Retry". */
export interface Opening {
  isCurrent(): boolean;
  show(view: PlanDialogView): void;
  /** Holds the plan until it is applied or the opening is over. One that comes too late is discarded at once. */
  hold(plan: IntegrationPlanPreview): void;
}

export function beginOpening(): Opening {
  const isCurrent = openings.next();
  for (const planId of held) discard(planId);
  held.clear();
  return {
    isCurrent,
    show(view) {
      if (isCurrent()) planDialog.value = view;
    },
    hold({ planId }) {
      if (isCurrent()) held.add(planId);
      else discard(planId);
    },
  };
}

export function closeDialog(): void {
  beginOpening();
  planDialog.value = undefined;
}

/** Fails unless the change was made. Either way the plan is spent. */
export async function applyHeld({ planId }: IntegrationPlanPreview) {
  held.delete(planId);
  const result = await bridge.applyIntegration(planId);
  if (result.ok) return result;
  throw new Error(result.sentence);
}

/** A plan that nobody discards is dropped after five minutes all the same. */
function discard(planId: string): void {
  bridge.discardIntegration(planId).catch(() => {});
}
