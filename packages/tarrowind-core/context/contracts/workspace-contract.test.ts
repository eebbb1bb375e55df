/*
 * Checks which workspaces `readWorkspaceContract` refuses, skips or reads, and how `contractTitle`
 * picks a title. Each reading case starts from a bound workspace with a sound contract and applies
 * one `Change` to its files or its record, so the outcome comes from that change. The expected
 * messages need only be part of the thrown ones.
 */
import { renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { expect, test } from 'vitest';
import { boundWorkspace } from './testing/bound-workspace.ts';
import { contractTitle, readWorkspaceContract } from './workspace-contract.ts';

/**
 * Must do its work synchronously, because `readAfter` ignores what it returns.
 */
type Change = (record: WorkspaceRecord) => unknown;

const BINDING = '.vextal/config.json';
const write =
  (name: string, contents: string | Buffer): Change =>
  ({ root }) =>
    writeFileSync(join(root, name), contents);
/**
 * Changes only the record, so the ids in the binding file stay as they were.
 */
const set =
  (fields: Partial<WorkspaceRecord>): Change =>
  (record) =>
    Object.assign(record, fields);
const moveAway =
  (name: string): Change =>
  ({ root }) =>
    renameSync(join(root, name), join(root, 'moved'));
/**
 * The link leads to the same content within the same root, so the refusal is due to the link and
 * not to a missing or outside target.
 */
const makeLink =
  (name: string): Change =>
  (record) => {
    moveAway(name)(record);
    symlinkSync(join(record.root, 'moved'), join(record.root, name));
  };

function readAfter(change: Change) {
  const record = boundWorkspace({ 'CONTRACT.md': '# Rules' });
  change(record);
  return readWorkspaceContract(record);
}

// 65,537 bytes is one more than the limit, and the largest contract below is exactly at it.
test.each<[string, Change]>([
  ['both CONTRACT.md and contract.md exist; contract source is ambiguous', write('contract.md', 'x')],
  ['workspace registry has a blocking account-binding hazard', set({ hazard: 'block' })],
  ['unsafe or invalid: .vextal must be a regular, non-symlink directory', makeLink('.vextal')],
  ['config.json is unsafe or invalid: must be a regular, non-symlink file', makeLink(BINDING)],
  ['config.json is not valid JSON', write(BINDING, '{')],
  ['must pin non-empty account_id and project_id values', write(BINDING, '{"account_id":"a","project_id":null}')],
  ['account_id and project_id must be UUIDs', write(BINDING, '{"account_id":"a","project_id":"b"}')],
  ['does not match the exact .vextal binding', set({ account_id: 'another' })],
  ['CONTRACT.md is unsafe or invalid: must be a regular, non-symlink file', makeLink('CONTRACT.md')],
  ['CONTRACT.md is unsafe or invalid: exceeds 65536 bytes', write('CONTRACT.md', 'a'.repeat(65_537))],
  ['CONTRACT.md is unsafe or invalid: contains a NUL byte', write('CONTRACT.md', 'a\0')],
  ['CONTRACT.md is not valid UTF-8', write('CONTRACT.md', Buffer.from([0xff]))],
  ['CONTRACT.md must not be empty', write('CONTRACT.md', '\uFEFF \n')],
])('refuses: %s', async (message, change) => {
  await expect(readAfter(change)).rejects.toThrow(message);
});

// `undefined` means that there is nothing to push, which is no failure.
test.each<[string, Change, string | undefined]>([
  ['no contract', moveAway('CONTRACT.md'), undefined],
  ['no binding of its own', moveAway('.vextal'), undefined],
  ['a record not resolved yet', set({ project_id: null }), undefined],
  ['a byte-order mark', write('CONTRACT.md', '\uFEFFa'), 'a'],
  ['the largest contract', write('CONTRACT.md', 'a'.repeat(65_536)), 'a'.repeat(65_536)],
])('reads a workspace with %s', async (_, change, content) => {
  expect((await readAfter(change))?.content).toBe(content);
});

// A second `#` or a line end straight after the first makes no title. 'Rules ' loses its last
// space, and 300 letters are cut to 256.
test.each([
  ['## Second level\n#\ntext', 'Workspace contract'],
  ['intro\r\n#  Rules \r\n# Later', 'Rules'],
  [`# ${'a'.repeat(300)}`, 'a'.repeat(256)],
])('title %#', (text, title) => {
  expect(contractTitle(text)).toBe(title);
});
