/** The list of a project's context, and the digests by which a session is bound to it. */
import { isDocumentVisible } from '@tarrowind/core/agent/run-context/visibility.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import { CONTEXT_KINDS, type Document, standingOf, versionIdOf } from '../../data/documents.ts';
import { found, json, Refusal, type Reply } from '../../http/route.ts';
import type { AccountCall } from '../rules/access.ts';

const inventoryQuery = z.object({ project_id: z.string(), recall: z.literal('search').optional() });

/**
 * The digests cover the list that is returned. When a search adds background notes, its
 * manifest_hash therefore differs from the one a session is opened with, because sessions are
 * checked against the plain list.
 */
export function listInventory(call: AccountCall): Reply {
  const { project_id, recall } = inventoryQuery.parse(call.query);
  const inventory = inventoryOf(call, project_id, recall === 'search');
  return json(recall ? { ...inventory, recall_mode: recall } : inventory);
}

/** A search also finds the notes that were kept as background. */
export function inventoryOf({ store, account }: AccountCall, projectId: string, forSearch = false) {
  found(store.list('projects', { id: projectId, account_id: account.id })[0], 'project');
  // A document without a project belongs to all projects of the account: its null falls back to
  // the projectId asked for, and so passes the comparison.
  const listed = store
    .list('documents', { account_id: account.id })
    .filter(({ project_id, kind }) => (project_id ?? projectId) === projectId && CONTEXT_KINDS.includes(kind))
    .filter((document) => isVisible(document, forSearch && document.kind === 'memory'));
  // What is picked here decides what makes a session stale, since these entries are hashed as they
  // stand. A new title or path counts as much as a new version, while source_currency is returned
  // further down but enters no digest.
  const documents = listed.map((document) => {
    const { id, version_number, kind, title, path, updated_at } = document;
    return { id, version_id: versionIdOf(store, document), version_number, kind, title, path, updated_at };
  });
  const required_ids = listed.filter(({ required }) => required).map(({ id }) => id);
  const pinned_ids = listed.filter(({ pinned }) => pinned).map(({ id }) => id);
  // Each list stays an array of its own inside the hashed JSON, so moving an id between them
  // shows: [p, ["a"], []] and [p, [], ["a"]] give different digests. The order of the rows counts
  // too.
  const digest = (...facts: unknown[]) => sha256Hex(JSON.stringify([projectId, ...facts]));
  return {
    account_id: account.id,
    project_id: projectId,
    complete: true,
    manifest_hash: digest(documents, required_ids, pinned_ids),
    inventory_revision: digest(documents),
    inventory_policy_hash: digest(required_ids, pinned_ids),
    required_ids,
    pinned_ids,
    documents,
    source_currency: Object.fromEntries(listed.map(({ id, source_currency }) => [id, source_currency])),
  };
}

export function inventoryChanged(): Refusal {
  return new Refusal(409, 'inventory_changed', 'the context of the project has changed');
}

function isVisible(document: Document, includeBackground: boolean): boolean {
  const { id, kind } = document;
  const { status, metadata } = standingOf(document);
  return isDocumentVisible(
    { id, kind, status, metadataStatus: metadata.status, metadataSupersededBy: null },
    { includeBackground },
  );
}
