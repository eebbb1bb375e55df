/*
 * Builds the context for one task from the documents stored for an account. `resolveContext`
 * narrows them by project, kind and status, and `select` sorts them into lanes: required and
 * pinned documents go in whole, while the rest are ranked and passed to `fill`, which spends the
 * tokens still left. Padding, activity rows and the override from the switches are added only
 * afterwards, so none of them count towards the budget.
 */
import { randomUUID } from 'node:crypto';
import { CONTEXT_KINDS, type Document } from '../data/documents.ts';
import { tables } from '../data/tables.ts';
import type { Service } from '../service.ts';
import { EMPTY_BUNDLE, type Payload, type Question } from './payload.ts';
import { rank } from './rank.ts';

type Item = ReturnType<typeof itemOf>;

/**
 * Length is counted in UTF-16 units, so a title of 3 and a body of 6 make 9 / 4, rounded up to 3
 * tokens.
 */
const CHARACTERS_PER_TOKEN = 4;
const TRUNCATION_MARKER = '\n…[truncated]';

/** The context for a task in a project, and how many tokens it spares the agent against reading every document. */
export function resolveContext(
  { store, switches }: Service,
  accountId: string,
  projectId: string | null,
  question: Question,
): { payload: Payload; tokensSaved: number } {
  // A document without a project applies to every project of the account; with no project given,
  // only those remain.
  const documents = store
    .list('documents', { account_id: accountId })
    .filter(({ project_id }) => project_id === null || project_id === projectId)
    .filter(({ kind, status }) => CONTEXT_KINDS.includes(kind) && status === 'active');
  const { bundle, budget } = select(documents, question);
  // The memory lane is a new array made by a filter in `select`, so this push does not reach the
  // shared `EMPTY_BUNDLE`.
  bundle.memory.push(...padding(switches.payloadBytes, switches.payloadDocuments));
  const activity = Map.groupBy(projectId ? store.list('activity', { project_id: projectId }) : [], ({ lane }) => lane);
  const activityLanes = [...activity].map(([lane, rows]) => [lane, rows.map(({ entry }) => entry)]);
  // Later spreads win: an activity lane replaces a bundle lane of the same name, and
  // `switches.payload` can replace any member, even the whole bundle.
  const payload = {
    bundle: { ...bundle, ...Object.fromEntries(activityLanes) },
    token_budget: budget,
    active_component: null,
    active_repo: null,
    resolved_at: new Date().toISOString(),
    audit_id: randomUUID(),
    ...switches.payload,
  };
  // The comparison is with all documents that passed the filters above, including kinds that the
  // question did not ask for.
  return { payload, tokensSaved: Math.max(0, tokensOf(documents) - budget.used) };
}

/** Required and pinned documents always; then the best matches, as far as the budget goes. */
function select(documents: Document[], { task, max_tokens: limit, kinds = CONTEXT_KINDS }: Question) {
  const required = documents.filter((document) => document.required).map((document) => itemOf(document, 1));
  const pinned = documents.filter((each) => each.pinned && !each.required).map((document) => itemOf(document, 1));
  // `kinds` narrows only the ranked matches; required and pinned documents come whatever their
  // kind.
  const candidates = documents.filter((each) => !each.required && !each.pinned && kinds.includes(each.kind));
  const matches = rank(task, candidates).map(({ document, similarity }) => itemOf(document, similarity));
  // Required and pinned items can use up more than the limit. The room is then negative, `fill`
  // adds nothing, and `used` ends up above `limit`.
  const { chosen, truncated } = fill(matches, limit - tokensOf([...required, ...pinned]));
  const ofKind = (kind: Document['kind']) => chosen.filter((item) => item.kind === kind);
  const ids = required.map(({ id }) => id);
  // Unlike `pinned`, this also lists documents that are both pinned and required; their items are
  // in `required_core`.
  const pinIds = documents.filter((each) => each.pinned).map(({ id }) => id);
  const bundle = {
    ...EMPTY_BUNDLE,
    primary_skill: ofKind('skill')[0] ?? null,
    supporting_skills: ofKind('skill').slice(1),
    memory: ofKind('memory'),
    goals: ofKind('goal'),
    schemas: ofKind('schema'),
    decisions: ofKind('decision'),
    required_core: required,
    required_core_status: {
      complete: true,
      expected_ids: ids,
      delivered_ids: ids,
      missing_ids: [],
      pin_expected_ids: pinIds,
      pin_delivered_ids: pinIds,
      pin_missing_ids: [],
      errors: [],
    },
    pinned,
  };
  return { bundle, budget: { used: tokensOf([...required, ...pinned, ...chosen]), limit, truncated } };
}

/** Takes items in order; the first that does not fit is cut to the room left and ends the list. */
function fill(items: Item[], tokens: number): { chosen: Item[]; truncated: boolean } {
  const chosen: Item[] = [];
  let left = tokens;
  for (const item of items) {
    if (tokensOf([item]) > left) {
      // With 10 tokens left and a title of 8, the body gets 40 - 8 - 13 = 19 characters, the
      // marker being 13 long.
      const room = left * CHARACTERS_PER_TOKEN - item.title.length - TRUNCATION_MARKER.length;
      // The cut can split a surrogate pair; the half left at the end is dropped.
      const beginning = item.body.slice(0, Math.max(room, 0)).replace(/\p{Surrogate}$/u, '');
      if (beginning) chosen.push({ ...item, body: beginning + TRUNCATION_MARKER });
      return { chosen, truncated: true };
    }
    chosen.push(item);
    left -= tokensOf([item]);
  }
  return { chosen, truncated: false };
}

function tokensOf(texts: { title: string; body: string }[]): number {
  // Rounding up per text, not on the sum, keeps the total equal to what `fill` subtracts item by
  // item.
  return texts.reduce(
    (sum, { title, body }) => sum + Math.ceil((title.length + body.length) / CHARACTERS_PER_TOKEN),
    0,
  );
}

function itemOf({ id, kind, title, body, path, version_number, updated_at, author_id }: Document, similarity: number) {
  const citation = { path, version_number, updated_at, author_id };
  return { id, kind, title, body, similarity, citation, component_id: null, component_name: null };
}

/** Memories whose bodies together have about that many bytes. */
function padding(bytes: number, count: number): Item[] {
  if (bytes === 0) return [];
  // For 1000 bytes in 3 memories each body has 334 characters, all ASCII, so one byte each.
  const body = ''.padEnd(Math.ceil(bytes / count), 'The tide turns twice a day, and the harbor log notes each turn. ');
  const fields = (at: number) => ({ kind: 'memory', title: `Harbor log ${at + 1}`, body });
  return Array.from({ length: count }, (_, at) => itemOf(tables.documents.parse(fields(at)), 0.1));
}
