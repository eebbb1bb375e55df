/** A person's choice among designs that a stage offered. */
import { z } from 'zod';
import { toCanonicalJson } from '../../canonical-json.ts';
import { text, trimmedText, UtcTimestamp, Uuid } from '../fields.ts';
import { ArtifactRef, savedVersionKey } from './artifacts.ts';

/**
 * Two entries clash when both artifact_id and version_id agree, even if their label, uri or digest
 * differ.
 */
export const DesignAlternatives = z
  .array(ArtifactRef)
  .min(2)
  .max(12)
  .refine(areDistinct, 'Design alternatives must have distinct saved versions.');

/**
 * The selection is a full reference, not an index, so the refinements below must tie it to the
 * list.
 */
export const HumanDesignReview = z
  .strictObject({
    alternatives: z
      .array(z.strictObject({ artifact: ArtifactRef, notes: text(0, 4000) }))
      .min(2)
      .max(12),
    selected: ArtifactRef,
    rationale: trimmedText(1, 4000),
  })
  .refine(({ alternatives }) => areDistinct(alternatives.map(({ artifact }) => artifact)), {
    path: ['alternatives'],
    error: 'Design alternatives must use distinct saved versions.',
  })
  .refine(
    ({ alternatives, selected }) => {
      // The ids find the candidate; the next line compares the rest.
      const reviewed = alternatives.find(({ artifact }) => savedVersionKey(artifact) === savedVersionKey(selected));
      // Matching ids are not enough: a selection with the same version but another digest or label
      // is refused. The comparison is on text because two parsed references are separate objects,
      // which `===` would call different.
      return reviewed !== undefined && toCanonicalJson(reviewed.artifact) === toCanonicalJson(selected);
    },
    { path: ['selected'], error: 'The selected design must exactly match one reviewed alternative.' },
  );
export type HumanDesignReview = z.infer<typeof HumanDesignReview>;

export const DesignReviewRecord = z.strictObject({
  stage_run_id: Uuid,
  stage_key: text(1, 128),
  reviewed_by: text(1, 256),
  reviewed_at: UtcTimestamp,
  review: HumanDesignReview,
});
export type DesignReviewRecord = z.infer<typeof DesignReviewRecord>;

/**
 * Compares keys, since a Set tells objects apart by identity and would count two equal references
 * as distinct.
 */
function areDistinct(artifacts: ArtifactRef[]): boolean {
  return new Set(artifacts.map(savedVersionKey)).size === artifacts.length;
}
