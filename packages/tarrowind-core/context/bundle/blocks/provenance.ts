import type { BundleDocument } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { around, dotted, estimateTokens } from './text-helpers.ts';

export const PROVENANCE_ITEM_TOKENS = 56;
export const PROVENANCE_RENDER_TOKENS = 400;

/** What one render remembers. Documents written first get the long notes, so blocks are made in output order. */
export interface RenderState {
  provenanceTokens: number;
}

/** Only a note that warns has a short form. */
export interface ProvenanceNote {
  long: string;
  short?: string;
}

const reasonWords = new Map([
  ['edited', 'edited'],
  ['retracted', 'retracted'],
  ['access_revoked', 'access revoked'],
]);

/** Whether the sources that a document cites are still as they were when it was saved. */
export function sourceCurrencyNote({ source_currency: currency }: BundleDocument): ProvenanceNote | undefined {
  if (!currency) return undefined;
  const checked = count(currency.checked);
  const other = count(currency.unchecked) + count(currency.unverified);
  const short = 'Sources not confirmed current';
  switch (currency.status) {
    case 'changed': {
      const words = [...new Set(currency.reasons)].flatMap((reason) => reasonWords.get(reason) ?? []);
      const reasons = around(': ', words.join(', '));
      return {
        long: `Sources changed since this was saved (${count(currency.changed)} of ${checked})${reasons} — treat as possibly outdated`,
        short: 'Sources changed — possibly outdated',
      };
    }
    case 'current':
      return { long: `Sources unchanged since this was saved (${checked} checked)` };
    case 'partly_checked':
      return {
        long: `Sources partly checked (${checked} unchanged, ${other} not comparable) — not confirmed current`,
        short,
      };
    case 'unchecked':
      return { long: `Sources not checked (${other} with no stored version) — not confirmed current`, short };
    case 'unverified':
      return { long: `Sources not verifiable (${other} private to the author) — not confirmed current`, short };
    case 'unavailable':
      return { long: 'Sources could not be checked — do not assume this is current', short };
    default:
      return undefined;
  }
}

/** Whether the task that saved a document is known to have completed. */
export function taskOriginNote({ task_origin: origin }: BundleDocument): ProvenanceNote | undefined {
  if (!origin) return undefined;
  const task = around('task ', origin.runId.replace(/[^A-Za-z0-9-]/g, '').slice(0, 8)) || 'a task';
  const version = around(', version ', count(origin.version));
  const accepted = origin.accepted ? '; accepted by a person' : '';
  const short = 'Saved from an unverified task';

  if (origin.state === 'completed') {
    return origin.verified
      ? { long: `Saved from ${origin.accepted ? 'accepted' : 'completed'} ${task}${version}` }
      : { long: `Saved by ${task}${version}; outcome not recorded — not verified`, short };
  }
  if (origin.state === 'pending') {
    return { long: `Saved from a task that has not completed (${task})${accepted} — not verified`, short };
  }
  const state = origin.state === 'failed' || origin.state === 'stopped' ? `${origin.state}, ` : '';
  return { long: `Saved from a task that did not complete (${state}${task})${accepted} — not verified`, short };
}

/** The fullest wording of a document's notes that the render can still afford. A warning is never dropped. */
export function provenanceFor(
  document: BundleDocument,
  state: RenderState,
): { text: string; warning: boolean } | undefined {
  const source = sourceCurrencyNote(document);
  const origin = taskOriginNote(document);
  if (!source && !origin) return undefined;

  const shortest = dotted(source?.short, origin?.short);
  const warning = shortest !== '';
  const allowed = Math.min(PROVENANCE_ITEM_TOKENS, PROVENANCE_RENDER_TOKENS - state.provenanceTokens);
  for (const text of [
    dotted(source?.long, origin?.long),
    dotted(source?.long, origin?.short),
    dotted(source?.short, origin?.long),
  ]) {
    // No token covers more than three characters, which spares counting once the render can afford no more.
    if (!text || text.length > 3 * allowed) continue;
    const tokens = estimateTokens(text);
    if (tokens <= allowed) {
      state.provenanceTokens += tokens;
      return { text, warning };
    }
  }
  return warning ? { text: shortest, warning } : undefined;
}

/** The provenance line of the Markdown form. */
export function provenanceLine(document: BundleDocument, state: RenderState): string | undefined {
  const provenance = provenanceFor(document, state);
  return provenance && `# ${provenance.warning ? '!! ' : ''}provenance: ${provenance.text}`;
}

/** Only the warnings, in their shortest words. */
export function shortProvenanceLine(document: BundleDocument): string | undefined {
  const warnings = dotted(sourceCurrencyNote(document)?.short, taskOriginNote(document)?.short);
  return warnings ? `# !! provenance: ${warnings}` : undefined;
}

function count(value: number | null | undefined): number {
  return value && Number.isFinite(value) && value > 0 ? Math.floor(value) : 0;
}
