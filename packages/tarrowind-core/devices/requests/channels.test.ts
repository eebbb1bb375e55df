import { randomUUID } from 'node:crypto';
import {
  digest,
  idOf,
  letters,
  peer,
  policy,
  times,
  utcTime,
} from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { expect, test, vi } from 'vitest';
import { answerDeviceRequest, checkDeviceReply, checkDeviceRequest } from './channels.ts';
import { type DeviceOperation, type DeviceRecord, deviceTable } from './table.ts';

type Case = [what: string, operation: DeviceOperation, record: object];

const INVALID = 'Invalid device metadata';
const cwd = '/work/shop';
const id = randomUUID();
const key = letters(43);
const identity = { accountId: id, deviceId: id, epoch: 1, publicKey: key };
const own = { enabled: true, paired: true, identity, fingerprint: key };
const device: DeviceRecord = {
  ...identity,
  label: 'Phone',
  revoked: false,
  trusted: false,
  isSelf: false,
  fingerprint: key,
};
const choice = { agentId: id, personaId: 'builder', personaRevision: 1, peerDeviceId: id };
const time = '2030-01-01T12:00:00.000Z';
const renewal = { deviceId: id, epoch: 1, tokenExpiresAt: time };

const cliReview = {
  id,
  actionHash: digest,
  expiresAt: time,
  projectId: id,
  folder: cwd,
  agentName: 'Ann',
  personaName: 'Builder',
  personaId: 'builder',
  personaRevision: 1,
  provider: 'codex',
  model: null,
  effort: 'high',
  memoryWrites: false,
  peer: identity,
  checks: [letters(1000)],
};
const modelPolicy = {
  destination: 'https://models.test/v1',
  kind: 'api',
  endpointId: id,
  funding: 'personal',
  tools: 'supported',
  contextWindow: 4096,
  maxOutputTokens: 4096,
  inputUsdPerMillion: 0,
  outputUsdPerMillion: 1.5,
  budget: { maxTurns: 100, maxTokens: 1, maxCostUsd: 0 },
};
const modelReview = { ...cliReview, provider: 'openai', model: 'heron', effort: null, modelPolicy };
const withPolicy = (change: object) => ({ ...modelReview, modelPolicy: { ...modelPolicy, ...change } });

const roles = { enabled: true, state: 'ready', credentialExpiresAt: null, review: null };
const entry = {
  handoffId: id,
  runId: null,
  phase: 'needs_attention',
  updatedAt: time,
  guardCheckedAt: null,
  leaseExpiresAt: null,
  checks: { total: 2, passed: 1, failed: 1, notRun: 0 },
};
const withEntry = (change: object) => ({ ...roles, activity: [{ ...entry, ...change }] });

const persona = { id: 'builder', revision: 1, name: 'Builder', checks: [letters(1000)], canDelegate: true };
const message = { id, body: 'Hello', author: 'human', source: 'local', cursor: 1, createdAt: 1 };
const sender = { handoffId: id, nodeId: id, personaId: 'builder', personaRevision: 1 };
const exchange = { id, cursor: 1, sender, recipientId: id, body: 'Hello', createdAt: 1 };
const chat = {
  handoffId: id,
  flowId: id,
  readOnly: true,
  messages: [message],
  cursor: 1,
  hasMore: false,
  authority: 'data_only',
  peers: { sent: [exchange], received: [], sentCursor: 1, receivedCursor: 0, hasMore: false },
};
const receivers = {
  projectId: id,
  roles: [{ peer, agentName: 'Ann', personaName: 'Builder', runtimeLabel: 'Codex' }],
  policies: [{ policy, policyDigest: digest, enabled: true, published: false, available: false }],
  withdrawnIds: [],
  pendingPublicationIds: [id],
  review: { id, actionHash: digest, expiresAt: time, policy, policyDigest: digest, agentName: 'Ann' },
};

test('the service gets the checked request, and the page the checked reply', async () => {
  const challenge = { challengeId: id, confirmationCode: '01234567', device: identity, fingerprint: key };
  const call = vi.fn(async () => ({
    ...challenge,
    device: { ...identity, secretKey: 'secret' },
    token: 'secret',
    expiresAt: '2030-01-01T14:00:00.000123+02:00',
  }));
  expect(await answerDeviceRequest(call, 'pairStart', { label: '  Desk ', cwd })).toEqual({
    ...challenge,
    expiresAt: time,
  });
  await expect(answerDeviceRequest(call, 'pairStart', { cwd })).rejects.toThrow(INVALID);
  expect(call.mock.calls).toEqual([['nativeDevices.pairStart', { cwd, label: 'Desk' }]]);
});

test.each<[...Case, fault: object]>([
  ['a relative folder', 'status', {}, { cwd: 'shop' }],
  ['a folder with NUL', 'list', {}, { cwd: '/a\0' }],
  ['a key too many', 'keyOffers', {}, { key: 'x' }],
  ['seven digits', 'pairConfirm', { challengeId: id, confirmationCode: '12345678' }, { confirmationCode: '1234567' }],
  ['a label that fits only when trimmed', 'pairStart', { label: letters(80) }, { label: `${letters(80)} ` }],
  ['a label with a line break', 'pairStart', { label: 'a b' }, { label: 'a\nb' }],
  ['a short fingerprint', 'trust', { deviceId: id, fingerprint: key }, { fingerprint: letters(42) }],
  ['a path for an id', 'revoke', { deviceId: id }, { deviceId: '../relay' }],
  ['a word for a switch', 'remoteSet', { enabled: false }, { enabled: 'false' }],
  ['a digest in capitals', 'keyAccept', { offerId: digest, endpointId: id }, { offerId: digest.toUpperCase() }],
  ['33 check files', 'workflowPrepare', choice, { commandFiles: times(33, { check: 'a', file: 'a.test.js' }) }],
  ['a member of another action', 'workflowRecipient', { action: 'list' }, { minutes: 5 }],
  ['a chat without its task', 'workflowChat', { approvalId: id, handoffId: id }, { handoffId: undefined }],
])('a request is refused for %s', (_, operation, members, fault) => {
  expect(checkDeviceRequest(operation, { cwd, ...members })).toEqual({ cwd, ...members });
  expect(() => checkDeviceRequest(operation, { cwd, ...members, ...fault })).toThrow(INVALID);
});

test('the control socket may send more than a request takes, but not to open a project to other devices', () => {
  expect(deviceTable.list.takes.parse({ cwd, key: 'x' })).toEqual({ cwd });
  expect(deviceTable.remoteSet.takes.safeParse({ cwd, enabled: true, key: 'x' }).success).toBe(false);
});

test.each<Case>([
  ['a paired computer', 'status', own],
  ['a computer that never paired', 'status', { enabled: true, paired: false, identity: null, fingerprint: null }],
  ['a review of a coding agent', 'workflowPrepare', cliReview],
  ['a review of a model', 'workflowStatus', { ...roles, review: modelReview }],
  ['a stopped task', 'workflowRetry', withEntry({ phase: 'interrupted', attentionReason: 'stopped' })],
  ['a saved conversation', 'workflowStatus', withEntry({ conversation: { approvalId: id, name: 'Builder' } })],
  ['a reached limit', 'workflowDisable', withEntry({ stopCause: { reason: 'guard_limit', limit: 'cost' } })],
  ['the effort that a model is asked for', 'workflowPrepare', withPolicy({ reasoningEffort: 'high' })],
  ['the roles to choose from', 'workflowChoices', { personas: [persona] }],
  ['a page of a conversation', 'workflowChat', chat],
  ['a renewed token', 'renew', renewal],
  ['the receiving rules', 'workflowRecipient', receivers],
])('the page is told of %s', (_, operation, reply) => {
  expect(checkDeviceReply(operation, reply)).toEqual(reply);
});

test.each<Case>([
  ['paired without an identity', 'status', { ...own, identity: null, fingerprint: null }],
  ['an identity without a fingerprint', 'status', { ...own, paired: false, fingerprint: null }],
  ['not enabled', 'status', { ...own, enabled: false }],
  ['1,001 devices', 'list', { devices: times(1001, device) }],
  ['a thirteenth month', 'renew', { ...renewal, tokenExpiresAt: '2030-13-01T12:00:00Z' }],
  ['a time without a zone', 'renew', { ...renewal, tokenExpiresAt: '2030-01-01T12:00:00' }],
  ['a model without limits', 'workflowPrepare', { ...modelReview, modelPolicy: undefined }],
  ['a model with an effort', 'workflowPrepare', { ...modelReview, effort: 'high' }],
  ['a coding agent with limits', 'workflowPrepare', { ...cliReview, modelPolicy }],
  ['more output than context', 'workflowPrepare', withPolicy({ maxOutputTokens: 8192 })],
  ['a destination with a query', 'workflowPrepare', withPolicy({ destination: 'https://models.test/?key=a' })],
  ['a destination with a password', 'workflowPrepare', withPolicy({ destination: 'https://:a@models.test/' })],
  ['a destination that is no address', 'workflowPrepare', withPolicy({ destination: 'models' })],
  ['no word on the review', 'workflowStatus', { ...roles, review: undefined }],
  ['one task twice', 'workflowStatus', { ...roles, activity: [entry, entry] }],
  ['attention while running', 'workflowStatus', withEntry({ phase: 'executing', attentionReason: 'stopped' })],
  ['a stop while running', 'workflowStatus', withEntry({ phase: 'claiming', stopCause: { reason: 'guard_limit' } })],
  ['an unknown stop', 'workflowStatus', withEntry({ stopCause: { reason: 'bored' } })],
  ['a stray limit', 'workflowStatus', withEntry({ stopCause: { reason: 'context_changed', limit: 'cost' } })],
  ['an unknown notice', 'workflowStatus', withEntry({ notices: [{ kind: 'news', at: utcTime }] })],
  ['more results than checks', 'workflowStatus', withEntry({ checks: { ...entry.checks, notRun: 1 } })],
  ['a colon in a role’s id', 'workflowChoices', { personas: [{ ...persona, id: 'builder:2' }] }],
  ['a line break in a check’s name', 'workflowChoices', { personas: [{ ...persona, checks: ['a\nb'] }] }],
  ['nine messages', 'workflowChat', { ...chat, messages: times(9, message) }],
  ['an agent that writes as a person', 'workflowChat', { ...chat, messages: [{ ...message, source: 'agent' }] }],
  ['a page that claims authority', 'workflowChat', { ...chat, authority: 'instruction' }],
  ['receiving rules with a member too many', 'workflowRecipient', { ...receivers, credential: 'secret' }],
  ['a review without its hash', 'workflowRecipient', { ...receivers, review: { ...receivers.review, actionHash: '' } }],
])('a reply is refused for %s', (_, operation, reply) => {
  expect(() => checkDeviceReply(operation, reply)).toThrow(INVALID);
});

test('the status of the roles loses what is not for the panel', () => {
  const stopped = (stopCause: object) => ({ ...withEntry({ stopCause }), humanChat: true, selectionAgents: [] });
  const shown = [
    { reason: 'guard_limit', detail: 'signed_out' },
    { reason: 'access_changed', detail: 'raw words' },
    { reason: 'access_changed', detail: 'signed_out' },
  ].map((cause) => checkDeviceReply('workflowStatus', stopped(cause)));
  expect(shown).toStrictEqual([
    withEntry({ stopCause: { reason: 'guard_limit' } }),
    withEntry({ stopCause: { reason: 'access_changed' } }),
    withEntry({ stopCause: { reason: 'access_changed', detail: 'signed_out' } }),
  ]);
});

test('a role to choose from loses all but its name and checks', () => {
  const personas = [{ ...persona, instructions: 'Build it' }];
  expect(checkDeviceReply('workflowChoices', { personas })).toStrictEqual({ personas: [persona] });
});

test('a long or odd text is made to fit, and hides neither the other devices and roles nor a change', () => {
  const long = { ...device, deviceId: idOf(1), label: `${letters(79)}😀${letters(19)}` };
  expect(checkDeviceReply('list', { devices: [long, device] }).devices).toEqual([
    { ...long, label: letters(79) },
    device,
  ]);
  const project = { id, projectId: id, revision: id, name: letters(200), folder: 'two\nlines' };
  expect(checkDeviceReply('remoteSet', { enabled: true, project }).project).toMatchObject({
    name: letters(80),
    folder: 'two lines',
  });
  const review = { ...cliReview, personaName: 'two\nlines', checks: ['two\nlines', ' ', letters(1001)] };
  expect(checkDeviceReply('workflowStatus', { ...roles, review }).review).toMatchObject({
    personaName: 'two lines',
    checks: ['two lines', '', letters(1000)],
  });
});
