/*
 * Turns raw download counts into a bar percentage and one line of text, for the app's own update
 * and for the Beta installer. Percentages and sizes pass through amount, so a negative, NaN or
 * infinite figure reads as 0.
 */
import type { AppUpdateState, BetaUpgradeProgress } from '../../windows/bridge/records/app-updates.ts';

/** The bar, and the line under it. */
export interface ShownProgress {
  percent: number;
  line: string;
}

export const STARTING: ShownProgress = { percent: 0, line: 'Starting download…' };

export function downloadProgress(progress: AppUpdateState['progress']): ShownProgress {
  if (!progress) return STARTING;
  const percent = Math.min(100, amount(progress.percent));
  const speed = formatAppUpdateBytes(progress.bytesPerSecond);
  return { percent, line: `${Math.round(percent)}% · ${share(progress.transferred, progress.total)} · ${speed}/s` };
}

export function betaProgress({ received, total }: BetaUpgradeProgress): ShownProgress {
  if (total > 0 && received >= total) return { percent: 100, line: 'Verifying…' };
  // With a total of 0, 500 / 0 gives Infinity, which amount turns into 0, so the bar stays empty
  // while the line still counts the received bytes.
  return { percent: amount((100 * received) / total), line: `Downloading… ${share(received, total)}` };
}

export function formatAppUpdateBytes(value: number): string {
  const bytes = amount(value);
  // The limit is tested before rounding, so 1023.6 reads "1024 B" and not "1.0 KB".
  if (bytes < 1024) return `${Math.round(bytes)} B`;
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`;
  return bytes < 1024 ** 3 ? `${(bytes / 1024 ** 2).toFixed(1)} MB` : `${(bytes / 1024 ** 3).toFixed(1)} GB`;
}

function share(part: number, whole: number): string {
  return `${formatAppUpdateBytes(part)} of ${formatAppUpdateBytes(whole)}`;
}

function amount(value: number): number {
  return Number.isFinite(value) && value > 0 ? value : 0;
}
