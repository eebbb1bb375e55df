/*
 * Decides when the activity banner is on the screen. `renderActivity` computes the entries with a
 * signature and shows them unless that signature was dismissed. `dismissActivity`, called by the
 * button or the timer, remembers the signature of the latest rendering.
 */
import { signal } from '@preact/signals';
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { PluginAutoUpdateState } from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { type ActivityEntry, integrationActivity } from './activity-entries.ts';

const AUTO_HIDE_MS = 8000;

/** Empty while the banner is hidden. */
export const shownActivity = signal<ActivityEntry[]>([]);

let signature = '';
let dismissedSignature = '';
let autoHide: ReturnType<typeof setTimeout> | undefined;

/** What was dismissed stays away until there is something else to tell. */
export function renderActivity(state: PluginAutoUpdateState | null, agents: readonly IntegrationInspection[]): void {
  const entries = integrationActivity(state, agents);
  // The time is part of it, so a second failure of the same kind counts as news.
  signature = JSON.stringify(entries.map(({ key, kind, at, detail }) => [key, kind, at, detail]));
  shownActivity.value = signature === dismissedSignature ? [] : entries;
  // A timer left from the previous entries would dismiss the new ones too early.
  clearTimeout(autoHide);
  const [primary] = shownActivity.value;
  if (primary && primary.tone !== 'danger') autoHide = setTimeout(dismissActivity, AUTO_HIDE_MS);
}

export function dismissActivity(): void {
  dismissedSignature = signature;
  shownActivity.value = [];
}
