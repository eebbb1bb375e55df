/*
 * Runs `resolveHostedContext` against a demo service whose project holds four documents, three of
 * which the resolver delivers. Each test then disturbs one point on the way: the request, the
 * resolver's events, the bundle's receipt and lanes, or the documents as read back. What is
 * compared is mostly the stage or reason of the failure, since that is how callers tell one
 * refusal from another.
 */
import { randomUUID } from 'node:crypto';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { expect, test } from 'vitest';
import { type HostedContextRequest, resolveHostedContext } from './hosted-context.ts';
import { demoScope } from './testing/demo-scope.ts';

const failure = (code: string) => ({ code, message: 'no', retryable: true });

async function setUp() {
  const made = await demoScope();
  const rule = await made.add('Prices', { required: true, pinned: true });
  // Pinned but of no single project, so the tests also cover a document whose project differs from
  // the task's.
  const pin = await made.add('Pushing', { pinned: true, project_id: null });
  // 3,000 characters, too many for the small token budget below, so the resolver delivers this
  // body cut short.
  const match = await made.add('Login', { body: 'login '.repeat(500) });
  await made.add('Stock');
  const task = { provider: 'codex', cwd: '/work', task: 'fix login', maxTokens: 100 } as const;
  // Every call gets its own run id unless the test passes one, and `changes` comes last so that it
  // can replace any part of the request.
  const resolve = (changes: Partial<HostedContextRequest> = {}) =>
    resolveHostedContext({ ...made.scope, ...task, runId: randomUUID(), ...changes });
  return { ...made, rule, pin, match, resolve };
}

test('the run gets what the resolver chose, each document whole and with its version', async () => {
  const { standIn, rule, pin, match, resolve } = await setUp();
  const runId = randomUUID();
  const { bundle, documents, limitedEnrichment } = await resolve({ runId });
  const [version] = await standIn.read('versions', { document_id: match.id });

  // The bundle keeps the shortened text, while `documents` below holds the full body: the two
  // differ on purpose for an optional document.
  expect(bundle.bundle.memory[0]?.body).toMatch(/\[truncated\]$/);
  expect(limitedEnrichment).toBe(false);
  expect(documents).toMatchObject([
    { id: rule.id, required: true },
    { id: pin.id, required: true },
    { id: match.id, required: false, body: match.body, versionId: version?.id, updatedAt: match.updated_at },
  ]);
  // 32,000 characters is the longest task accepted. The budgets show both ends of the range: 100
  // was raised to 256, and 50,000 is lowered to 16,000.
  await resolve({ maxTokens: 50_000, task: 'x'.repeat(32_000) });
  expect((await standIn.requests({ path: '/resolve/v2' })).map(({ body }) => body)).toMatchObject([
    { resolve_id: sha256Hex(`native-cli-context:${runId}`), turn_id: runId, host: 'codex', max_tokens: 256 },
    { max_tokens: 16_000 },
  ]);
});

test('only a resolver that ran out of time may leave the task with its fast payload', async () => {
  const { standIn, rule, pin, resolve } = await setUp();
  await standIn.switches({ resolveFailure: failure('DEADLINE_EXCEEDED') });
  expect(await resolve()).toMatchObject({ limitedEnrichment: true, documents: [{ id: rule.id }, { id: pin.id }] });
  // Any code but DEADLINE_EXCEEDED fails the run, whether or not a fast payload came first.
  await standIn.switches({ resolveFailure: failure('DATABASE_TIMEOUT') });
  await expect(resolve()).rejects.toMatchObject({ code: 'NATIVE_RESOLVER_FAILURE', reason: 'DATABASE_TIMEOUT' });
  await standIn.switches({ resolveV2: false });
  await expect(resolve()).rejects.toMatchObject({ reason: 'RESOLVE_V2_UNAVAILABLE' });
});

test('a task that is too long, or one that was stopped, asks nothing', async () => {
  const { standIn, resolve } = await setUp();
  // One character over the limit. The length is checked before anything is sent, which the empty
  // list of requests confirms.
  await expect(resolve({ task: 'x'.repeat(32_001) })).rejects.toMatchObject({ reason: 'RESOLVE_FAILED' });
  await expect(resolve({ signal: AbortSignal.abort() })).rejects.toThrow();
  expect(await standIn.requests()).toEqual([]);
});

test('a context for another project is refused', async () => {
  const { resolve, scope } = await setUp();
  const api: HostedContextRequest['api'] = {
    getDocument: scope.api.getDocument,
    // Passes the real events on with another project's id, so the boundary check is the only thing
    // that can object. It does so at the first event, before any payload is used.
    async *resolveV2(...question) {
      for await (const event of scope.api.resolveV2(...question)) yield { ...event, project_id: randomUUID() };
    },
  };
  await expect(resolve({ api })).rejects.toMatchObject({ stage: 'resolveBoundary' });
});

test('a bundle counts only when its receipt and its lanes agree', async () => {
  const { standIn, rule, pin, resolve } = await setUp();
  const { bundle } = (await resolve()).bundle;
  const [item] = bundle.memory;
  const receipt = (changes: object) => ({ required_core_status: { ...bundle.required_core_status, ...changes } });
  // Gives the number of documents on success and the stage on failure, so one comparison covers
  // both outcomes.
  const resolveWith = async (changes: object) => {
    await standIn.switches({ payload: { bundle: { ...bundle, ...changes } } });
    return resolve().then(
      ({ documents }) => documents.length,
      ({ stage }) => stage,
    );
  };

  // The match now stands in two lanes with the same content and still counts once: rule, pin and
  // match make 3.
  expect(await resolveWith({ ...receipt({ pin_delivered_ids: [pin.id, rule.id] }), decisions: [item] })).toBe(3);
  // Each change starts from the good bundle and breaks one agreement: a receipt that is
  // incomplete, has errors or names other ids than the lanes hold, a lane that is no list, or one
  // document told in two ways.
  for (const changes of [
    receipt({ complete: false }),
    receipt({ errors: ['timeout'] }),
    receipt({ pin_missing_ids: undefined }),
    receipt({ delivered_ids: [] }),
    receipt({ delivered_ids: [rule.id, rule.id] }),
    { required_core: [] },
    { pinned: [] },
    { pinned: [...(bundle.pinned ?? []), item] },
    { goals: null },
    { memory: [{ ...item, kind: 'plan' }] },
    { decisions: [{ ...item, citation: { ...item?.citation, version_number: 2 } }] },
    { primary_skill: { ...bundle.required_core?.[0], body: 'Another rule' } },
  ]) {
    expect(await resolveWith(changes), JSON.stringify(changes).slice(0, 300)).toBe('resolveReceipt');
  }
  // 255 matches with the rule and the pin make 257, one more than the 256 allowed. The receipt
  // still agrees, so the failure comes at the later stage.
  const many = Array.from({ length: 255 }, () => ({ ...item, id: randomUUID() }));
  expect(await resolveWith({ memory: many })).toBe('contextLimit');
});

// Changed content is tried on the rule because a required document must equal the delivered text.
// The match may differ there, as its body can arrive cut short.
test.each([
  ['match', { version_number: 2 }, 'version'],
  ['rule', { content: 'Another rule' }, 'version'],
  ['match', { project_id: randomUUID() }, 'boundary'],
  ['pin', { account_id: randomUUID() }, 'boundary'],
] as const)('the %s read back with %j fails at "%s"', async (which, changes, stage) => {
  const made = await setUp();
  await made.falsify(made[which].id, changes);
  await expect(made.resolve()).rejects.toMatchObject({ code: 'NATIVE_CONTEXT_PREFLIGHT', stage });
});
