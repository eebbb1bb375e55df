/** The links by which a resource is shared in public, and what their holders see. */

import { z } from 'zod';
import { list, oneOf, open, text, Uuid } from '../../contracts/fields.ts';
import { ORIGINALS_BUCKET } from '../../contracts/library-originals.ts';

/**
 * Shared by the command, the list and the public view, so all three keep the same ceiling of 50.
 */
const EmbeddedIds = list(Uuid, 0, 50);
/**
 * Maps one ID to another, and both sides must be UUIDs.
 */
const EmbeddedVersions = z.record(Uuid, Uuid);

/**
 * Creating a link needs no member but the action: the lifetime becomes 7 days and the embedded IDs
 * an empty list. Lifetimes other than 1, 7 and 30 are refused, not rounded. A pinned version may
 * be null or left out.
 */
export const ShareLinkCommand = oneOf('action', {
  create: {
    expires_in_days: z.literal([1, 7, 30]).default(7),
    pinned_version_id: Uuid.nullish(),
    embedded_resource_ids: EmbeddedIds.default([]),
    embedded_resource_versions: EmbeddedVersions.optional(),
  },
  revoke: { id: Uuid },
});
export type ShareLinkCommand = z.output<typeof ShareLinkCommand>;

/**
 * Built from open objects, so a reader does not fail when the service adds a member to the list or
 * to a link. The token is nullable and stands beside the links, not inside them.
 */
export const ShareLinkList = open({
  version: z.literal(1),
  resource_id: Uuid,
  token: z.string().nullable(),
  links: list(
    open({
      id: Uuid,
      created_at: z.string(),
      expires_at: z.string(),
      revoked_at: z.string().nullable(),
      pinned_version_id: Uuid.nullable(),
      embedded_resource_ids: EmbeddedIds,
      embedded_resource_versions: EmbeddedVersions,
    }),
  ),
});
export type ShareLinkList = z.output<typeof ShareLinkList>;

/**
 * Content and storage locator may each be null, and no rule here requires one of them. A locator
 * that is present must name the bucket of originals; any other bucket fails the whole view.
 */
export const SharedResourceView = open({
  resource: open({
    id: Uuid,
    title: z.string(),
    kind: z.string(),
    mime_type: z.string(),
    byte_size: z.number().min(0),
  }),
  version_id: Uuid,
  content: text(0, 1_048_576).nullable(),
  storage_locator: open({
    bucket: z.literal(ORIGINALS_BUCKET),
    path: text(1, 1024),
    original_filename: z.string().nullable(),
  }).nullable(),
  embedded_resource_ids: EmbeddedIds.optional(),
  expires_at: z.string().optional(),
});
export type SharedResourceView = z.output<typeof SharedResourceView>;
