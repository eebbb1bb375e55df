/** A task's session: it is bound to document versions, then each turn is admitted and its usage reported. */
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { type Row, tables } from '../../data/tables.ts';
import { found, json, Refusal, type Reply } from '../../http/route.ts';
import type { AccountCall } from '../rules/access.ts';
import { inventoryChanged, inventoryOf } from './inventory.ts';

/**
 * The outer object refuses unknown fields, whereas metadata drops them. None of the metadata is
 * kept with the session.
 */
const newSession = z.strictObject({
  mode: z.literal('sidecar'),
  agent_kind: z.string().min(1),
  project_id: z.string(),
  feature_id: z.string().optional(),
  metadata: z.object({ native: z.literal(true) }),
});
const contextRequest = z.strictObject({
  receipt_id: z.uuid(),
  context_manifest_hash: z.string(),
  inventory_revision: z.string().optional(),
  inventory_policy_hash: z.string().optional(),
  document_versions: tables.contexts.shape.document_versions,
});
const invocation = { invocation_id: z.uuid(), context_bundle_id: z.string(), context_manifest_hash: z.string() };
/**
 * The row's id and session_id are not accepted as fields: the id comes from invocation_id, and the
 * session from the path.
 */
const turnRequest = tables.turns
  .omit({ id: true, session_id: true })
  .extend({ ...invocation, bound_audit_id: z.string() });
const usageReport = tables.usage.omit({ id: true, session_id: true }).extend(invocation);

export function openSession(call: AccountCall): Reply {
  const { store, account, user } = call;
  const { project_id, feature_id } = newSession.parse(call.body);
  // This comes before the feature lookup, because inventoryOf refuses a project that is not the
  // account's. The feature is then searched by project alone and relies on that check.
  const context_manifest_hash = inventoryOf(call, project_id).manifest_hash;
  if (feature_id) found(store.list('features', { id: feature_id, project_id })[0], 'feature');
  const owner = { account_id: account.id, user_id: user.id };
  const { id } = store.put('sessions', { ...owner, project_id, feature_id, context_manifest_hash });
  return json({ id, context_manifest_hash }, 201);
}

/** Whatever has changed in the project since the session was opened refuses the binding. */
export function bindContext(call: AccountCall): Reply {
  const session = ownSession(call);
  const { receipt_id, document_versions, ...claimed } = contextRequest.parse(call.body);
  const { manifest_hash, inventory_revision, inventory_policy_hash, documents } = inventoryOf(call, session.project_id);
  const digests = { context_manifest_hash: manifest_hash, inventory_revision, inventory_policy_hash };
  // Two comparisons: the inventory must be as it was at opening, and the digests that the caller
  // sent must be the current ones. Spreading the claims over the digests lets an omitted optional
  // one pass: a claim of the manifest hash alone takes the other two from digests, so they compare
  // equal.
  const isCurrent =
    session.context_manifest_hash === manifest_hash && isDeepStrictEqual({ ...digests, ...claimed }, digests);
  if (!isCurrent || !areListed(document_versions, documents)) throw inventoryChanged();

  // A retry with the same receipt_id gets the earlier context back, while a new receipt adds a
  // generation. Receipts a, b, a give generations 1, 2, 1. The check above runs first, so a retry
  // is refused as well once the inventory has changed.
  const earlier = call.store.list('contexts', { session_id: session.id });
  const context =
    earlier.find((bound) => bound.receipt_id === receipt_id) ??
    call.store.put('contexts', {
      session_id: session.id,
      receipt_id,
      generation: earlier.length + 1,
      document_versions,
    });
  const { id, audit_id, generation } = context;
  return json({ ...digests, audit_id, context_bundle_id: id, context_generation: generation });
}

/** A turn may be admitted again and again, for as long as the documents that it relies on stay as they are. */
export function admitTurn(call: AccountCall): Reply {
  const session = ownSession(call);
  const { invocation_id: id, bound_audit_id, context_manifest_hash, ...fields } = turnRequest.parse(call.body);
  // The manifest hash is compared with the one kept at opening, not with today's inventory. That
  // is why an edit to a document outside the context does not stop a turn.
  const context = boundContext(call, session, fields.context_bundle_id, context_manifest_hash);
  if (context.audit_id !== bound_audit_id) throw receiptConflict('the audit is not that of the context');
  // Checked before the replay lookup in putOnce, so even a turn that was already admitted is
  // refused once one of its documents has a new version.
  if (!areListed(context.document_versions, inventoryOf(call, session.project_id).documents)) throw inventoryChanged();
  return putOnce(call, 'turns', { id, session_id: session.id, ...fields });
}

/** What was used counts whatever has changed since, and even when the turn was not admitted in the end. */
export function recordUsage(call: AccountCall): Reply {
  const session = ownSession(call);
  // Unlike in admitTurn, context_bundle_id is taken out of the fields: it serves to check the
  // context and is not part of the usage row.
  const { invocation_id: id, context_bundle_id, context_manifest_hash, ...fields } = usageReport.parse(call.body);
  boundContext(call, session, context_bundle_id, context_manifest_hash);
  return putOnce(call, 'usage', { id, session_id: session.id, ...fields });
}

/**
 * A session of another user, even in the same account, is reported as not found.
 */
export function ownSession({ store, account, user, id }: AccountCall): Row<'sessions'> {
  return found(store.list('sessions', { id, account_id: account.id, user_id: user.id })[0], 'session');
}

function boundContext({ store }: AccountCall, session: Row<'sessions'>, bundleId: string, manifestHash: string) {
  const [context] = store.list('contexts', { id: bundleId, session_id: session.id });
  if (!context || manifestHash !== session.context_manifest_hash) throw receiptConflict('no such context is bound');
  return context;
}

/**
 * Compares version ids, so a document that is still listed under a newer version does not count.
 * An empty list of versions passes.
 */
function areListed(versions: { version_id: string }[], documents: { version_id: string }[]): boolean {
  const listed = new Set(documents.map(({ version_id }) => version_id));
  return versions.every(({ version_id }) => listed.has(version_id));
}

/**
 * The invocation id is the key of the row, and turns and usage have a table each, so one
 * invocation can have a row in both. The session_id is part of the comparison: the same id sent
 * from another session is a conflict, not a replay. A conflict leaves the first row as it was.
 */
function putOnce({ store }: AccountCall, table: 'turns' | 'usage', row: Row<'turns' | 'usage'>): Reply {
  const known = store.get(table, row.id);
  if (known && !isDeepStrictEqual(known, row)) throw receiptConflict('this invocation was reported differently');
  if (!known) store.put(table, row);
  return json({ invocation_id: row.id, replayed: known !== undefined });
}

function receiptConflict(message: string): Refusal {
  return new Refusal(409, 'native_receipt_conflict', message);
}
