/** What a pass of memory sync costs, and whether the person's prompts feel it. */
import type { Figure } from '../figure.ts';
import { measureConsolidation } from '../memory-sync/consolidation.ts';

export async function measure(): Promise<Figure[]> {
  return await measureConsolidation();
}
