/** How a file enters the service's library: the request to upload it and the service's receipt. */
import { z } from 'zod';
import { closed, int, Sha256Hex, text, trimmedText, Uuid } from './fields.ts';

/**
 * The receipt takes this as a literal, so a receipt that names another bucket does not parse.
 */
export const ORIGINALS_BUCKET = 'thought-resource-originals';
/**
 * 26,214,400 bytes, itself still accepted.
 */
const MAX_ORIGINAL_BYTES = 25 * 1024 * 1024;

/**
 * Checks the members one by one; a schema that holds a home must add `hasConsistentHome` to tie
 * scope and project_id together.
 */
export const UploadHome = closed({
  account_id: Uuid,
  project_id: Uuid.nullable(),
  scope: z.enum(['private', 'project']),
});
export type UploadHome = z.output<typeof UploadHome>;

/**
 * Also reported for the reverse case, a project scope whose project_id is null.
 */
export const PROJECT_HOME_MESSAGE = 'only a project home has a project ID';

/**
 * True when both sides agree: private with null passes and project with an ID passes, while either
 * mix fails.
 */
export function hasConsistentHome({ home }: { home: { scope: string; project_id: string | null } }): boolean {
  return (home.scope === 'project') === (home.project_id !== null);
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what a name must not hold
const PLAIN_FILE_NAME = /^[^\\/\x00-\x1f\x7f]+$/;

/**
 * Parsing changes the input: texts are trimmed, and a missing mime_type or title becomes an empty
 * text, a missing license null.
 */
export const OriginalUploadRequest = closed({
  version: z.literal(2),
  /** Chosen by the client; it names the upload in every later step. */
  upload_id: Uuid,
  home: UploadHome,
  file_name: trimmedText(1, 255).regex(PLAIN_FILE_NAME, 'unsupported file name'),
  mime_type: trimmedText(0, 256).default(''),
  byte_size: int(1, MAX_ORIGINAL_BYTES),
  sha256: Sha256Hex,
  title: trimmedText(0, 240).default(''),
  license: trimmedText(0, 512).nullable().default(null),
  rights_confirmed: z.literal(true),
}).refine(hasConsistentHome, PROJECT_HOME_MESSAGE);
export type OriginalUploadRequest = z.output<typeof OriginalUploadRequest>;

/**
 * Together the two rules leave a completed receipt with a version, no token and no upload to do. A
 * prepared one may have a token with upload_required true, or neither, and its version may be
 * null.
 */
export const OriginalUploadReceipt = closed({
  version: z.literal(2),
  upload_id: Uuid,
  resource_id: Uuid,
  resource_version_id: Uuid.nullable(),
  state: z.enum(['prepared', 'completed']),
  storage_bucket: z.literal(ORIGINALS_BUCKET),
  storage_path: text(1, 2048),
  upload_token: text(1, Infinity).nullable(),
  upload_required: z.boolean(),
  mime_type: text(1, 256),
})
  .refine(
    (receipt) => receipt.upload_required === (receipt.upload_token !== null),
    'upload token required only for upload',
  )
  .refine(
    (receipt) => receipt.state !== 'completed' || (receipt.resource_version_id !== null && !receipt.upload_required),
    'completed uploads require a version',
  );
export type OriginalUploadReceipt = z.output<typeof OriginalUploadReceipt>;
