import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test, vi } from 'vitest';
import { createIsolatedWorktree } from '../isolated-worktree.ts';
import { repositoryWith } from '../testing/repository.ts';
import { buildCodingTools, type CodingToolsOptions } from './build-tools.ts';
import type { DelegationRules } from './delegate.ts';
import { globMatches } from './search-files.ts';

async function toolsOver(files: Record<string, string>, more: Partial<CodingToolsOptions> = {}) {
  const folder = temporaryFolder();
  const order = { runId: 'run', repository: repositoryWith(folder, files), parentDirectory: join(folder, 'trees') };
  const claim = { complete: vi.fn(async () => {}), release: vi.fn(async () => {}), dispose: vi.fn() };
  const workspace = await createIsolatedWorktree(order);
  // `more` is spread last, so a test can replace any default, such as the permission that is
  // otherwise always granted.
  const options = { workspace, authorize: async () => true, claim: async () => claim, ...more };
  const tools = await buildCodingTools(options);
  // Goes straight to `execute`, so a wrong input has to be caught there and not by an earlier
  // `validate`.
  const use = async (name: string, input: object, runId = 'run') =>
    tools
      .find((tool) => tool.name === name)!
      .execute(input, { runId, operationId: 'operation', signal: new AbortController().signal });
  return { options, tools, use, claim };
}

test('serves only a verified worktree, its own run and exact input', async () => {
  const { options, tools, use } = await toolsOver({ a: '' });
  expect(tools.map(({ name }) => name)).toEqual(['read_file', 'edit_file', 'search_files']);
  // The copied workspace has the same own fields but is another object, and that is enough to be
  // refused.
  const copy = { ...options, workspace: { ...options.workspace } };
  await expect(buildCodingTools(copy)).rejects.toThrow('An isolated native-agent worktree is required.');
  await expect(use('read_file', { path: 'a' }, 'other')).rejects.toThrow('does not belong to this run');
  const input = { path: 'a', more: 1 };
  expect(tools[0]!.validate(input)).toEqual({ success: false, error: expect.stringContaining('strict schema') });
  await expect(use('read_file', input)).rejects.toThrow('Unexpected or missing input fields.');
});

test.each([
  ['src/*.md', 'src/a/b.md', true],
  ['a?b', 'axb', false],
  ['a?b', 'a?b', true],
  ['ab*ba', 'aba', false],
  ['*a*b*', 'ba', false],
  ['*.js', 'a.json', false],
  ['src/**/*.ts', 'src/a.ts', true],
  ['src/**/**/a.ts', 'src/a.ts', true],
  ['src/**/a.ts', 'src/a/b/a.ts', true],
  ['src/**/a.ts', 'src-old/a.ts', false],
  ['**/orders.ts', 'orders.ts', true],
  ['**/orders.ts', 'src/reorders.ts', false],
  ['src/*/a.ts', 'src/a.ts', false],
  [`${'*a'.repeat(120)}*b`, 'a'.repeat(500), false],
  [`${'**/a*/'.repeat(42)}b`, 'a/'.repeat(500), false],
])('glob %#', (glob, path, matches) => {
  expect(globMatches(glob, path)).toBe(matches);
});

test('a search finds lines, and says whenever it stopped early', async () => {
  // There are 51 files, one more than the 50 matches a search gives by default. Each is exactly
  // 2000 bytes, the configured limit, and so is still read.
  const many = Object.fromEntries(Array.from({ length: 51 }, (_, n) => [`many/${n}`, 'x'.repeat(2000)]));
  const files = {
    'z/a.md': `no\na.b ${'x'.repeat(1500)}\naxb\na.b`,
    binary: 'a.b\0',
    large: 'a.b'.repeat(999),
    ...many,
  };
  const { use } = await toolsOver(files, { maxFileBytes: 2000 });
  // The matching line is cut to 1000 characters: 4 for `a.b ` and 996 of the 1500 that follow.
  const first = { path: 'z/a.md', line: 2, text: `a.b ${'x'.repeat(996)}` };
  const search = (input: object) => use('search_files', input);
  expect(await search({ glob: '*.md', text: 'a.b' })).toEqual({
    matches: [first, { path: 'z/a.md', line: 4, text: 'a.b' }],
    truncated: false,
  });
  expect(await search({ glob: '*.md', text: 'a.b', limit: 1 })).toEqual({ matches: [first], truncated: true });
  // A file with a NUL byte is passed over without a word, while one that is too large (999 times 3
  // is 2997 bytes) makes the result count as truncated.
  expect(await search({ glob: 'binary', text: 'a.b' })).toEqual({ matches: [], truncated: false });
  expect(await search({ glob: 'large', text: 'a.b' })).toEqual({ matches: [], truncated: true });
  expect(await search({})).toMatchObject({ matches: { length: 50 }, truncated: true });
  // Ten lines cut to 1000 characters make 10,000, so the search stops well before 50 matches: the
  // amount of text is bounded as well as the number of matches.
  expect(await search({ glob: 'many/*', text: 'x' })).toMatchObject({ matches: { length: 10 }, truncated: true });
});

test('only an allowed program runs, and one that times out keeps its claim', async () => {
  const commands = { allowedExecutables: ['/bin/sleep'], timeoutMs: 1, maxOutputBytes: 100 };
  const { use, claim } = await toolsOver({}, { commands });
  await expect(use('run_command', { executable: '/bin/sh', args: [] })).rejects.toThrow('not in the configured scope');
  await expect(use('run_command', { executable: '/bin/sleep', args: ['600'] })).rejects.toThrow('timed out');
  // The counts cover both calls. The single `dispose` belongs to the command that timed out, so
  // the refused program never got as far as a claim. Without `complete` and `release`, others stay
  // locked out until the lease runs out.
  expect([claim.complete, claim.release, claim.dispose].map(({ mock }) => mock.calls.length)).toEqual([0, 0, 1]);
});

describe('delegation', () => {
  // `status` is what the session reports about its turn, and `changes` replaces single steps of
  // the supervisor. `steps` records the order of the session calls.
  async function delegating(status: string, changes: Partial<DelegationRules['supervisor']> = {}) {
    const steps: string[] = [];
    const ids = { childRunId: 'child', reservationId: 'reservation' };
    const supervisor: DelegationRules['supervisor'] = {
      reserve: async (request) => ({ ...request, ...ids, mode: 'guided_unpriced' }),
      async check() {
        // Throws only once the task is sent, so the grant holds at the start and is withdrawn in
        // the middle of the turn.
        if (status === 'running' && steps.includes('send')) throw new Error('Withdrawn');
      },
      record: async () => ({ ...ids, status: 'recorded_unpriced' }),
      ...changes,
    };
    const codex: DelegationRules['factories']['codex'] = async ({ onEvent }) => ({
      async send() {
        steps.push('send');
        for (const text of ['first', 'second']) onEvent({ text });
      },
      snapshot: () => ({ status }),
      completionOutcome: () => 'completed',
      interrupt: async () => steps.push('interrupt'),
      close: async () => void steps.push('close'),
    });
    const { use, claim } = await toolsOver({}, { delegation: { supervisor, factories: { codex }, maxOutputBytes: 8 } });
    // A failure becomes its text here, so that the steps and the claim can be looked at after it
    // too.
    const result = await use('delegate_to_agent', { provider: 'codex', task: 'Tidy up' }).catch(String);
    return { result, steps, ids, released: claim.release.mock.calls.length };
  }

  test('gives the bounded text and the receipt of a completed task', async () => {
    const { result, steps, ids, released } = await delegating('idle');
    const accounting = { ...ids, costUsd: null, status: 'recorded_unpriced', needsHumanReview: true };
    // The 8 bytes go to the 5 of `first` and 3 of `second`. The newline between them is not
    // counted, which is why the text has 9 characters.
    expect(result).toEqual({ provider: 'codex', text: 'first\nsec', truncated: true, usage: null, accounting });
    expect([steps, released]).toEqual([['send', 'close'], 1]);
  });

  // Without a grant no session is used at all. `interrupt` comes only where the turn is still
  // running, and always before `close`. In each case the claim stays unreleased, as the work may
  // be half done.
  test.each([
    ['no grant', 'idle', { reserve: async () => ({}) }, []],
    ['a withdrawn grant', 'running', {}, ['send', 'interrupt', 'close']],
    ['a failed turn', 'error', {}, ['send', 'close']],
    ['no receipt', 'idle', { record: async () => ({}) }, ['send', 'close']],
  ])('is unconfirmed after %s, and leaves no session open', async (_, status, changes, steps) => {
    const result = expect.stringContaining('Delegation did not finish with a confirmed result.');
    expect(await delegating(status, changes)).toMatchObject({ result, steps, released: 0 });
  });
});
