/** Saves one file in the service's Library: prepare, send the bytes unless it has them, finalize, compare the hash. */
import { randomUUID } from 'node:crypto';
import type { ArtifactRef } from '@tarrowind/shared/contracts/flow-artifacts.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import {
  type AttachmentHost,
  FileAttachment,
  FileUploadRequest,
  type FileUploadResult,
} from '../../engine/api/records/files.ts';

export type UploadApi = Pick<ApiClient, 'prepareFileUpload' | 'finalizeFileUpload'> &
  Partial<Pick<ApiClient, 'attachFile'>>;

export interface LibraryFile {
  fileName: string;
  mimeType: string;
  /** "image" and "markdown" make a difference. */
  kind: string;
  byteSize: number;
  sha256: string;
  bytes: Buffer;
}

export interface UploadOrder {
  api: UploadApi;
  accountId: string;
  projectId?: string;
  scope?: 'private' | 'project';
  /** A retry that names the same id is the same upload. */
  uploadId?: string;
  title?: string;
  role?: FileUploadRequest['role'];
  /** What the saved version is attached to. */
  host?: AttachmentHost;
  caption?: string;
  file: LibraryFile;
  /** Sends the bytes to the storage. */
  fetch?: typeof serviceFetch;
}

export interface LibraryUpload extends FileUploadResult {
  attachment_id?: string;
  role: FileUploadRequest['role'];
  upload_id: string;
  artifact_ref: ArtifactRef;
  /** Shows the file in Markdown. */
  embed: string;
}

/** A refusal before anything was sent. */
export class UploadUsageError extends Error {
  override readonly name = 'UploadUsageError';
  readonly exitCode = 2;
}

/** A failure after the first request: the service may have some of the upload. */
export class LibraryUploadError extends Error {
  override readonly name = 'LibraryUploadError';
  readonly uploadId: string;

  constructor(message: string, uploadId: string) {
    super(message);
    this.uploadId = uploadId;
  }
}

const MAX_REPORT_BYTES = 1024 * 1024;
const MAX_LABEL_LENGTH = 280;
const STORAGE_TIMEOUT_MS = 120_000;
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];
const PROVENANCE = { client: 'cli' } as const;

export function requireUuid(value: unknown): string {
  if (!isUuid(value)) throw new UploadUsageError('Expected a UUID.');
  return value.toLowerCase();
}

export async function uploadLibraryFile(order: UploadOrder): Promise<LibraryUpload> {
  const { host, caption, file } = order;
  const request = requestOf(order);
  const { role, upload_id } = request;
  const attachment = host && FileAttachment.parse({ host, role, caption, provenance: PROVENANCE });
  try {
    const saved = await store(order, request);
    if (saved.sha256 !== file.sha256) throw new Error('Saved file hash does not match the original.');
    const attached = attachment && { attachment_id: await attach(order, saved, attachment) };
    return { ...saved, ...attached, role, upload_id, ...referencesTo(saved, order) };
  } catch (failure) {
    throw new LibraryUploadError(errorMessage(failure) || 'File upload failed.', upload_id);
  }
}

function requestOf(order: UploadOrder): FileUploadRequest {
  const { api, accountId, projectId, scope = projectId ? 'project' : 'private', title, role, file } = order;
  const uploadId = requireUuid(order.uploadId ?? randomUUID());
  if (order.host && !api.attachFile)
    throw new UploadUsageError('This client cannot attach files. Update the Vextal CLI.');
  if (file.kind === 'markdown' && role === 'report' && file.byteSize > MAX_REPORT_BYTES) {
    throw new UploadUsageError('Editable reports are limited to 1 MiB; use --role reference for larger Markdown.');
  }
  if (scope === 'project' && !projectId) throw new UploadUsageError('Choose a linked project or use --scope private.');
  return FileUploadRequest.parse({
    version: 2,
    upload_id: uploadId,
    home: { account_id: accountId, scope, project_id: scope === 'project' ? projectId : null },
    file_name: file.fileName,
    mime_type: file.mimeType,
    byte_size: file.byteSize,
    sha256: file.sha256,
    title,
    rights_confirmed: true,
    role,
    purpose: 'artifact',
    provenance: PROVENANCE,
  });
}

async function store(order: UploadOrder, request: FileUploadRequest): Promise<FileUploadResult> {
  const { api, accountId, file } = order;
  const prepared = await api.prepareFileUpload(request, { accountId });
  if ('deduplicated' in prepared) {
    const { version, state, deduplicated, ...saved } = prepared;
    return { ...saved, idempotent_replay: true };
  }
  const { receipt, upload_url, upload_headers } = prepared;
  if (receipt.upload_id !== request.upload_id || receipt.mime_type !== file.mimeType) {
    throw new Error('Upload receipt does not match this file.');
  }
  if (receipt.upload_required) await sendBytes(order, upload_url, upload_headers);
  return api.finalizeFileUpload(request.upload_id, { accountId });
}

async function sendBytes(
  { file, fetch = serviceFetch }: UploadOrder,
  address: string | null,
  headers: Record<string, string>,
) {
  if (!address) throw new Error('Upload URL is missing.');
  const url = new URL(address);
  const isSafe = url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname));
  if (!isSafe || url.username || url.password) throw new Error('Upload URL must use HTTPS.');
  if (headers['content-type'] !== file.mimeType) throw new Error('Upload headers do not match this file.');
  const signal = AbortSignal.timeout(STORAGE_TIMEOUT_MS);
  const reply = await fetch(url, { method: 'PUT', headers, body: file.bytes, redirect: 'error', signal });
  await reply.body?.cancel();
  if (!reply.ok) throw new Error(`File upload failed (${reply.status}).`);
}

async function attach({ api, accountId }: UploadOrder, saved: FileUploadResult, attachment: FileAttachment) {
  const { resource_id, version_id } = saved;
  try {
    const reply = await api.attachFile?.(resource_id, { ...attachment, pinned_version_id: version_id }, { accountId });
    if (reply?.resource_id !== resource_id || reply.version_id !== version_id) {
      throw new Error('Attachment receipt does not match the saved version.');
    }
    return reply.attachment_id;
  } catch (failure) {
    const reason = errorMessage(failure) || 'unavailable';
    throw new Error(`File saved to Library (${resource_id}), but attachment failed: ${reason}`);
  }
}

function referencesTo({ resource_id, version_id, sha256 }: FileUploadResult, { file, title, role }: UploadOrder) {
  const uri = `vextal-resource:${resource_id}?v=${version_id}`;
  const artifact_ref: ArtifactRef = {
    artifact_id: resource_id,
    version_id,
    kind: role === 'screenshot' && file.kind === 'image' ? 'interface_capture' : 'file',
    label: firstUnits(title || file.fileName, MAX_LABEL_LENGTH),
    uri,
    media_type: file.mimeType,
    digest: `sha256:${sha256}`,
  };
  return { artifact_ref, embed: `![${(title ?? file.fileName).replace(/[\]\\\r\n]/g, ' ')}](${uri})` };
}
