/*
 * Builds the sample payloads that the bundle tests render, from a single document up to a payload
 * with every lane filled. documentOf and payloadOf supply plain defaults that a test overrides,
 * and richPayload lays three groups of lanes over them: documents, project facts and current
 * activity. Times, ids and scores are fixed, so the rendered text is the same on each run and can
 * be compared with snapshots. Each call creates new objects, so a test may change its payload
 * without affecting another.
 */
import type {
  BundleDocument,
  RequiredCoreReceipt,
  ResolveBundle,
  ResolvePayload,
} from '@tarrowind/shared/app-records/resolve-payload.ts';

/** One host for each form: tagged, compact Markdown, full Markdown. */
export const hostOfEachForm = ['claude-code', 'codex', 'cursor'];

/**
 * Title, body and path derive from the id, so a document can be recognised in rendered text: "pin"
 * gives "Title of pin" and "pin.md". The changes are spread last and replace whole properties; a
 * changed citation therefore has to list all its fields, since nothing is merged into it.
 */
export function documentOf(id: string, changes: Partial<BundleDocument> = {}): BundleDocument {
  return {
    id,
    kind: 'memory',
    title: `Title of ${id}`,
    body: `Body of ${id}`,
    similarity: 0.8,
    citation: { path: `${id}.md`, version_number: 2, updated_at: '2026-03-01', author_id: null },
    ...changes,
  };
}

/**
 * The smallest payload the tests use: no skill, empty lists and a budget that is not truncated.
 * Lanes outside the defaults stay absent rather than empty, which lets a test tell the two cases
 * apart by passing an empty lane itself.
 */
export function payloadOf(bundle: Partial<ResolveBundle> = {}): ResolvePayload {
  return {
    bundle: { primary_skill: null, supporting_skills: [], memory: [], goals: [], schemas: [], ...bundle },
    token_budget: { used: 900, limit: 2200, truncated: false },
    active_component: null,
    resolved_at: '2026-03-02T10:00:00Z',
    audit_id: 'audit-1',
  };
}

export function completeReceipt(...ids: string[]): RequiredCoreReceipt {
  // The delivered ids are a copy, so changing one list leaves the other alone. Without arguments
  // the receipt is complete and expects nothing.
  return { complete: true, expected_ids: ids, delivered_ids: [...ids], missing_ids: [], errors: [] };
}

/** Every lane filled, with the variants of each block. */
export function richPayload(): ResolvePayload {
  // The three groups share no lane, so their order does not matter, and between them they replace
  // every default lane of payloadOf. The snapshots and the test of id order both read this
  // payload, so a new document or a changed value shows up there.
  return {
    ...payloadOf({ ...richDocuments(), ...richProjectFacts(), ...richActivity() }),
    context_policy: 'reference_only',
    active_component: { name: 'web' },
    token_budget: { used: 1_234_567, limit: 2200, truncated: true },
  };
}

function richDocuments(): Partial<ResolveBundle> {
  // The agent is empty while agent_kind is set, a mix that the verification of the goal below
  // carries into the output.
  const model_attribution = { provider: 'acme', model: 'm1', agent: '', agent_kind: 'codex' };
  // Each document id hints at its lane, which makes the expected id order readable. The documents
  // differ on purpose: the pin has no path but an author, the helper matched by author, the goal
  // by paths, and the decision lies below the gate. The receipt misses one expected id, and that
  // id holds angle brackets. With the quotes and ampersands in the skill title, thread and pack,
  // it shows whether escaping works.
  return {
    required_core: [documentOf('core', { source_currency: { status: 'current', checked: 2 } })],
    required_core_status: {
      complete: false,
      expected_ids: ['core', 'lost<1>'],
      delivered_ids: ['core'],
      missing_ids: ['lost<1>'],
      errors: [],
    },
    pinned: [
      documentOf('pin', { citation: { path: null, version_number: 1, updated_at: 'now', author_id: 'abcdefghij' } }),
    ],
    session_working: [documentOf('note', { body: '## Current task\nShip the cart\n' })],
    open_threads: [
      documentOf('thread', {
        thread: { status: 'stale', occurred_at: '2026-02-01T08:00:00Z', entities: ['A&B', 'C'] },
      }),
    ],
    pack_context: [documentOf('pack', { pack: { slug: 'ts', name: 'TS "tips"', version: 3, publisher_name: 'Ann' } })],
    claim_guardrails: {
      approved: [documentOf('yes')],
      blocked: [documentOf('no')],
      competitor_facts: [documentOf('rival')],
    },
    primary_skill: documentOf('skill', { kind: 'skill', title: 'A "b" <c> & d', body: '\n <i>one</i>\n\ntwo \n' }),
    supporting_skills: [documentOf('helper', { match_source: 'author', author_match: { name: 'Bo' } })],
    goals: [
      documentOf('goal', {
        match_source: 'paths',
        overlap_paths: ['a.ts', 'b.ts'],
        collapsed_duplicates: 2,
        component_name: 'web',
        verification: { verdict: 'holds', observed_at: '2026-02-03T08:00:00Z', count: 2, model_attribution },
      }),
    ],
    decisions: [documentOf('decision', { below_gate: true, similarity: 0.256 })],
    schemas: [documentOf('schema', { match_source: 'paths' })],
    memory: [documentOf('fact', { task_origin: { runId: 'run-1', state: 'failed', verified: false, accepted: true } })],
  };
}

function richProjectFacts(): Partial<ResolveBundle> {
  // Detailed entries stand next to sparse ones, so that both branches of each optional part are
  // rendered: a dependency with and without edge kinds, a table with and without a schema, an API
  // call with and without a method. The title of the active feature contains a line break, angle
  // brackets and backticks, which a one-line title has to cope with.
  return {
    brand_guidelines: {
      mode: 'full',
      brand_guidelines_id: 'brand-1',
      source: 'project',
      updated_at: '2026-01-01',
      frontmatter: {
        name: 'Shop',
        tagline: 'Buy well',
        colors: [{ role: 'primary', name: 'Ink', hex: '#001', usage: 'text' }],
        typography: { mono: { family: 'Mono' }, heading: { family: 'Serif' } },
      },
      logo_urls: { dark: 'https://shop.example/logo.svg' },
      body: ' Be brief. ',
    },
    architecture: {
      component_name: 'web',
      depends_on: [
        { component: 'api', edge_kinds: ['http', 'import'] },
        { component: 'ui', edge_kinds: [] },
      ],
      depended_on_by: [{ component: 'admin' }],
      data: [
        { table: 'carts', access: ['read', 'write'], schema: { path: 'carts.sql' } },
        { table: 'logs', access: [] },
      ],
      api_calls: [
        { method: 'GET', path: '/cart', served_by: { route: '/cart', component: 'api', tables: ['carts'] } },
        { path: '/x' },
      ],
      functions: [
        { name: 'add', kind: 'hook', purpose: 'adds' },
        { name: 'drop', kind: 'util' },
      ],
      functions_truncated: true,
    },
    feature_context: {
      mode: 'full',
      noun: 'feature',
      total_active: 2,
      proposed_count: 1,
      active: {
        title: 'Cart\r\n<`v2`>',
        id: 'f1',
        via: 'branch',
        doc_pointer: { document_id: 'doc-1', stale_since: '2026-01-01' },
        attachments: { total: 3 },
        summary: 'Carts & "more"',
        doc_digest: 'Digest',
        members: [{ kind: 'plan', title: 'Plan', id: 'p1' }],
      },
      features: [
        { id: 'f1', title: 'Cart', status: 'active' },
        { id: 'f2', title: 'Search', status: 'proposed' },
      ],
    },
  };
}

function richActivity(): Partial<ResolveBundle> {
  // Serves three waiters: as it is, with a release id, and with a push as its task, which is not a
  // deploy.
  const waiter = { session_short: 's2', status: 'waiting', minutes_queued: 4, task: 'fly deploy', service: 'web' };
  // Shared by a merged and an open item, so that the two differ in state, match and the details
  // added to each, not in number or title.
  const request = { number: 7, title: 'Cart', similarity: 0.8123, repo_full_name: 'shop/web', age_days: 1 };
  // The second entry of concurrent work is known by an open pull request and has no session, while
  // the first has a session and no component. The collision warning names no component either.
  return {
    deploy_in_progress: [{ session_short: 's1', component: 'web', minutes_ago: 3, task: 'ship' }],
    deploy_waiters: [waiter, { ...waiter, release_id: 'r1' }, { ...waiter, task: 'git push origin' }],
    queued_deploy: { status: 'ready', minutes_queued: 5, release_id: 'r2', task: 'make deploy', git_sha: 'abc' },
    work_in_flight: [
      {
        ...request,
        state: 'merged',
        match: 'both',
        overlap_paths: ['a.ts'],
        proposals: [{ title: 'Use X', kind: 'decision' }],
      },
      {
        ...request,
        state: 'open',
        match: 'paths',
        overlap_paths: ['a.ts'],
        author_login: 'bo',
        head_ref: 'cart',
        url: 'u',
      },
    ],
    edit_conflicts: [
      {
        id: 'c1',
        path: 'a.ts',
        role: 'owner',
        contender_session_short: 's3',
        owner_session_short: 's0',
        reason: 'held',
      },
    ],
    collision_warnings: [{ guidance: 'Talk first.', entries: [{ same_user: true, minutes_ago: 1, task: 'tidy' }] }],
    concurrent_work: [
      { session_short: 's4', agent_kind: 'codex', minutes_ago: 2, task: 'tests' },
      { component: 'api', presence: 'open_pr', open_pr_number: 9, minutes_ago: 50, task: 'auth' },
    ],
    recent_file_edits: [{ path: 'b.ts', session_short: 's4', minutes_ago: 6 }],
  };
}
