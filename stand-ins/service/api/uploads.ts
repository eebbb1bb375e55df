/** A file enters the library in three steps: prepared, sent to a signed address, finalized. */
import { randomUUID } from 'node:crypto';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { ORIGINALS_BUCKET, OriginalUploadRequest } from '@tarrowind/shared/contracts/library-originals.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { found, json, Refusal, type Reply, type Route } from '../http/route.ts';
import type { Service } from '../service.ts';
import { type AccountCall, API_PATH, type Endpoint } from './rules/access.ts';

/**
 * Only the first and last step belong to an account. The sending in between has a route of its
 * own, since its handler gets no account and finds the upload by id and token alone.
 */
export const uploadEndpoints: Endpoint[] = [
  { method: 'POST', path: '/files/uploads', writes: 'work', handle: prepare },
  { method: 'POST', path: '/files/uploads/:id/finalize', writes: 'work', handle: finalize },
];

/** The token in the address is all that the storage asks for, and it takes the bytes once. */
export function storageRoute({ store }: Service): Route {
  return {
    method: 'PUT',
    path: `${API_PATH}/storage/:id`,
    handle({ query, bytes }, id) {
      const upload = store.get('uploads', id);
      // An unknown id and a wrong token get the same answer, so the reply does not tell whether
      // the upload exists.
      if (!upload || upload.token !== query.token) throw new Refusal(403, 'forbidden', 'the address is not signed');
      if (upload.base64 !== null) throw new Refusal(409, 'duplicate', 'the file is already there');
      // The bytes are stored without a look at their hash; `finalize` compares them with the
      // announced one.
      store.put('uploads', { ...upload, base64: bytes.toString('base64') });
      return json({ ok: true });
    },
  };
}

function prepare({ store, account, body }: AccountCall): Reply {
  const { upload_id, home, file_name, title, mime_type, sha256 } = OriginalUploadRequest.loose().parse(body);
  const file = { account_id: account.id, project_id: home.project_id, sha256 };
  // Only a finalized upload has a `version_id`. One that was merely prepared is no duplicate, even
  // with the same hash in the same project.
  const saved = store.list('uploads', file).find(({ version_id }) => version_id !== null);
  if (saved) {
    const { resource_id, version_id } = saved;
    return json({ version: 1, state: 'completed', deduplicated: true, resource_id, version_id, sha256 });
  }
  // A repeated prepare with the same id, project and hash goes on with the stored row, so an
  // address given out earlier keeps its token.
  const upload =
    store.list('uploads', { ...file, id: upload_id })[0] ??
    store.put('uploads', { ...file, id: upload_id, file_name, title, mime_type });
  // When the bytes have already arrived, the reply carries neither token nor address, and
  // finalizing is all that remains.
  const needed = upload.base64 === null;
  return json({
    receipt: {
      version: 2,
      upload_id,
      resource_id: upload.resource_id,
      resource_version_id: null,
      state: 'prepared',
      storage_bucket: ORIGINALS_BUCKET,
      storage_path: `${account.id}/${upload_id}`,
      upload_token: needed ? upload.token : null,
      upload_required: needed,
      mime_type,
    },
    upload_url: needed ? `${buildSettings.apiBaseUrl}/storage/${upload_id}?token=${upload.token}` : null,
    upload_headers: { 'content-type': mime_type, 'x-upsert': 'false' },
  });
}

function finalize({ store, account, id }: AccountCall): Reply {
  // Searching by id and account together means that another account's upload is simply not found.
  const upload = found(store.list('uploads', { id, account_id: account.id })[0], 'upload');
  if (upload.base64 === null || sha256Hex(Buffer.from(upload.base64, 'base64')) !== upload.sha256) {
    throw new Refusal(409, 'upload_incomplete', 'the stored bytes are not the announced file');
  }
  // The first finalize draws the version id and later ones keep it. `upload` was read before this
  // write, so `idempotent_replay` is false the first time and true from then on.
  const { resource_id, version_id, sha256 } = store.put('uploads', {
    ...upload,
    version_id: upload.version_id ?? randomUUID(),
  });
  return json({ resource_id, version_id, sha256, idempotent_replay: upload.version_id !== null });
}
