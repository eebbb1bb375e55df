import type {
  BundleDocument,
  RequiredCoreReceipt,
  ResolvePayload,
} from '@tarrowind/shared/app-records/resolve-payload.ts';
import { firstBytes } from '@tarrowind/shared/text/cut-text.ts';
import { shortProvenanceLine } from '../bundle/blocks/provenance.ts';
import { collapseSpaces, lineIfAny, pathLabel } from '../bundle/blocks/text-helpers.ts';
import { PRECEDENCE_NOTE } from '../bundle/precedence.ts';
import { fits, truncationMarker } from './budget.ts';

/** Follows the pins of the full phase where others had no room, since no later phase brings them. */
export const MORE_PINNED = '\n# More is pinned: search with `vextal_search_memory`.\n';

/** The required core and the pinned directives in as few bytes as they can be told, the same for every host. */
export function renderMandatoryContext({ bundle }: ResolvePayload, withProvenance = true): string {
  return [
    '# Vextal mandatory context',
    `# ${PRECEDENCE_NOTE}`,
    ...(bundle.required_core_status ? receiptLines(bundle.required_core_status) : []),
    ...(bundle.required_core ?? []).flatMap((item) => itemLines('REQUIRED', item, withProvenance)),
    ...(bundle.pinned ?? []).flatMap((item) => itemLines('PIN', item, withProvenance)),
    '',
  ].join('\n');
}

/** The block with its provenance warnings when that fits; else without them, whatever its size. */
export function mandatoryContextWithin(payload: ResolvePayload, budget: number): string {
  const block = renderMandatoryContext(payload);
  return fits(block, budget) ? block : renderMandatoryContext(payload, false);
}

/** The pins that fit whole beside the rest of the block, in their order. Where none does, the beginning of the first. */
export function pinsWithin(payload: ResolvePayload, budget: number): BundleDocument[] {
  const { pinned = [] } = payload.bundle;
  const withPins = (pins: BundleDocument[]) => ({ ...payload, bundle: { ...payload.bundle, pinned: pins } });

  let room = budget - Buffer.byteLength(renderMandatoryContext(withPins([]), false));
  const whole = pinned.filter((pin) => {
    const bytes = Buffer.byteLength(`${itemLines('PIN', pin, false).join('\n')}\n`);
    if (bytes > room) return false;
    room -= bytes;
    return true;
  });
  const [first] = pinned;
  if (whole.length > 0 || !first) return whole;

  const cutAfter = (beginning: string) => ({ ...first, body: beginning + truncationMarker });
  const left = budget - Buffer.byteLength(mandatoryContextWithin(withPins([cutAfter('')]), budget));
  const beginning = firstBytes(first.body, Math.max(0, left));
  return beginning ? [cutAfter(beginning)] : [];
}

function receiptLines({ complete, expected_ids, delivered_ids, missing_ids, errors }: RequiredCoreReceipt): string[] {
  const counts = `# required receipt: ${delivered_ids.length}/${expected_ids.length} complete=${complete}`;
  if (complete) return [counts];
  return [
    counts,
    '# STOP: required governance is incomplete; do not claim compliance.',
    ...(missing_ids.length > 0 ? [`# missing: ${missing_ids.map(collapseSpaces).join(', ')}`] : []),
    ...(errors.length > 0 ? [`# errors: ${errors.map(collapseSpaces).join(' | ')}`] : []),
  ];
}

function itemLines(label: string, item: BundleDocument, withProvenance: boolean): string[] {
  return [
    '',
    `## ${label} ${item.id} | ${collapseSpaces(item.title)}`,
    `# ${item.kind} · ${collapseSpaces(pathLabel(item.citation))} v${item.citation.version_number}`,
    ...(withProvenance ? lineIfAny(shortProvenanceLine(item)) : []),
    item.body.trimEnd(),
  ];
}
