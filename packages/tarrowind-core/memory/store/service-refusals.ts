/** The service names its refusals only in their text. */
import type { RowReason } from '@tarrowind/shared/app-records/memory-sync.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { syncRefusals } from '@tarrowind/shared/failures/memory.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { lacksEndpoint, VextalApiError } from '../../engine/api/errors.ts';

/** Of two in one text, the earlier here counts. */
const CODES = [
  'feryl_lease_lost',
  'feryl_version_conflict',
  'feryl_upgrade_required',
  'feryl_owner_required',
  'feryl_file_too_large',
  'feryl_write_limit',
  'feryl_file_limit',
  'feryl_plan_limit',
  'feryl_skill_limit',
  'feryl_unsafe_path',
  'feryl_path_conflict',
  'feryl_identity_immutable',
  'feryl_metadata_not_allowed',
  'feryl_sync_unavailable',
  'project not bound',
  'forbidden',
] as const;

export type RefusalCode = (typeof CODES)[number];

export function memorySyncErrorCode(error: unknown): RefusalCode | null {
  // A failure of this computer may name a folder that is called "forbidden".
  if (!(error instanceof VextalApiError)) return null;
  return CODES.find((code) => error.message.includes(code)) ?? null;
}

/** What a row says about a failed request. */
export function refusalReason(error: unknown): RowReason {
  return memorySyncErrorCode(error) ?? sentenceOf(error) ?? UNEXPLAINED;
}

/** The failure as a person should hear of it: the service's refusals in our words, and all else as it is. */
export function explained(failure: unknown): unknown {
  if (!(failure instanceof VextalApiError)) return failure;
  const sentence = (syncRefusals as Partial<Record<string, Sentence>>)[memorySyncErrorCode(failure) ?? ''];
  return sentence ? new Failure(sentence, failure.message, { cause: failure }) : failure;
}

/** Whether the service refused because private or read-only mode is on. */
export function isModeRefusal(error: unknown): error is VextalApiError {
  return error instanceof VextalApiError && (error.code === 'private_mode' || error.code === 'read_only_mode');
}

/** Whether the service does not offer the call at all. */
export function isEndpointUnsupported(error: unknown): boolean {
  return lacksEndpoint(error, 404, 405);
}
