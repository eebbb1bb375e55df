import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { demo } from '../../data/demo-ids.ts';
import { apiCaller } from '../../testing/api-caller.ts';
import { startStandIn } from '../../testing/start-stand-in.ts';

const project_id = demo.projects[0].id;
const CHANGED = { status: 409, body: { code: 'inventory_changed' } };

/**
 * Nothing is bound yet when this returns. The caller runs bind itself, so that a test can change a
 * document between opening and binding. The demo project must list at least two documents.
 */
async function openSession() {
  const standIn = await startStandIn();
  const { api } = await apiCaller(standIn);
  const inventory = (await api(`GET /agent/native/context-inventory?project_id=${project_id}`)).body;
  const request = { mode: 'sidecar', agent_kind: 'vextal-agent', project_id, metadata: { native: true } };
  const { id, context_manifest_hash } = (await api('POST /agent/sessions', request)).body;
  // The spread comes last, so a test can override the manifest hash that is otherwise sent with
  // each step.
  const post = (step: string, body: object) =>
    api(`POST /agent/native/sessions/${id}/${step}`, { context_manifest_hash, ...body });
  const [bound, other] = inventory.documents;
  const document_versions = [{ document_id: bound.id, version_id: bound.version_id }];
  return { standIn, post, bound, other, bind: () => post('context', { receipt_id: randomUUID(), document_versions }) };
}

test('a session cannot be bound once anything in the context has changed', async () => {
  const { standIn, other, bind } = await openSession();
  // The edited document is not among the document_versions sent, yet the binding is refused,
  // because the manifest hash covers the whole inventory.
  await standIn.update('documents', other.id, { body: 'new' });
  expect(await bind()).toMatchObject(CHANGED);
});

test('a turn and its usage are kept once, and a changed document refuses the turn but not the usage', async () => {
  const { standIn, post, bound, other, bind } = await openSession();
  const { audit_id, context_bundle_id } = (await bind()).body;
  const call = { invocation_id: randomUUID(), context_bundle_id };
  const turn = { ...call, bound_audit_id: audit_id, run_id: 'r', provider: 'p', model: 'm', funding_mode: 'byok' };
  const usage = { ...call, response_status: 'ok', input_tokens: 5, output_tokens: null, cost_usd: null };

  expect((await post('turns', turn)).status).toBe(200);
  // After binding, an edit to a document outside the context no longer matters, so the same turn
  // is accepted again as a replay.
  await standIn.update('documents', other.id, { body: 'new' });
  expect((await post('turns', turn)).status).toBe(200);
  await standIn.update('documents', bound.id, { body: 'new' });
  expect(await post('turns', turn)).toMatchObject(CHANGED);

  expect([(await post('usage', usage)).status, (await post('usage', usage)).status]).toEqual([200, 200]);
  expect((await post('usage', { ...usage, input_tokens: 6 })).body.code).toBe('native_receipt_conflict');
  expect(await standIn.read('turns')).toHaveLength(1);
  expect(await standIn.read('usage')).toMatchObject([{ id: call.invocation_id, input_tokens: 5 }]);
});
