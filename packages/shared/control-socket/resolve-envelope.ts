/** A phase's text as a hook hands it to the model. The app fits the body so that the whole stays within the budget. */
export function resolvedContextEnvelope(phase: 'hot' | 'full', body: string, reference?: string | null): string {
  return [
    `<vextal-resolved-context phase="${phase}">`,
    phase === 'hot'
      ? '# FAST: honor required/pinned context; semantic enrichment follows.'
      : '# ENRICHMENT: documents delivered in FAST are omitted.',
    '# Canonical for this turn; do not call vextal_resolve_task again.',
    ...(reference ? [`<!-- vextal-resolve-ref: ${reference} -->`] : []),
    '',
    body.trim(),
    '</vextal-resolved-context>',
  ].join('\n');
}
