/*
 * Turns one BundleDocument into lines, as a tagged element or as a Markdown block for ranked or
 * forced documents. All these routes ask provenance.ts for a note, which may spend tokens from the
 * RenderState they are given. Documents must therefore be rendered once, in output order, with the
 * same state throughout a render. The two Markdown forms differ in their headings and share
 * provenanceAndBody for what follows.
 */
import type { BundleDocument, VerificationRecord } from '@tarrowind/shared/app-records/resolve-payload.ts';
import type { EnclosingElement } from '@tarrowind/shared/text/enclosing-elements.ts';
import { type Attributes, container, emptyElement, oneLineElement } from './elements.ts';
import { provenanceFor, provenanceLine, type RenderState } from './provenance.ts';
import {
  around,
  dateLabel,
  escapeAttribute,
  escapeText,
  lineIfAny,
  modelAttributionLabel,
  pathLabel,
  similarityLabel,
  sourceLabel,
} from './text-helpers.ts';

/** One document in the tagged form. */
export function renderTaggedDocument(
  name: EnclosingElement,
  document: BundleDocument,
  extraAttributes: Attributes,
  state: RenderState,
): string[] {
  const { citation } = document;
  // This call can add to state.provenanceTokens, so its result is kept and reused. A second call
  // for the same document would charge the budget again and might return a shorter note.
  const provenance = provenanceFor(document, state);
  // A false warning becomes undefined so that the attribute is left out instead of reading
  // "false". Each line break in the body is followed by two spaces, which lines the text up with
  // the citation.
  const content = [
    emptyElement(2, 'citation', {
      path: pathLabel(citation),
      version: `v${citation.version_number}`,
      updated: citation.updated_at,
    }),
    ...(provenance
      ? [oneLineElement(2, 'provenance', escapeText(provenance.text), { warning: provenance.warning || undefined })]
      : []),
    `  ${document.body.trim().replace(/\n/g, '\n  ')}`,
  ];
  // The document's own attributes are spread last and win over an extra one of the same name, even
  // when their value is undefined.
  return container(0, name, content, { ...extraAttributes, ...documentAttributes(document) });
}

function documentAttributes(document: BundleDocument): Attributes {
  const { verification, match_source: source } = document;
  // Undefined values vanish when the tag is written, so optional facts need no branches there. An
  // empty string does not vanish: a path match without listed paths gives path_match="".
  return {
    id: escapeAttribute(document.id),
    title: escapeAttribute(document.title),
    similarity: similarityLabel(document),
    corroborating: corroborations(document),
    verified: verification?.verdict,
    verified_at: verification?.observed_at,
    verified_model: verification && modelAttributionLabel(verification.model_attribution),
    path_match: source === 'paths' ? (document.overlap_paths ?? []).join(',') : undefined,
    author_match: source === 'author' ? document.author_match?.name : undefined,
    below_gate: document.below_gate || undefined,
  };
}

/** One ranked document in the Markdown form, headed by why it was selected. */
export function renderDocumentBlock(
  label: string,
  document: BundleDocument,
  extraAnnotations: string[],
  state: RenderState,
): string[] {
  // Absent facts are empty or undefined here and are filtered out before joining. A locally
  // selected document with two duplicates in component "api" reads "selected for this task, +2
  // corroborating, component: api".
  const annotations = [
    matchAnnotation(document),
    ...extraAnnotations,
    around('+', corroborations(document), ' corroborating'),
    document.verification && verificationAnnotation(document.verification),
    around('component: ', document.component_name),
  ];
  return [
    `## ${label}: ${document.title} (${annotations.filter(Boolean).join(', ')})`,
    `# document_id: ${document.id} · source: ${sourceLabel(document)}`,
    ...provenanceAndBody(document, state),
  ];
}

/** One document that is in the context whatever the task, with the reason why. */
export function renderForcedDocument(document: BundleDocument, reason: string, state: RenderState): string[] {
  return [
    `### [${document.kind.toUpperCase()}] ${document.title}`,
    `# document_id: ${document.id} · source: ${sourceLabel(document)} · ${reason}`,
    ...provenanceAndBody(document, state),
  ];
}

/** How a document's Markdown block goes on below its heading lines. */
export function provenanceAndBody(document: BundleDocument, state: RenderState): string[] {
  // Trims just the end, so leading indentation in the body survives, unlike in the tagged form,
  // which trims both ends.
  return [...lineIfAny(provenanceLine(document, state)), '', document.body.trimEnd(), ''];
}

/**
 * The match source decides the wording first. The confidence gate is mentioned only for documents
 * that did not come by paths, author or local selection, since those explain themselves without a
 * score.
 */
function matchAnnotation(document: BundleDocument): string {
  if (document.match_source === 'paths') {
    // The || covers both a missing list and an empty one, whose join is an empty string.
    return `surfaced by path overlap: ${document.overlap_paths?.join(', ') || 'your working area'}`;
  }
  if (document.match_source === 'author') {
    return `surfaced by author attribution: authored by ${document.author_match?.name ?? 'a teammate named in the task'}`;
  }
  if (document.match_source === 'local') return 'selected for this task';
  return document.below_gate
    ? `closest match ${similarityLabel(document)} — BELOW confidence gate; verify before trusting`
    : `similarity ${similarityLabel(document)}`;
}

function verificationAnnotation({ verdict, observed_at, count, model_attribution }: VerificationRecord): string {
  // A single check is implied by the verdict, so a number appears from two upwards: 3 gives ", 3
  // checks".
  const checks = count > 1 ? `, ${count} checks` : '';
  const model = around(', ', modelAttributionLabel(model_attribution));
  return `verified: ${verdict} (${dateLabel(observed_at)}${checks}${model})`;
}

/**
 * Zero becomes undefined, which removes the attribute from the tagged form and the annotation from
 * the Markdown heading.
 */
function corroborations({ collapsed_duplicates: duplicates = 0 }: BundleDocument): number | undefined {
  return duplicates > 0 ? duplicates : undefined;
}
