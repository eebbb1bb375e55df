/*
 * Runs a real engine against files planted in the home folder and checks which of them survive.
 * The first test covers the cleaning after a start, where both name and age decide; the second
 * covers the sign-out, where age does not matter. Each plants near misses beside the real
 * leftovers, so a pattern that grows too wide fails as well.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, utimesSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { startEngine } from './testing/start-engine.ts';

const id = randomUUID();
/**
 * The lock names end in 32 hex digits, so the UUID's hyphens are dropped.
 */
const token = id.replaceAll('-', '');
const inConfig = (...names: string[]) => names.map((name) => `.config/vextal/${name}`);
const inPlans = (...names: string[]) => names.map((name) => `.claude/plans/${name}`);
/**
 * Keeps the order of its input, which lets the tests compare whole lists.
 */
const present = (names: string[]) => names.filter((name) => existsSync(join(homedir(), name)));

function leave(names: string[], hoursAgo: number): string[] {
  const then = new Date(Date.now() - hoursAgo * 3_600_000);
  for (const name of names) {
    writeFiles(homedir(), { [name]: 'half' });
    utimesSync(join(homedir(), name), then, then);
  }
  return names;
}

test("after the start, our own temporary files of a day ago go, and nobody else's", async () => {
  const ours = [
    ...inConfig(`token.json.tmp-7-${id}`, `config.json.rollback-7-${id}`, `workspaces.json.7.${id}.tmp`),
    ...inConfig('state.json.7.tmp', 'daemon-state.json.7.tmp', 'contract-sync.json.7.0123456789abcdef.tmp'),
    ...inPlans(`a.md.${id}.tmp`, `a.md.unsent-0123456789ab.7.${id}.tmp`),
    ...inConfig(`run/tarrowind.sock.owner.retired-${token}`, `run/tarrowind.sock.owner.claim-7-${token}`),
    ...inConfig(`native-agent/workflow-owners/a.owner.retired-${token}`),
  ];
  // Each misses a pattern narrowly: `other.json.7.tmp` has a process number but neither a UUID nor
  // a known state file's name.
  const others = [
    ...inConfig('notes.tmp', 'other.json.7.tmp', 'pending-memories.json.damaged-7'),
    ...inConfig('native-agent/workflow-owners/a.owner'),
    ...inPlans('a.md', 'a.md.tmp', 'a.md.7.tmp', 'a.md.unsent-0123456789ab'),
  ];
  const young = [...inConfig(`token.json.tmp-8-${id}`, 'state.json.8.tmp'), ...inPlans(`0.md.${id}.tmp`)];
  // The limit is 24 hours, so 25 and 23 lie on either side of it.
  leave([...ours, ...others], 25);
  leave(young, 23);

  const { log } = await startEngine();
  await expect.poll(() => log.lines).toContain(`info removed ${ours.length} leftover temporary file(s)`);
  expect(present([...ours, ...others, ...young])).toEqual([...others, ...young]);
});

test('no copy of a sign-in file outlives the sign-out, however young and wherever the file lies', async () => {
  // Set before the engine starts, to put the sign-in file outside the usual folder.
  process.env.VEXTAL_TOKEN_FILE = join(homedir(), 'keys', 'mine');
  const { engine } = await startEngine();
  const copies = leave(
    [`keys/mine.tmp-7-${id}`, `keys/mine.rollback-7-${id}`, ...inConfig(`config.json.tmp-7-${id}`)],
    0,
  );
  // One has another file's name, one lacks the number and UUID, and one is a leftover that holds
  // no sign-in.
  const others = leave([`keys/theirs.tmp-7-${id}`, 'keys/mine.tmp-notes', ...inConfig('state.json.7.tmp')], 0);
  await engine.account.signOut();
  expect(present([...copies, ...others])).toEqual(others);
});
