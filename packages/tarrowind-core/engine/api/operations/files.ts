/** Files in the service's library: uploading, reading and attaching them. */
import { isRecord } from '@tarrowind/shared/json.ts';
import type { FileAttachmentInput, FileDetachRequest, FileUploadInput } from '../records/files.ts';
import type { ApiRequestOptions, ApiRequests } from '../requests.ts';
import { route, withQuery } from './route.ts';

/**
 * Preparing and finalizing both get this limit of a minute.
 */
const UPLOAD_TIMEOUT_MS = 60_000;

/** The schemas bring zod with them, which the app does not need until a file is handled. */
const records = () => import('../records/files.ts');

export function fileOperations(api: ApiRequests) {
  // The limit stands after the spread and so replaces a timeout given in the options; the signal
  // and the rest are kept.
  const upload = (path: string, body: object, options?: ApiRequestOptions) =>
    api.request('POST', path, body, { ...options, requestTimeoutMs: UPLOAD_TIMEOUT_MS });
  return {
    // The version is optional here but required by `getFileContent`, which therefore has no
    // default for its argument. In both it is taken out of the options and put in the query.
    getFile: (id: string, { versionId, ...options }: ApiRequestOptions & { versionId?: string } = {}) =>
      api.request('GET', withQuery(route`/files/${id}`, { version_id: versionId }), undefined, options),
    getFileContent: (id: string, { versionId, ...options }: ApiRequestOptions & { versionId: string }) =>
      api.request('GET', withQuery(route`/files/${id}/content`, { version_id: versionId }), undefined, options),

    async prepareFileUpload(request: FileUploadInput, options?: ApiRequestOptions) {
      // The schemas are loaded before the request, so if that fails nothing has been sent.
      const { FileUploadReceipt } = await records();
      return FileUploadReceipt.parse(await upload('/files/uploads', request, options));
    },
    async finalizeFileUpload(uploadId: string, options?: ApiRequestOptions) {
      const { FileUploadResult } = await records();
      // The upload is named in the path alone, so the body is an empty object. A reply that
      // doesn't fit the schema throws, although the service has by then dealt with the request.
      return FileUploadResult.parse(await upload(route`/files/uploads/${uploadId}/finalize`, {}, options));
    },

    async attachFile(resourceId: string, attachment: FileAttachmentInput, options?: ApiRequestOptions) {
      const { FileAttachment, FileAttachmentReply } = await records();
      const path = route`/files/${resourceId}/attachments`;
      // Two checks with different results: a bad attachment throws before anything is sent, a bad
      // reply only after the request was carried out. A failure here is thus no proof that nothing
      // was attached.
      return FileAttachmentReply.parse(await api.request('POST', path, FileAttachment.parse(attachment), options));
    },
    async detachFile(resourceId: string, request: FileDetachRequest, options?: ApiRequestOptions) {
      // This local schema has the same name as the imported type. They don't clash, because one is
      // a value and the other is used as a type only.
      const { FileDetachRequest } = await records();
      const path = route`/files/${resourceId}/attachments`;
      const reply = await api.request('DELETE', path, FileDetachRequest.parse(request), options);
      // Only `detached` is checked; the reply's other fields pass through unchecked.
      if (!isRecord(reply) || typeof reply.detached !== 'boolean') throw new Error('Invalid file detach response');
      // `detached` is repeated because the check narrows the property but not the spread of the
      // whole reply. Without it the result's type would lack the boolean.
      return { ...reply, detached: reply.detached };
    },
  };
}
