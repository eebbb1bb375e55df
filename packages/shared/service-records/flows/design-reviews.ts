/** A person's choice among designs that a stage offered. */
import type { z } from 'zod';
import { toCanonicalJson } from '../../canonical-json.ts';
import { areDistinct, closed, list, text, trimmedText, UtcTimestamp, Uuid, unique } from '../../contracts/fields.ts';
import { ArtifactRef, savedVersionKey } from '../../contracts/flow-artifacts.ts';

/**
 * The saved version decides what counts as a repeat, not the whole reference: version 1 of `a`
 * under two labels is refused, while versions 1 and 2 of `a` may stand together.
 */
export const DesignAlternatives = unique(
  list(ArtifactRef, 2, 12),
  savedVersionKey,
  'Design alternatives must have distinct saved versions.',
);

export const HumanDesignReview = closed({
  alternatives: list(closed({ artifact: ArtifactRef, notes: text(0, 4000) }), 2, 12),
  selected: ArtifactRef,
  rationale: trimmedText(1, 4000),
})
  .refine(({ alternatives }) => areDistinct(alternatives.map(({ artifact }) => savedVersionKey(artifact))), {
    path: ['alternatives'],
    error: 'Design alternatives must use distinct saved versions.',
  })
  .refine(
    ({ alternatives, selected }) => {
      // The key finds the candidate, and the canonical texts then decide. A selection of version 2
      // with the label `other` finds version 2 but is refused, since the reference must agree in
      // full. A selection of version 3 finds nothing and gets the same issue.
      const reviewed = alternatives.find(({ artifact }) => savedVersionKey(artifact) === savedVersionKey(selected));
      return reviewed !== undefined && toCanonicalJson(reviewed.artifact) === toCanonicalJson(selected);
    },
    { path: ['selected'], error: 'The selected design must exactly match one reviewed alternative.' },
  );
export type HumanDesignReview = z.output<typeof HumanDesignReview>;

export const DesignReviewRecord = closed({
  stage_run_id: Uuid,
  stage_key: text(1, 128),
  reviewed_by: text(1, 256),
  reviewed_at: UtcTimestamp,
  review: HumanDesignReview,
});
export type DesignReviewRecord = z.output<typeof DesignReviewRecord>;
