/** Valid records of an upload, for tests to vary. */
export const SOME_ID = '00000000-0000-0000-0000-00000000000a';
/**
 * A SHA-256 in hex has 64 digits, so this passes a check of the form. Nothing here computes it
 * from content.
 */
export const SOME_DIGEST = 'a'.repeat(64);

export const uploadRequest = {
  version: 2,
  upload_id: SOME_ID,
  home: { account_id: SOME_ID, project_id: null, scope: 'private' },
  file_name: 'notes.md',
  byte_size: 1,
  sha256: SOME_DIGEST,
  rights_confirmed: true,
} as const;

export const storedFile = { resource_id: SOME_ID, version_id: SOME_ID, sha256: SOME_DIGEST };
/**
 * Both upload records carry the digest that `uploadRequest` announces, so comparing sent and
 * stored digests succeeds until a test changes one side.
 */
export const alreadyStored = { version: 1, state: 'completed', deduplicated: true, ...storedFile };

/**
 * Same `upload_id` as in `uploadRequest`; no version id exists yet while the state is "prepared".
 */
export const uploadNeeded = {
  receipt: {
    version: 2,
    upload_id: SOME_ID,
    resource_id: SOME_ID,
    resource_version_id: null,
    state: 'prepared',
    storage_bucket: 'thought-resource-originals',
    storage_path: 'a/b',
    upload_token: 'token',
    upload_required: true,
    mime_type: 'text/markdown',
  },
  upload_url: 'https://storage.example/a/b',
  upload_headers: { 'content-type': 'text/markdown', 'x-upsert': 'false' },
};
