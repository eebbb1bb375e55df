import { readFileSync, statSync } from 'node:fs';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { createAccountApiClient } from '../../engine/account/account-clients.ts';
import { ContractSync } from './contract-sync.ts';
import { boundWorkspace } from './testing/bound-workspace.ts';

const NOTHING = { pushed: [], unchanged: [], failed: [] };
const PUSHED = { ...NOTHING, pushed: ['CONTRACT.md'] };
const UNCHANGED = { ...NOTHING, unchanged: ['CONTRACT.md'] };
let standIn: StandIn;

beforeEach(async () => {
  standIn = await startStandIn();
  await standIn.signIn();
  // Only `Date` is faked, so the real timers go on for the requests and file work that a run
  // awaits.
  vi.useFakeTimers({ toFake: ['Date'] });
});

const newSync = (log = recordingLogger()) => new ContractSync(createAccountApiClient, log);
const calls = () => standIn.requests({ path: '/workspace-contract/sync' });
const contracts = () => standIn.read('documents', { kind: 'contract' });
/**
 * Exactly the period is enough, because a time counts as recent only while its age is below it.
 */
const fiveMinutesPass = () => vi.setSystemTime(Date.now() + 5 * 60_000);

test("a project's roots are pushed once when they agree, and not at all when they differ", async () => {
  // Both roots are bound to the same project, so they form one group, and either spelling of the
  // file name is accepted.
  const [a, b] = [boundWorkspace({ 'CONTRACT.md': 'Same' }), boundWorkspace({ 'contract.md': 'Same' })];
  // A root that no longer exists is passed over and adds nothing to `failed`.
  const gone = { ...a, root: `${a.root}/gone` };
  expect(await newSync().sync([a, b], { accountId: 'another' })).toEqual(NOTHING);
  expect(await newSync().sync([gone, a, b])).toEqual(PUSHED);
  writeFiles(a.root, { 'CONTRACT.md': 'Other' });
  expect((await newSync().sync([a, b])).failed).toEqual([
    `contract ${a.account_id}:${a.project_id}: linked workspace roots contain divergent CONTRACT.md content`,
  ]);
  // The divergence is found before any request, so only the first push has reached the service.
  expect(await calls()).toHaveLength(1);
});

test('an unchanged contract is checked when forced, after five minutes and after a restart, without a write', async () => {
  const records = [boundWorkspace({ 'CONTRACT.md': 'Rules' })];
  const sync = newSync();
  await sync.sync(records);
  const { ino, mode } = statSync(userConfigPath('contract-sync.json'));
  expect(await sync.sync(records)).toEqual(UNCHANGED);
  const checks = async () => (await standIn.requests({ path: '/documents/*' })).length;
  expect(await checks()).toBe(0);
  await sync.sync(records, { forceRemoteCheck: true });
  // A replaced file would have another inode, so the same one shows that the check wrote nothing.
  expect(statSync(userConfigPath('contract-sync.json')).ino).toBe(ino);
  fiveMinutesPass();
  await sync.sync(records);
  expect(await newSync().sync(records)).toEqual(UNCHANGED);

  // The three checks are the forced one, the one after five minutes and the one of the new
  // instance. The single push is the first run's, and the second run asked nothing.
  expect([await checks(), (await calls()).length]).toEqual([3, 1]);
  expect(mode & 0o777).toBe(0o600);
});

test("a colleague's text gives way to an edit made here, but to no text that was there before it", async () => {
  const record = boundWorkspace({ 'CONTRACT.md': 'Rules' });
  await newSync().sync([record]);
  const [{ id } = { id: '' }] = await contracts();
  await standIn.update('documents', id, { body: 'Their rules', version_number: 2 });
  // The local text still matches the baseline and the document exists, so the colleague's version
  // 2 stays.
  expect(await newSync().sync([record])).toEqual(UNCHANGED);
  // Only a 404 means that the document is gone. A 403 must fail the run, or the push that follows
  // would replace the colleague's text.
  await standIn.fault({ path: `/documents/${id}`, status: 403, times: 1 });
  expect((await newSync().sync([record])).failed).toHaveLength(1);
  expect(await contracts()).toMatchObject([{ body: 'Their rules' }]);

  writeFiles(record.root, { 'CONTRACT.md': 'My rules' });
  expect(await newSync().sync([record])).toEqual(PUSHED);
  // The text is the same as in the baseline, but the missing document makes it be pushed again.
  await standIn.remove('documents', id);
  expect(await newSync().sync([record])).toEqual(PUSHED);
  expect(await contracts()).toMatchObject([{ body: 'My rules' }]);
  // The expectations come from the baseline, which still holds version 1 and the hash of 'Rules',
  // although the service is at version 2 by then.
  const expecting = { expected_document_id: id, expected_version_number: 1, expected_content_hash: sha256Hex('Rules') };
  expect((await calls())[1]).toMatchObject({ body: expecting });
});

test('a refused text is held back for five minutes, unless it changes or the check is forced', async () => {
  const record = boundWorkspace({ 'CONTRACT.md': 'Rules' });
  const sync = newSync();
  // The first run, the forced run and the changed text use up the three faults. The held-back run
  // sends nothing, and the last run meets no fault.
  await standIn.fault({ path: '/workspace-contract/sync', status: 500, times: 3 });
  expect((await sync.sync([record])).failed).toHaveLength(1);
  expect(await sync.sync([record])).toEqual(NOTHING);
  expect((await sync.sync([record], { forceRemoteCheck: true })).failed).toHaveLength(1);
  writeFiles(record.root, { 'CONTRACT.md': 'New rules' });
  expect((await sync.sync([record])).failed).toHaveLength(1);
  fiveMinutesPass();
  expect(await sync.sync([record])).toEqual(PUSHED);
});

test('the log says why a contract is blocked, once and not at every run', async () => {
  const record = boundWorkspace({ 'CONTRACT.md': ' ' });
  const log = recordingLogger();
  const sync = newSync(log);
  // The second blank text repeats a known failure and logs no warning. 'Rules' succeeds and clears
  // it, so the fourth text counts as news again, which makes two warnings of two lines.
  for (const text of [' ', ' ', 'Rules', ' ']) {
    writeFiles(record.root, { 'CONTRACT.md': text });
    await sync.sync([record]);
  }
  const blocked = [
    'warn CONTRACT.md sync blocked 1 unsafe or ambiguous item(s)',
    `warn contract ${record.root}: CONTRACT.md must not be empty`,
  ];
  expect(log.lines.filter((line) => line.startsWith('warn'))).toEqual([...blocked, ...blocked]);
});

test('broken baselines are dropped and sound ones kept', async () => {
  const sound = { document_id: 'd', version_number: 1, content_hash: sha256Hex('') };
  // Version 0 breaks the second entry. The push below rewrites the file, which shows what was
  // kept.
  const baselines = { sound, broken: { ...sound, version_number: 0 } };
  writeFiles(userConfigPath(), { 'contract-sync.json': JSON.stringify({ version: 1, baselines }) });
  const record = boundWorkspace({ 'CONTRACT.md': 'Rules' });
  await newSync().sync([record]);
  const stored = JSON.parse(readFileSync(userConfigPath('contract-sync.json'), 'utf8'));
  expect(Object.keys(stored.baselines)).toEqual(['sound', `${record.account_id}:${record.project_id}`]);
});
