/** Whether an account is on the memory-sync edition, Vextal Feryl, and the features that this edition lacks. */

import { ageOf } from '@tarrowind/shared/age.ts';
import { within } from '@tarrowind/shared/async/within.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { editionRefusals } from '@tarrowind/shared/failures/memory.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { isRecord } from '@tarrowind/shared/json.ts';

export type GatedFeature = keyof typeof editionRefusals;

export function gatedFeatureMessage(feature: GatedFeature): Sentence {
  return editionRefusals[feature];
}

export class FerylGatedError extends Failure {
  override readonly name = 'FerylGatedError';
  readonly code = 'feryl_gated';
  readonly feature: GatedFeature;

  constructor(feature: GatedFeature) {
    super(gatedFeatureMessage(feature));
    this.feature = feature;
  }
}

/** Also true of such a failure that was relayed as a plain record. */
export function isGatedFeatureError(value: unknown): boolean {
  return isRecord(value) && value.code === 'feryl_gated';
}

/** What the check needs of an `ApiClient`. */
export interface EditionSource {
  readonly defaultAccountId?: string | undefined;
  ferylStatus?(accountId?: string): Promise<{ active: boolean } | null>;
  knownEdition?(accountId: string): Promise<{ active: boolean } | undefined>;
}

const ANSWER_LIFETIME_MS = 5 * 60_000;
const PATIENCE_MS = 3000;

const answers = new Map<string, { active: boolean; at: number }>();
const openRequests = new Map<string, Promise<boolean>>();

/**
 * Never fails and never takes more than three seconds. Without an answer, what the service last said of the account
 * holds; that is no for one that was never heard to be on the edition, so that it keeps its features through a network
 * fault. An answer serves every caller in the process for five minutes.
 */
export async function isSyncTierAccount(
  api: EditionSource | null | undefined,
  accountId?: string | null,
): Promise<boolean> {
  if (!api?.ferylStatus) return false;
  const key = accountId ?? api.defaultAccountId ?? '';
  const answer = answers.get(key);
  if (answer && ageOf(answer.at) < ANSWER_LIFETIME_MS) return answer.active;
  let request = openRequests.get(key);
  if (!request) {
    request = awaitAnswer(key, api.ferylStatus(accountId ?? undefined))
      .catch(async () => (await api.knownEdition?.(key))?.active === true)
      .finally(() => openRequests.delete(key));
    openRequests.set(key, request);
  }
  return request;
}

async function awaitAnswer(key: string, status: Promise<{ active: boolean } | null>): Promise<boolean> {
  const active = (await within(PATIENCE_MS, status))?.active === true;
  answers.set(key, { active, at: Date.now() });
  return active;
}

export async function assertFeatureNotGated(
  api: EditionSource | null | undefined,
  feature: GatedFeature,
  accountId?: string | null,
): Promise<void> {
  if (await isSyncTierAccount(api, accountId)) throw new FerylGatedError(feature);
}
