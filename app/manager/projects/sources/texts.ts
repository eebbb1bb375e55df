/*
 * Turns a catalog source and its scan status into the words on a card, and holds the questions put
 * before a first scan and a disconnect. A source without a local record counts as not connected
 * here, and a missing status as no news of a scan. isScanning decides more than wording: the
 * poller runs for as long as it holds.
 */
import type { DocumentSelectionResult, LocalSourceScanStatus } from '@tarrowind/shared/app-records/local-sources.ts';
import type { CatalogSource } from '@tarrowind/shared/app-records/projects.ts';
import { isOwnSentence } from '@tarrowind/shared/failures/catalogue.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import type { Question } from '../../../windows/look/overlays/ask-to-confirm.tsx';
import type { Tone } from '../../../windows/look/tone.ts';

/**
 * A phase left out here is neither polled nor cancellable from the card; "queued" is one, so its
 * card keeps offering Scan now.
 */
const ACTIVE_PHASES = ['discovering', 'analyzing', 'preparing', 'uploading', 'indexing'];
const NOT_HERE = 'Not connected on this computer';

export const FIRST_SCAN: Question = {
  title: 'Run the first local scan now?',
  detail:
    'Analysis runs on this computer. Tarrowind uploads only a source-stripped structural graph, now and automatically after later changes. Raw source, secrets, absolute paths, excerpts, and unselected Markdown stay local.',
  confirmLabel: 'Scan now',
};

export const DISCONNECT: Question = {
  title: 'Disconnect this folder from Tarrowind?',
  detail:
    'This removes only the private device mapping and local project binding. It does not archive the Vextal source, knowledge, Markdown files, or source code.',
  confirmLabel: 'Disconnect',
  dangerous: true,
};

type Status = LocalSourceScanStatus | undefined;

export function isScanning(status: Status): boolean {
  return status !== undefined && ACTIVE_PHASES.includes(status.phase);
}

export function sourceFacts({ provider, local }: CatalogSource): string {
  // `||` and not `??`, so that an empty provider also reads "Local source".
  const kind = provider === 'no-vcs' ? 'Plain folder' : provider || 'Local source';
  const scanned = local?.lastScanAt ? `Last scan ${new Date(local.lastScanAt).toLocaleString()}` : 'Not scanned yet';
  return [kind, local?.root ?? NOT_HERE, scanned].join(' · ');
}

export function localSourceStatusLabel({ local }: CatalogSource, status: Status): { label: string; tone: Tone } {
  if (!local) return { label: NOT_HERE, tone: 'warn' };
  // With no scan to report, the label tells whether there has ever been one.
  if (!status || status.phase === 'idle') return { label: local.lastScanAt ? 'Ready' : 'Linked', tone: 'ok' };
  const { phase } = status;
  // "uploading" becomes "Uploading". Only a failure is coloured as danger; a cancelled scan stays
  // "ok".
  return { label: phase.charAt(0).toUpperCase() + phase.slice(1), tone: phase === 'failed' ? 'danger' : 'ok' };
}

export function statusLine({ latestScan, local }: CatalogSource, status: Status): string {
  // An empty string makes the card leave the line blank.
  if (!status || !local) return latestScan ? 'Previous scan available' : '';
  // It says more than the phase, and the person must act on it.
  return isOwnSentence(status.message) ? status.message : TarrowindCopy.scanStatus(status);
}

export function syncLine({ synced, unchanged, missing, failed }: DocumentSelectionResult): string {
  return `${synced.length} synced · ${unchanged.length} unchanged · ${missing.length} missing · ${failed.length} need review`;
}
