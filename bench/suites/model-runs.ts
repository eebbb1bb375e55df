/** What a model's run costs beyond its requests, and what the user's prompts feel of it. */
import { statusMeanwhile } from '../agent/status-meanwhile.ts';
import { twentyTurns } from '../agent/twenty-turns.ts';
import type { Figure } from '../figure.ts';
import { withModelServer } from '../with-model-server.ts';
import { withStandIn } from '../with-stand-in.ts';

export function measure(): Promise<Figure[]> {
  return withModelServer(async (url) => [
    ...(await twentyTurns(`${url}/v1`)),
    ...(await withStandIn((standIn) => statusMeanwhile(standIn, `${url}/v1`))),
  ]);
}
