/*
 * Runs operations of `ApiClient` against a recording service and compares what went out and what
 * came back. The main table pairs a call with its expected request line and, where needed, its
 * body and reply; one parametrised test turns every row into a real request and checks time limit,
 * request, account header and result. That test also reads the source text of the call, so the
 * names used inside a row's arrow function matter. The smaller tests cover malformed replies,
 * input refused before sending, the meaning of a 404, reverts, and which modules an import of the
 * client pulls in.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test, vi } from 'vitest';
import type { ApiClient } from './client.ts';
import { alreadyStored, SOME_ID, storedFile, uploadNeeded, uploadRequest } from './testing/file-records.ts';
import { recordingService, reply } from './testing/recording-service.ts';

/**
 * The slash shows whether an operation encodes an id before putting it in a path: it must arrive
 * as `a%2Fb`, or it would split into two segments. In a body the same id is expected unencoded, as
 * in `{ document_id: id }`.
 */
const id = 'a/b';
/**
 * An arbitrary payload with a member that no operation knows. It shows that input is passed on
 * unchanged, or is wrapped exactly as the row says, for instance as `{ input: record }` or `{
 * events: [record] }`.
 */
const record = { some: 'record' };
/**
 * The variable's name is part of the test: the account check below looks for the word `other` in
 * the source of a call. Renaming it would make those rows expect the account `own`. The id belongs
 * in a header, so rows that spread it into their options, such as `updateHandoff`, expect no
 * `accountId` in the body or the query.
 */
const other = { accountId: 'other' };
/**
 * `as const` keeps `kind` as the literal type `'thought'`; without it the type would widen to
 * `string`.
 */
const host = { kind: 'thought', id: SOME_ID } as const;

/**
 * What a row may add to its call and request line. All of it is optional, so a plain GET that
 * answers with the whole reply needs no third element.
 */
interface Exchange {
  /**
   * Left out, it means that the request must carry no body, because the comparison then expects
   * `undefined`.
   */
  body?: unknown;
  /** The member of the reply that the operation answers with. */
  member?: string;
  /**
   * Needed where an operation checks or interprets its reply; otherwise a generated one is served.
   * A row that gave both this and `member` would have to hold `[record]` under that member, since
   * that is the result then expected.
   */
  reply?: object;
}

/** The call, the request it sends, and what else is to be said. A call that passes `other` must name that account. */
const operations: [(api: ApiClient) => Promise<unknown>, string, Exchange?][] = [
  [(api) => api.me(), 'GET /me'],
  [(api) => api.getAccount(other), 'GET /account'],
  [(api) => api.report({ days: 0, project: 'p' }), 'GET /report?days=0&project=p'],
  [(api) => api.getRealtimeConfig(other), 'GET /realtime/config'],
  [(api) => api.getEnforceDoneDeployed(other), 'GET /account/enforce-done-deployed'],
  [
    (api) => api.setEnforceDoneDeployed(false, other),
    'PUT /account/enforce-done-deployed',
    { body: { enabled: false } },
  ],
  [(api) => api.getPrivateMode(other), 'GET /account/private-mode'],
  [(api) => api.setPrivateMode(null, other), 'PUT /account/private-mode', { body: { until: null } }],
  [
    (api) => api.setPrivateMode('infinity', { level: 'read_only' }),
    'PUT /account/private-mode',
    { body: { until: 'infinity', level: 'read_only' } },
  ],
  [(api) => api.listProjects(other), 'GET /projects', { member: 'projects' }],
  [(api) => api.createProject(record, other), 'POST /projects', { body: record }],
  [(api) => api.patchProject(id, record, other), 'PATCH /projects/a%2Fb', { body: record }],
  [(api) => api.linkLocalSources(record, other), 'POST /projects/local-link', { body: record }],
  [
    (api) => api.resolveProject({ git_remote: null, git_remotes: [], cwd: '/' }),
    'POST /projects/resolve',
    { body: { git_remote: null, git_remotes: [], cwd: '/' } },
  ],

  [(api) => api.resolve(record, other), 'POST /resolve', { body: record }],
  [(api) => api.reportResolveV2Delivery(id, record, other), 'POST /resolve/v2/a%2Fb/delivery', { body: record }],
  [(api) => api.nativeSessionHook(record, other), 'POST /agent-control/hook', { body: record }],
  [(api) => api.deployGuard(record, other), 'POST /deploy-guard', { body: record }],
  [(api) => api.editGuard(record, other), 'POST /edit-guard', { body: record }],
  [(api) => api.editBroker(record, other), 'POST /edit-guard', { body: record }],

  [
    (api) => api.listDocuments({ kinds: ['memory', 'plan'], project_id: null }, other),
    'GET /documents?kind=memory&kind=plan&project_id=null',
    { member: 'documents' },
  ],
  [
    (api) => api.listDocuments({ path: 'a&b', has_trigger: true, statuses: ['x'], scopes: ['y'] }),
    'GET /documents?scope=y&status=x&has_trigger=true&path=a%26b',
    { member: 'documents' },
  ],
  [(api) => api.findDocumentsByName('x'), 'GET /documents?q=x&limit=10', { member: 'documents' }],
  [(api) => api.search('x', record), 'POST /documents/search', { body: { query: 'x', ...record }, member: 'hits' }],
  [(api) => api.getDocument(id, other), 'GET /documents/a%2Fb'],
  [(api) => api.writeDocument(record, other), 'POST /documents', { body: record }],
  [(api) => api.setDocumentStatus(id, 'archive'), 'POST /documents/a%2Fb/status', { body: { action: 'archive' } }],
  [(api) => api.setDocumentPinned(record, other), 'POST /documents/pin', { body: record }],
  [(api) => api.listVersions(id), 'GET /documents/a%2Fb/versions', { member: 'versions' }],
  [
    (api) => api.recordContractVerification(id, record),
    'POST /documents/a%2Fb/contract-verification',
    { body: record },
  ],
  [(api) => api.syncWorkspaceContract(record), 'POST /workspace-contract/sync', { body: record }],
  [(api) => api.assignRoles(record, other), 'POST /roles/assign', { body: record }],
  [(api) => api.tagDocumentRoles(record, other), 'POST /roles/tag', { body: record }],
  [(api) => api.tagDocumentRolesBulk(record, other), 'POST /roles/tag', { body: record }],

  [(api) => api.rememberMemory(record, other), 'POST /memory/remember', { body: record, reply: { ok: true } }],
  [(api) => api.proposeMemory(record, other), 'POST /memory/propose', { body: record }],
  [(api) => api.holdTaskNote(record, other), 'POST /memory/task-notes', { body: { action: 'hold', ...record } }],
  [(api) => api.settleTaskNote(record, other), 'POST /memory/task-notes', { body: { action: 'settle', ...record } }],
  [
    (api) => api.ingestNativeMemory({ memory_index_md: '', satellites: [] }, other),
    'POST /memory/ingest-native',
    { body: { memory_index_md: '', satellites: [] } },
  ],
  [(api) => api.scribeDiff(record, other), 'POST /scribe/diff', { body: record }],

  [(api) => api.listPlans({}, other), 'GET /plans', { member: 'plans' }],
  [
    (api) => api.listPlans({ updated_after: '1+1', project_id: null, status: 's' }),
    'GET /plans?status=s&project_id=null&updated_after=1%2B1',
    { member: 'plans' },
  ],
  [(api) => api.getPlan(id, other), 'GET /plans/a%2Fb'],
  [(api) => api.pushPlan(record, other), 'POST /plans', { body: record }],
  [(api) => api.updatePlan(id, record, other), 'PATCH /plans/a%2Fb', { body: record }],
  [(api) => api.backfillPlanRow(id), 'POST /plans', { body: { document_id: id } }],

  [(api) => api.ferylStatus('other'), 'GET /feryl', { member: 'feryl' }],
  [(api) => api.ferylWriteDocument(record), 'POST /feryl/documents', { body: record }],
  [(api) => api.ferylAcquireLease(record), 'POST /feryl/lease', { body: record }],
  [(api) => api.ferylReleaseLease(record), 'DELETE /feryl/lease', { body: record }],
  [(api) => api.ferylReportSync(record), 'POST /feryl/sync', { body: record }],
  [
    (api) => api.recordFerylSync('p', 's'),
    'POST /feryl/sync',
    { body: { project_id: 'p', status: 's' }, member: 'none' },
  ],
  [(api) => api.listFerylSuppressions(), 'GET /feryl/suppressions', { member: 'suppressions' }],
  [(api) => api.ferylSuppress(record), 'POST /feryl/suppressions', { body: record }],
  [(api) => api.ferylUnsuppress(id), 'DELETE /feryl/suppressions', { body: { id } }],
  [(api) => api.reportFerylSuggestions(record), 'POST /feryl/suggestions', { body: record }],
  [(api) => api.listFerylSuggestions('open'), 'GET /feryl/suggestions?status=open', { member: 'suggestions' }],
  [
    (api) => api.resolveFerylSuggestion({ id, action: 'accept' }),
    'PATCH /feryl/suggestions',
    { body: { id, action: 'accept' } },
  ],
  [(api) => api.listFerylAgents(), 'GET /feryl/agents', { member: 'agents' }],
  [
    (api) => api.deleteFerylMemory(id, 2),
    'DELETE /feryl/memory',
    { body: { document_id: id, expected_version: 2 }, member: 'none' },
  ],

  [(api) => api.listDecisions({ limit: 3 }, other), 'GET /decisions?limit=3'],
  [(api) => api.getDecision(id, other), 'GET /decisions/a%2Fb'],
  [(api) => api.listReviewDueDecisions('p', other), 'GET /decisions/review-due?project_id=p'],
  [(api) => api.listEnforceDecisions(null, other), 'GET /decisions/enforce?project_id=null'],
  [(api) => api.verifyDecision(id, record, other), 'POST /decisions/a%2Fb/verify', { body: record }],
  [(api) => api.markDecisionAsked(id, undefined, other), 'POST /decisions/a%2Fb/asked', { body: { via: 'session' } }],
  [
    (api) => api.answerDecision(id, { option: 'o', note: ' ', user_quote: ' q ' }, other),
    'POST /decisions/a%2Fb/answer',
    { body: { option: 'o', user_quote: 'q', via: 'cli' } },
  ],
  [(api) => api.listInbox(other), 'GET /inbox'],
  [
    (api) => api.resolveProposal(id, 'a', { note: ' n ', feature: 'f' }),
    'POST /inbox/a%2Fb',
    { body: { action: 'a', note: 'n', feature: 'f' } },
  ],
  [(api) => api.listInsights({ kind: 'k', status: 's', limit: 0 }, other), 'GET /insights?kind=k&status=s'],
  [(api) => api.resolveInsight(id, 'a'), 'POST /insights/a%2Fb/resolve', { body: { action: 'a' } }],
  [(api) => api.ask(record, other), 'POST /ask', { body: record }],

  [
    (api) => api.listHandoffs({ limit: 1, target_session_id: 's' }, other),
    'GET /handoffs?target_session_id=s&include_thoughts=true&limit=1',
  ],
  [(api) => api.createHandoff(record), 'POST /handoffs', { body: record }],
  [
    (api) => api.updateHandoff(id, 'a', { sessionId: 's', ...other }),
    'PATCH /handoffs/a%2Fb',
    { body: { action: 'a', target_session_id: 's' } },
  ],
  [(api) => api.listFeatures({ cursor: 'c', q: 'x', ...other }), 'GET /features?q=x&cursor=c'],
  [(api) => api.createFeature(record, other), 'POST /features', { body: record }],
  [(api) => api.getFeature(id, other), 'GET /features/a%2Fb'],
  [(api) => api.updateFeature(id, record, other), 'PATCH /features/a%2Fb', { body: record }],
  [(api) => api.addFeatureMember(id, record, other), 'POST /features/a%2Fb/members', { body: { source: record } }],
  [(api) => api.removeFeatureMember(id, 'l', other), 'DELETE /features/a%2Fb/members?link_id=l'],
  [
    (api) => api.getFeatureBinding({ git_branch: 'b' }),
    'GET /features/binding?git_branch=b',
    { reply: { binding: { feature_id: SOME_ID, via: 'v' }, auto_link: true } },
  ],
  [(api) => api.setFeatureBinding({ feature_id: id }), 'PUT /features/binding', { body: { feature_id: id } }],
  [(api) => api.setFeatureBinding({ feature_id: null }), 'DELETE /features/binding', { body: { feature_id: null } }],

  [(api) => api.getFile(id, other), 'GET /files/a%2Fb'],
  [(api) => api.getFileContent(id, { versionId: 'v' }), 'GET /files/a%2Fb/content?version_id=v'],
  [
    (api) => api.prepareFileUpload(uploadRequest, other),
    'POST /files/uploads',
    { body: uploadRequest, reply: uploadNeeded },
  ],
  [(api) => api.prepareFileUpload(uploadRequest), 'POST /files/uploads', { body: uploadRequest, reply: alreadyStored }],
  [
    (api) => api.finalizeFileUpload(id),
    'POST /files/uploads/a%2Fb/finalize',
    { body: {}, reply: { ...storedFile, idempotent_replay: false } },
  ],
  [
    (api) => api.attachFile(id, { host }),
    'POST /files/a%2Fb/attachments',
    {
      body: { host, role: 'reference', provenance: { client: 'api' } },
      reply: { attachment_id: SOME_ID, resource_id: SOME_ID, version_id: SOME_ID },
    },
  ],
  [
    (api) => api.detachFile(id, { attachment_id: SOME_ID, host }),
    'DELETE /files/a%2Fb/attachments',
    { body: { attachment_id: SOME_ID, host }, reply: { detached: false, more: 1 } },
  ],

  [(api) => api.listFeeds(other), 'GET /feeds'],
  [
    (api) => api.getFeed(id, { project: 'p', severity: 's', limit: 1 }, other),
    'GET /feeds/a%2Fb?project=p&severity=s&limit=1',
  ],
  [(api) => api.writeUsageEvent(record, other), 'POST /usage/event', { body: record }],
  [(api) => api.writeAgentActivityBatch([record], other), 'POST /agent/activity', { body: { events: [record] } }],
  [(api) => api.replayAudit(id, other), 'GET /audit/a%2Fb/replay'],
  [(api) => api.explainAudit('../me?'), 'GET /audit/..%2Fme%3F/explain'],
  [(api) => api.listActions({ filter: 'a&b', limit: 0 }), 'GET /actions?filter=a%26b&limit=0', { member: 'actions' }],
  [(api) => api.executeAction(id, record), 'POST /actions/a%2Fb/execute', { body: { input: record } }],
  [(api) => api.runPromptCi('s', 'c'), 'POST /prompt-ci', { body: { skill_id: 's', content: 'c' } }],
];

/** The operations whose one try may not last the usual 15 seconds. */
const SECONDS_ALLOWED: [number, RegExp][] = [
  [1.5, /ferylStatus|recordFerylSync|markDecisionAsked/],
  [2, /reportResolveV2Delivery/],
  [5, /ferylReleaseLease|deleteFerylMemory/],
  [20, /ferylWriteDocument/],
  [8, /setDocumentStatus|backfillPlanRow|feryl/i],
  [60, /FileUpload/],
  [90, /ingestNativeMemory/],
];

// The default `{}` lets rows of two elements be spread like the others. `call` is passed on as a
// function, not as its result, because the test needs its source text as well as its effect.
test.each(operations.map(([call, line, exchange = {}]) => ({ call, line, ...exchange })))(
  '$line',
  async ({ call, line, body, member, reply: answer = { [member ?? 'whole']: [record] } }) => {
    // The row's `reply` is renamed to `answer` so that the imported `reply` function stays
    // reachable here. Without one, the answer is built from `member`: `projects` gives `{
    // projects: [record] }`, and a row without a member gives `{ whole: [record] }`.
    const { client, requests } = await recordingService(reply(200, answer));
    const api = client();
    // The spy calls through, so the limit is still worked out by the real method. It has to be in
    // place before the call. Setting it on the instance is enough, as the client's constructor
    // hands that same object to the functions that build the operations.
    const timeoutMs = vi.spyOn(api, 'timeoutMs');
    const result = await call(api);
    // The first match wins, so the order of the list counts: `ferylReleaseLease` gets 5 seconds
    // only because its pattern stands before the general `/feryl/i` with 8. That pattern ignores
    // case in order to catch names such as `listFerylAgents` too. Where nothing matches, `?? []`
    // leaves `seconds` undefined and the default of 15 applies.
    const [seconds = 15] = SECONDS_ALLOWED.find(([, names]) => names.test(`${call}`)) ?? [];
    // The method answers in milliseconds, so an entry of 1.5 seconds expects 1500. Only the last
    // returned value is compared.
    expect(timeoutMs).toHaveLastReturnedWith(seconds * 1000);
    // Comparing the whole list also proves that exactly one request was sent; a repeat or an extra
    // lookup would fail here. The headers are let through at this point, because only the account
    // header is of interest and it is checked separately.
    expect(requests).toEqual([{ line, body, headers: expect.anything() }]);
    // The word boundaries accept `other`, `...other` and the string in `ferylStatus('other')`, but
    // not a longer name that merely contains the word. Calls that name no account are expected to
    // use the client's own, `own`.
    const account = /\bother\b/.test(`${call}`) ? 'other' : 'own';
    // `GET /me` is the one request here that must go out without an account header. The index
    // can't miss, as the comparison above has already found one request.
    expect(requests[0]!.headers['vextal-account-id']).toBe(line === 'GET /me' ? undefined : account);
    // Three outcomes are possible: `none` stands for an operation that resolves to nothing
    // although a reply came, another member for the unwrapped list, and no member for the reply as
    // a whole.
    expect(result).toEqual(member === 'none' ? undefined : member ? [record] : answer);
  },
);

// These replies all have status 200, so the failure must come from reading the content. Several
// are near misses of good replies in the table above: `storedFile` lacks only the
// `idempotent_replay` that the successful row adds, and `alreadyStored` is spoiled by a single
// changed flag.
test.each<[string, (api: ApiClient) => Promise<unknown>, unknown]>([
  ['has no "projects"', (api) => api.listProjects(), ''],
  ['Feature binding response is invalid.', (api) => api.getFeatureBinding({}), {}],
  ['Feature binding response is invalid.', (api) => api.getFeatureBinding({}), { binding: null, auto_link: null }],
  [
    'Feature binding response is invalid.',
    (api) => api.getFeatureBinding({}),
    { binding: { feature_id: 'x', via: 'v' } },
  ],
  ['Invalid file detach response', (api) => api.detachFile(id, { attachment_id: SOME_ID, host }), { detached: 1 }],
  [
    'x-upsert',
    (api) => api.prepareFileUpload(uploadRequest),
    { ...uploadNeeded, upload_headers: { 'content-type': '', 'x-upsert': 'true' } },
  ],
  ['deduplicated', (api) => api.prepareFileUpload(uploadRequest), { ...alreadyStored, deduplicated: false }],
  ['idempotent_replay', (api) => api.finalizeFileUpload(id), storedFile],
])('a bad reply fails with: %s', async (message, call, answer) => {
  const { client } = await recordingService(reply(200, answer));
  // A string given to `toThrow` needs to be only a part of the message, which is why some rows
  // name just the offending member.
  await expect(call(client())).rejects.toThrow(message);
});

// Percent-encoding leaves dots as they are, so `/actions/../execute` would be normalised to
// `/execute`, a different endpoint. An id such as `../me?` is harmless by comparison: its slash is
// encoded and it stays one segment, as the `explainAudit` row shows.
test('an id of dots and an invalid attachment are never sent', async () => {
  const { client, requests } = await recordingService();
  await expect(client().executeAction('..', {})).rejects.toThrow('not identifiers');
  // The caption has 501 characters, and the error must name the member at fault.
  await expect(client().attachFile(id, { host, caption: 'x'.repeat(501) })).rejects.toThrow('caption');
  // A rejection alone could also come from a request that failed, so the empty list is what proves
  // that both calls stopped before sending.
  expect(requests).toEqual([]);
});

test('listed documents have no null status', async () => {
  const { client } = await recordingService(reply(200, { documents: [{ status: null }, { status: 'draft' }] }));
  // `toStrictEqual` is needed, because `toEqual` would also accept `{ status: undefined }`. The
  // member has to be gone, not just emptied.
  expect(await client().listDocuments()).toStrictEqual([{}, { status: 'draft' }]);
});

test('only a 404 means that there is no edition, and the question is not repeated', async () => {
  // The replies are served in this order, so the first call meets the 404 and the second the 500.
  const { client, requests } = await recordingService(reply(404), reply(500));
  expect(await client().ferylStatus()).toBeNull();
  await expect(client().ferylStatus()).rejects.toMatchObject({ status: 500 });
  // Two calls, two requests: an automatic retry after the 500 would show up as a third.
  expect(requests).toHaveLength(2);
});

// The expected version is sent only while the edition is active. Its value 7 is the
// `version_number` in the reply below, so it has to be looked up before the revert is sent.
test.each([
  [false, { target_version_id: 'v' }],
  [true, { target_version_id: 'v', expected_version: 7 }],
])('with the edition active: %s, a revert sends %j', async (active, body) => {
  // A single reply holds the members of several answers at once: the edition's state, the current
  // version number and the id of the new version. Whatever the operation asks on its way, it finds
  // the member it reads.
  const { client, requests } = await recordingService(
    reply(200, { feryl: { active }, version_number: 7, new_version_id: 'new' }),
  );
  expect(await client().revertDocument(id, 'v')).toBe('new');
  // Only the last request is compared, which leaves the number and order of the lookups before it
  // open.
  expect(requests.at(-1)).toEqual({ line: 'POST /documents/a%2Fb/revert', body, headers: expect.anything() });
});

// This needs a fresh process, since the one running the tests has already loaded libraries of its
// own.
test('loading the client loads no library', async () => {
  // The client is imported dynamically, after the hook is registered; a static import would be
  // hoisted and loaded before the hook could see it. The hook notes each address and then passes
  // it on, so that loading goes ahead as usual.
  const script = `
    import { registerHooks } from 'node:module';
    const loaded = [];
    registerHooks({ load: (url, context, next) => (loaded.push(url), next(url, context)) });
    await import('${new URL('client.ts', import.meta.url)}');
    console.log(loaded.join(' '));`;
  // The promise rejects when the child exits with an error, so a client that can't be imported
  // fails the test here.
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', script]);
  // Guards the next check, which an empty output would pass as well: the hook must have seen the
  // client's own modules.
  expect(stdout).toContain('operations/files.ts');
  expect(stdout).not.toContain('node_modules');
});
