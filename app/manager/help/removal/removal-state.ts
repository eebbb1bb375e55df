import { signal } from '@preact/signals';
import type { UninstallMode, UninstallPlanPreview } from '../../../windows/bridge/records/removal.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { errorPlace } from '../../../windows/kit/error-place.ts';
import { Scope } from '../../../windows/kit/scope.ts';
import { reloadScreen } from '../../connections/inventory.ts';
import { bridge } from '../../frame/bridge.ts';

const NOT_PREPARED = { fallback: 'Tarrowind couldn’t prepare this removal. Try again.' };
const NOT_FINISHED = {
  fallback: 'Tarrowind couldn’t finish removing the selected items. Review the options and try again.',
};

/** After "removed" the app ends, and the window with it. */
export const stage = signal<'closed' | 'idle' | 'previewing' | 'removing' | 'failed' | 'removed'>('closed');
export const mode = signal<UninstallMode>('tarrowind-only');
export const preview = signal<UninstallPlanPreview | undefined>(undefined);
/** The ready preview that the main process holds for this dialog. */
export const pendingPlanId = signal<string | null>(null);
export const removalErrors = errorPlace();

const previews = new Scope();

export function openRemoval(): void {
  chooseMode('tarrowind-only');
}

export function closeRemoval(): void {
  startOver();
  stage.value = 'closed';
}

export function chooseMode(chosen: UninstallMode): void {
  startOver();
  mode.value = chosen;
  stage.value = 'idle';
}

export async function previewRemoval(): Promise<void> {
  const isCurrent = startOver();
  stage.value = 'previewing';
  try {
    const answer = await bridge.prepareTarrowindUninstall(mode.value);
    if (!isCurrent()) return discard(answer.planId);
    preview.value = answer;
    if (answer.status === 'ready') pendingPlanId.value = answer.planId;
    else removalErrors.say(whyBlocked(answer));
  } catch (failure) {
    if (!isCurrent()) return;
    removalErrors.show(failure, NOT_FINISHED);
  }
  stage.value = 'idle';
}

export async function uninstall(): Promise<void> {
  const planId = pendingPlanId.value;
  if (!planId) return;
  pendingPlanId.value = null;
  stage.value = 'removing';
  try {
    const { ok, error } = await bridge.applyTarrowindUninstall(planId);
    stage.value = ok ? 'removed' : 'failed';
    if (!ok) removalErrors.say(error || 'Tarrowind stayed installed because an integration could not be removed.');
  } catch (failure) {
    discard(planId);
    stage.value = 'failed';
    removalErrors.show(failure, NOT_FINISHED);
  }
  // Some plugins may be gone by now, and start at login may be off.
  if (stage.value === 'failed') void reloadScreen();
}

/** For each agent in the way its own reason; without one, it is the app that cannot be removed. */
function whyBlocked({ integrations, blockedReason }: UninstallPlanPreview): string {
  const blocked = integrations.filter(({ status }) => status === 'blocked');
  if (blocked.length === 0) return TarrowindCopy.error(blockedReason, NOT_PREPARED);
  return blocked
    .map(({ displayName, sentence, attentionPath: path }) => {
      const reason = TarrowindCopy.error(sentence, NOT_PREPARED);
      return `${displayName}: ${reason}${path ? ` Needs attention: ${path}` : ''}`;
    })
    .join(' ');
}

/** Gives up the preview, also one that is still on its way. */
function startOver(): () => boolean {
  discard(pendingPlanId.value);
  pendingPlanId.value = null;
  preview.value = undefined;
  removalErrors.clear();
  return previews.next();
}

/** A preview that the main process never hears of again expires by itself. */
function discard(planId: string | null): void {
  if (planId) bridge.discardTarrowindUninstall(planId).catch(() => {});
}
