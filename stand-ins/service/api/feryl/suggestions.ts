/** What the user has had forgotten, and the questions that devices raise. */
import { z } from 'zod';
import { tables } from '../../data/tables.ts';
import { found, json, type Reply } from '../../http/route.ts';
import type { AccountCall, Endpoint } from '../rules/access.ts';
import { enrolment } from './edition.ts';

const newSuppression = tables.suppressions.omit({ id: true, account_id: true });
const newSuggestion = tables.suggestions.omit({ id: true, account_id: true, status: true });
const named = z.object({ id: z.string() });

export const suggestionEndpoints: Endpoint[] = [
  {
    method: 'GET',
    path: '/feryl/suppressions',
    handle: ({ store, account }) => json({ suppressions: store.list('suppressions', { account_id: account.id }) }),
  },
  { method: 'POST', path: '/feryl/suppressions', writes: 'work', handle: suppress },
  {
    method: 'DELETE',
    path: '/feryl/suppressions',
    writes: 'work',
    handle: (call) => json({ removed: lift(call, named.parse(call.body).id) }),
  },
  { method: 'GET', path: '/feryl/suggestions', handle: listSuggestions },
  { method: 'POST', path: '/feryl/suggestions', writes: 'memory', handle: raise },
  { method: 'PATCH', path: '/feryl/suggestions', writes: 'work', handle: answer },
];

function suppress(call: AccountCall): Reply {
  const { note_key, reason, ...item } = newSuppression.parse(call.body);
  enrolment(call, item.project_id);
  const [known] = call.store.list('suppressions', item);
  const account_id = call.account.id;
  return json({ suppression: known ?? call.store.put('suppressions', { ...item, note_key, reason, account_id }) });
}

function lift({ store, account }: AccountCall, id: string): boolean {
  return store.get('suppressions', id)?.account_id === account.id && store.remove('suppressions', id) !== undefined;
}

function listSuggestions({ store, account, query }: AccountCall): Reply {
  const status = tables.suggestions.shape.status.parse(query.status);
  return json({ suggestions: store.list('suggestions', { account_id: account.id, status }) });
}

/** A question that was raised before, answered or not, is not raised again. */
function raise(call: AccountCall): Reply {
  const asked = z.object({ project_id: z.string(), suggestions: z.array(newSuggestion).max(100) }).parse(call.body);
  enrolment(call, asked.project_id);
  const account_id = call.account.id;
  for (const suggestion of asked.suggestions) {
    const { reason, content_hash, item_key, note_key } = suggestion;
    const [known] = call.store.list('suggestions', { account_id, reason, content_hash, item_key, note_key });
    if (!known) call.store.put('suggestions', { ...suggestion, account_id });
  }
  return json({ ok: true });
}

function answer(call: AccountCall): Reply {
  const { id, action } = named.extend({ action: z.enum(['accept', 'dismiss']) }).parse(call.body);
  const suggestion = found(call.store.list('suggestions', { id, account_id: call.account.id })[0], 'suggestion');
  call.store.put('suggestions', { ...suggestion, status: action === 'accept' ? 'accepted' : 'dismissed' });
  const { suppression_id } = suggestion;
  return json({ suppression_removed: action === 'accept' && suppression_id !== null && lift(call, suppression_id) });
}
