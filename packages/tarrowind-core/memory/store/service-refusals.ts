/** The service names its refusals only in their text. */
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { apiErrorStatus, VextalApiError } from '../../engine/api/errors.ts';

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
  const message = errorMessage(error);
  return CODES.find((code) => message.includes(code)) ?? null;
}

/** What a row says about a failed request. */
export function refusalReason(error: unknown): string {
  return memorySyncErrorCode(error) ?? errorMessage(error);
}

/** Whether the service refused because private or read-only mode is on. */
export function isModeRefusal(error: unknown): boolean {
  return error instanceof VextalApiError && (error.code === 'private_mode' || error.code === 'read_only_mode');
}

/** Whether the service does not offer the call at all. */
export function isEndpointUnsupported(error: unknown): boolean {
  const status = apiErrorStatus(error);
  return status === 404 || status === 405;
}
