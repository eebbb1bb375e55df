/*
 * Checks the commands that create share links, the list of a resource's links, and the view given
 * to a link's holder. The command cases look at defaults and allowed lifetimes; the record cases
 * go one step past each limit and also confirm that unknown members are tolerated.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { SharedResourceView, ShareLinkCommand, ShareLinkList } from './share-links.ts';

const id = crypto.randomUUID();

test('a share link lasts a day, a week unless said, or a month', () => {
  expect(ShareLinkCommand.parse({ action: 'create' })).toMatchObject({ expires_in_days: 7, embedded_resource_ids: [] });
  expect(ShareLinkCommand.safeParse({ action: 'create', expires_in_days: 2 }).success).toBe(false);
});

/**
 * Fifty embedded IDs are the most allowed, and repeats are accepted. The times are free text here,
 * since the list schema requires only strings.
 */
const link = {
  id,
  created_at: 'then',
  expires_at: 'later',
  revoked_at: null,
  pinned_version_id: null,
  embedded_resource_ids: Array(50).fill(id),
  embedded_resource_versions: { [id]: id },
};
// The map of embedded versions has its keys checked as well as its values, so a key of "name" is
// refused though its value is a valid ID.
describeRecord('ShareLinkList', ShareLinkList, { version: 1, resource_id: id, token: null, links: [link] }, [
  [{ 'links.0.embedded_resource_ids': Array(51).fill(id) }, 'links.0.embedded_resource_ids: *'],
  [{ 'links.0.embedded_resource_versions': { name: id } }, 'links.0.embedded_resource_versions.name: *'],
  [{ more: 1 }],
]);

const view = {
  resource: { id, title: '', kind: 'file', mime_type: '', byte_size: 0 },
  version_id: id,
  content: null,
  storage_locator: { bucket: 'thought-resource-originals', path: 'a', original_filename: null },
};
// The content is one character over the limit of 1,048,576.
describeRecord('SharedResourceView', SharedResourceView, view, [
  [{ content: 'x'.repeat(1_048_577) }, 'content: *'],
  [{ 'storage_locator.bucket': 'other' }, 'storage_locator.bucket: *'],
  [{ more: 1 }],
]);
