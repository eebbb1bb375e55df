import { open, trimmedText, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import type { z } from 'zod';

/** What tells the service which feature a piece of work belongs to. */
export const FeatureBindingHint = open({
  session_id: trimmedText(1, 256).nullish(),
  git_branch: trimmedText(1, 300).nullish(),
  feature_id: Uuid.nullish(),
});
export type FeatureBindingHint = z.output<typeof FeatureBindingHint>;
