/*
 * Serves the plans of one account, which are stored as documents of kind "plan". Handlers parse
 * their input with the schemas below, so nothing is stored from a request that fails them.
 * Whatever touches a single plan first fetches it through the same ownership check. New and
 * revised plans go through the documents module, and replies share one short summary, to which
 * only the reading of a single plan adds the body.
 */
import { z } from 'zod';
import { addDocument, type Document, reviseDocument } from '../data/documents.ts';
import { found, json, type Reply } from '../http/route.ts';
import type { AccountCall, Endpoint } from './rules/access.ts';
import { placeSchema, projectIdFor } from './rules/project-match.ts';

const planText = { title: z.string().min(1), body: z.string().min(1) };
const newPlan = placeSchema.extend(planText);
/**
 * `partial` lets a member be left out, but one that is sent must still pass its rule: an empty
 * title is refused, not stored.
 */
const planEdit = z.object({ ...planText, commit_message: z.string() }).partial();
const planQuery = z.object({
  project_id: z.string().optional(),
  status: z.string().optional(),
  updated_after: z.iso.datetime({ offset: true }).optional(),
});

export const planEndpoints: Endpoint[] = [
  { method: 'GET', path: '/plans', handle: listPlans },
  { method: 'GET', path: '/plans/:id', handle: readPlan },
  { method: 'POST', path: '/plans', writes: 'work', handle: createPlan },
  { method: 'PATCH', path: '/plans/:id', writes: 'work', handle: editPlan },
];

function listPlans({ store, account, query }: AccountCall): Reply {
  const { project_id, status, updated_after } = planQuery.parse(query);
  // The text "null" asks for plans without a project, as a query string cannot carry a real null.
  // A missing or empty filter is left out.
  const plans = store.list('documents', {
    account_id: account.id,
    kind: 'plan',
    ...(project_id && { project_id: project_id === 'null' ? null : project_id }),
    ...(status && { status }),
  });
  // The cursor's own millisecond counts: a change within it may have come after the listing.
  const since = updated_after ? Date.parse(updated_after) : 0;
  return json({ plans: plans.filter((plan) => Date.parse(plan.updated_at) >= since).map(summary) });
}

function readPlan(call: AccountCall): Reply {
  const plan = ownPlan(call);
  return json({ ...summary(plan), body: plan.body });
}

/** Memory sync names a document of its own, which is a plan here already. */
function createPlan(call: AccountCall): Reply {
  const { document_id } = z.object({ document_id: z.string().optional() }).parse(call.body);
  // A named document must already be a plan of this account, else the call ends in a 404. Nothing
  // is written here, hence a 200 and not a 201.
  if (document_id) return json(summary(ownPlan({ ...call, id: document_id })));
  const { title, body, ...place } = newPlan.parse(call.body);
  const owners = { account_id: call.account.id, project_id: projectIdFor(call, place), author_id: call.user.id };
  const plan = addDocument(call.store, { ...owners, kind: 'plan', status: 'draft', source: 'sync', title, body });
  return json(summary(plan), 201);
}

function editPlan(call: AccountCall): Reply {
  const plan = ownPlan(call);
  // A member left out keeps its present value, so the revision gets a whole title and body.
  const { title = plan.title, body = plan.body, commit_message } = planEdit.parse(call.body);
  return json(summary(reviseDocument(call.store, plan, { title, body }, commit_message)));
}

function ownPlan({ store, account, id }: AccountCall): Document {
  const document = store.get('documents', id);
  // Another account's plan, or a document of another kind, gets the same 404 as an unknown id, so
  // the reply does not reveal that it exists.
  return found(document?.kind === 'plan' && document.account_id === account.id ? document : undefined, 'plan');
}

function summary({ id, title, status, project_id, version_number, updated_at }: Document) {
  const scope = project_id ? 'project' : 'personal';
  return { document_id: id, title, status, project_id, version_number, updated_at, scope };
}
