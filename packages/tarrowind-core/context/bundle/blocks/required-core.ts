/*
 * Renders the documents that governance requires, in tagged and Markdown form, along with a
 * receipt of what was delivered. Completeness is taken from the receipt's own flag and is not
 * worked out from the items. When the receipt reports a gap, the warning comes before the
 * documents, so it is read first. The items are rendered in the given order with the shared
 * RenderState, so earlier ones have first call on the provenance tokens.
 */
import type { BundleDocument, RequiredCoreReceipt } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { renderForcedDocument, renderTaggedDocument } from './documents.ts';
import { container, emptyElement, oneLineElement } from './elements.ts';
import type { RenderState } from './provenance.ts';
import { escapeText } from './text-helpers.ts';

export function renderTaggedRequiredCore(
  items: BundleDocument[],
  receipt: RequiredCoreReceipt | undefined,
  state: RenderState,
): string[] {
  // The strict comparison with false matters: a missing receipt gives no warning, and its state
  // shows as complete="unknown" on the container instead.
  const content = [
    ...(receipt?.complete === false ? taggedDegradedWarning(receipt) : []),
    ...items.flatMap((item) =>
      renderTaggedDocument(
        'required_item',
        item,
        { kind: item.kind, mandatory: true, inclusion: 'governance-required' },
        state,
      ),
    ),
  ];
  // Without a receipt both counts fall back to the number of items and so agree. With one they
  // come from its id lists, even if the items passed in differ in number.
  return container(2, 'required_core', content, {
    mandatory: true,
    governance_required: true,
    complete: receipt?.complete ?? 'unknown',
    expected_count: (receipt?.expected_ids ?? items).length,
    delivered_count: (receipt?.delivered_ids ?? items).length,
  });
}

function taggedDegradedWarning(receipt: RequiredCoreReceipt): string[] {
  const content = [
    '      REQUIRED CORE DEGRADED: mandatory governance context is incomplete. Do not claim governance compliance or proceed as if the full core was read.',
    ...taggedList('missing_ids', 'id', receipt.missing_ids),
    ...taggedList('errors', 'error', receipt.errors),
  ];
  return container(4, 'degraded_warning', content, { severity: 'critical' });
}

function taggedList(name: string, entryName: string, entries: string[]): string[] {
  // An empty list still produces an element, so a degraded receipt that names no ids or errors
  // says so openly.
  if (entries.length === 0) return [emptyElement(6, name, { none_reported: true })];
  // Ids and error texts are escaped here because oneLineElement inserts its content unchanged.
  const lines = entries.map((entry) => oneLineElement(8, entryName, escapeText(entry)));
  return container(6, name, lines);
}

/**
 * The heading appears even with no items, followed by a line saying that none were delivered.
 * Without a receipt the delivery lines are simply left out.
 */
export function renderRequiredCore(
  items: BundleDocument[],
  receipt: RequiredCoreReceipt | undefined,
  state: RenderState,
): string[] {
  return [
    '## REQUIRED CORE (mandatory governance-required context — obey these)',
    '# Deterministically included by workspace governance, not selected by similarity',
    '# and not equivalent to a user pin. These requirements outrank retrieved context.',
    ...(receipt ? receiptLines(receipt) : []),
    '',
    ...(items.length > 0
      ? items.flatMap((item) => renderForcedDocument(item, 'required-core · governance-required', state))
      : ['# (no required-core documents were delivered)', '']),
  ];
}

function receiptLines({ complete, expected_ids, delivered_ids, missing_ids, errors }: RequiredCoreReceipt): string[] {
  // With three expected ids and two delivered this reads "2/3 required item(s) delivered". The
  // line is printed for complete and degraded receipts alike.
  const delivery = `# delivery receipt: ${delivered_ids.length}/${expected_ids.length} required item(s) delivered`;
  if (complete) return [delivery];
  return [
    delivery,
    '# !!! REQUIRED CORE DEGRADED — MANDATORY GOVERNANCE CONTEXT IS INCOMPLETE !!!',
    '# STOP: do not claim governance compliance or proceed as if the full core was read.',
    `# missing required IDs: ${missing_ids.join(', ') || '(none reported)'}`,
    `# resolver errors: ${errors.join(' | ') || '(none reported)'}`,
    '# Re-resolve or surface this degraded state before governed work continues.',
  ];
}
