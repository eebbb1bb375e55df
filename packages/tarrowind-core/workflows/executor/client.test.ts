import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { id, idOf, step, utcTime } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import type { Fault } from '@tarrowind/stand-ins/service/control/traffic.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test } from 'vitest';
import { isRetryableError } from '../../agent/retry.ts';
import { WorkflowExecutorClient } from './client.ts';

const CREDENTIAL = `${buildSettings.executorCredentialPrefix}abc`;
const UNREACHABLE = { code: 'WORKFLOW_EXECUTOR_UNREACHABLE' };
const other = idOf(1);

function clientWith({ baseUrl = buildSettings.apiBaseUrl as string, credential = CREDENTIAL } = {}) {
  return new WorkflowExecutorClient({ baseUrl, accountId: id, getCredential: async () => credential });
}

test('only HTTPS and the three names of this computer may get the credential', () => {
  // The check sits in the constructor, so building the client is the whole test; a refused address
  // would throw here.
  for (const baseUrl of ['http://localhost:8080/api', 'http://127.0.0.1', 'http://[::1]:1']) clientWith({ baseUrl });
  for (const baseUrl of [
    'http://127.0.0.2',
    'https://a.example?b',
    'https://a.example#b',
    'https://me@a.example',
    'ftp://localhost',
    '',
  ])
    expect(() => clientWith({ baseUrl }), baseUrl).toThrow('Use HTTPS, or localhost for a disposable test.');
});

test('nothing is sent with another kind of token, or with an id that would change the path', async () => {
  const standIn = await startStandIn();
  // The last one shows that the pattern's `$` does not overlook a trailing newline, which would
  // otherwise end up in a header.
  for (const credential of ['', 'eyJ.user.token', `${CREDENTIAL} x`, `${CREDENTIAL}\n`])
    await expect(clientWith({ credential }).inbox()).rejects.toThrow(
      'A scoped Vextal executor credential is required.',
    );
  // `../` would lead to another path of the service, so the id is parsed before the path is built.
  await expect(clientWith().claim(`../${id}`, id)).rejects.toHaveProperty('name', 'ZodError');
  await expect(clientWith().renew(id, id, 'key')).rejects.toHaveProperty('name', 'ZodError');
  expect(await standIn.requests()).toEqual([]);

  // The two extra slashes are folded into one, as the recorded path shows. This credential has the
  // right form, so the request does go out, and the 401 is the service's answer.
  await expect(clientWith({ baseUrl: `${buildSettings.apiBaseUrl}//` }).inbox()).rejects.toHaveProperty('status', 401);
  const headers = { 'content-type': 'application/json', 'vextal-account-id': id };
  expect(await standIn.requests()).toMatchObject([
    { method: 'GET', path: '/api/v1/workflow-executors', body: null, headers },
  ]);
});

test('a failure says whether the same claim may be tried again, and the client itself never does', async () => {
  const standIn = await startStandIn();
  // Valid JSON but incomplete as a claimed handoff, so it fails at the reply's schema and not in
  // transport.
  const withoutEnd = {
    id,
    run_id: id,
    project_id: id,
    lease_id: id,
    persona_id: 'a',
    persona_revision: 1,
    step,
    input: {},
  };
  // The last column is whether a retry makes sense. A dropped connection, a body that is not JSON
  // and a redirect leave the outcome unknown and may be retried. A 409 or a reply of the wrong
  // form may not.
  const cases: [Fault, object, boolean][] = [
    [{ status: 409 }, { status: 409 }, false],
    [{ status: 503 }, { status: 503 }, true],
    [{ drop: true }, UNREACHABLE, true],
    [{ status: 200, body: '<html>' }, UNREACHABLE, true],
    [{ status: 307, headers: { location: '/elsewhere' } }, UNREACHABLE, true],
    [{ status: 200, body: withoutEnd }, { name: 'ZodError' }, false],
  ];
  for (const [fault, facts, isRetried] of cases) {
    await standIn.fault({ ...fault, times: 1 });
    const failure = await clientWith()
      .claim(id, id)
      .catch((error) => error);
    expect([failure, isRetryableError(failure)]).toMatchObject([facts, isRetried]);
  }
  // One request for each case, retryable or not, proves that the client did not repeat any itself.
  expect(await standIn.requests()).toHaveLength(cases.length);
});

test('an answer for another executor, account, handoff, operation or message is refused', async () => {
  const standIn = await startStandIn();
  const client = clientWith();
  // Holds for one request, so each call below needs its own `answered` first.
  const answered = (body: object) => standIn.fault({ status: 200, body, times: 1 });

  await answered({ id: other, expires_at: utcTime });
  const role = { project_id: id, persona_id: 'a', persona_revision: 1, capabilities: [], ttl_seconds: 60 };
  await expect(client.renewRegistration({ operation: 'renew', executor_id: id, ...role })).rejects.toThrow(
    'Worker registration identity changed.',
  );

  const ids = { handoffId: id, workflowRunId: id, stageId: id, executorId: id };
  const worker = { kind: 'registered_worker', ...ids, stageAttempt: 1, personaId: 'a', personaRevision: 1 };
  const stranger = { ...worker, handoffId: other };
  const scope = {
    version: 1,
    transport: 'authenticated_server_text',
    authority: 'data_only',
    accountId: id,
    projectId: id,
    flowId: id,
  };
  const page = { operation: 'read', messages: [], cursor: 0, hasMore: false };

  const read = { ...scope, ...page, self: worker };
  const readWorkers = () => client.workerChat(id, { version: 1, lease_id: id, operation: 'read' });
  expect(await answered(read).then(readWorkers)).toEqual(read);
  // Each reply has a valid form and differs in one respect: the account, the worker's handoff,
  // then the operation.
  for (const reply of [
    { ...read, accountId: other },
    { ...read, self: stranger },
    { ...scope, self: worker, operation: 'channel', members: [] },
  ])
    await expect(answered(reply).then(readWorkers)).rejects.toThrow('Worker conversation scope changed.');

  const message = { id, cursor: 1, createdAt: utcTime, body: 'Hello', sender: worker };
  const sent = { ...scope, operation: 'send', worker, canSend: true, message, idempotent: false };
  const send = () =>
    client.humanChat(id, { version: 1, lease_id: id, operation: 'send', message_id: id, body: 'Hello' });
  expect(await answered(sent).then(send)).toEqual(sent);
  // In turn a wrong account, worker, message id and sender, then a `read` and a `list` reply to a
  // `send`. The sender matters because a message with the right id could still be a person's.
  for (const reply of [
    { ...sent, accountId: other },
    { ...sent, worker: stranger },
    { ...sent, message: { ...message, id: other } },
    { ...sent, message: { ...message, sender: { kind: 'human', userId: id } } },
    { ...scope, ...page, worker, canSend: true },
    { ...scope, operation: 'list', threads: [] },
  ])
    await expect(answered(reply).then(send)).rejects.toThrow('Conversation scope changed.');
});
