/** What a pass of memory sync costs, and whether the person's prompts feel it. */
import type { Figure } from '../figure.ts';
import { measureConsolidation } from '../memory-sync/consolidation.ts';
import { measureHookMeanwhile } from '../memory-sync/hook-meanwhile.ts';
import { measureMatching } from '../memory-sync/matching.ts';
import { measurePasses } from '../memory-sync/passes.ts';
import { withStandIn } from '../with-stand-in.ts';

export async function measure(): Promise<Figure[]> {
  const passes = await withStandIn(async (standIn) => [
    ...(await measurePasses(standIn)),
    await measureHookMeanwhile(standIn),
  ]);
  return [...passes, ...(await measureConsolidation()), await measureMatching()];
}
