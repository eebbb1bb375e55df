/** The records by which a file is uploaded and attached. */
import { closed, Sha256Hex, text, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { OriginalUploadReceipt, OriginalUploadRequest } from '@tarrowind/shared/contracts/library-originals.ts';
import { z } from 'zod';

const UploadRole = z.enum(['report', 'screenshot', 'log', 'output', 'reference']);

const UploadProvenance = closed({
  client: z.enum(['web', 'cli', 'mcp', 'api']).default('api'),
  agent_kind: text(0, 100).optional(),
  agent_installation_id: text(0, 200).optional(),
  session_id: text(0, 200).optional(),
});

const role = UploadRole.default('reference');
// `.default({})` would skip the defaults inside.
const provenance = UploadProvenance.prefault({});

export const FileUploadRequest = OriginalUploadRequest.safeExtend({
  purpose: z.enum(['source', 'artifact']).default('artifact'),
  role,
  provenance,
});
export type FileUploadRequest = z.output<typeof FileUploadRequest>;
/** The request with its defaults left open. */
export type FileUploadInput = z.input<typeof FileUploadRequest>;

const storedFile = { resource_id: Uuid, version_id: Uuid, sha256: Sha256Hex, document_id: Uuid.optional() };

/** The bytes go to `upload_url` with the given headers; then the upload is finalized. */
const UploadNeeded = closed({
  receipt: OriginalUploadReceipt,
  upload_url: z.url().nullable(),
  upload_headers: closed({ 'content-type': z.string(), 'x-upsert': z.literal('false') }),
});

const AlreadyStored = closed({
  version: z.literal(1),
  state: z.literal('completed'),
  deduplicated: z.literal(true),
  ...storedFile,
});

export const FileUploadReceipt = z.union([UploadNeeded, AlreadyStored]);
export type FileUploadReceipt = z.output<typeof FileUploadReceipt>;

export const FileUploadResult = closed({ ...storedFile, idempotent_replay: z.boolean() });
export type FileUploadResult = z.output<typeof FileUploadResult>;

export const AttachmentHost = closed({
  kind: z.enum(['feature', 'project_work_item', 'flow_stage_run', 'thought']),
  id: Uuid,
});
export type AttachmentHost = z.output<typeof AttachmentHost>;

export const FileAttachment = closed({
  host: AttachmentHost,
  pinned_version_id: Uuid.optional(),
  role,
  caption: text(0, 500).optional(),
  provenance,
});
export type FileAttachment = z.output<typeof FileAttachment>;
export type FileAttachmentInput = z.input<typeof FileAttachment>;

export const FileAttachmentReply = closed({ attachment_id: Uuid, resource_id: Uuid, version_id: Uuid });
export type FileAttachmentReply = z.output<typeof FileAttachmentReply>;

export const FileDetachRequest = closed({ attachment_id: Uuid, host: AttachmentHost });
export type FileDetachRequest = z.output<typeof FileDetachRequest>;
