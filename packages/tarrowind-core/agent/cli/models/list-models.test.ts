/*
 * Runs listCliModels against small shell scripts that play the part of each CLI, so that the real
 * process handling, parsing and validation are all exercised. Good scripts must give exactly the
 * expected list; broken, endless or silent ones must all end in the same refusal. The last test
 * calls validateCliModels directly, without a process.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { codexScript, scriptedProgram } from '../testing/scripted-program.ts';
import { listCliModels } from './list-models.ts';
import { validateCliModels } from './model-list.ts';

const REFUSED = { code: 'NATIVE_CLI_MODEL' };

/**
 * The long default keeps a slow machine from turning another outcome into a timeout; the test of a
 * hanging CLI passes 50 ms instead.
 */
const list = (provider: Parameters<typeof listCliModels>[0], script: string, timeoutMs = 60_000) =>
  listCliModels(provider, { executable: scriptedProgram(join(homedir(), 'cli'), script), cwd: homedir(), timeoutMs });

const page = (model: string, nextCursor?: string, hidden = false) => ({
  result: { data: [{ model, displayName: model, hidden }], nextCursor },
});

test("Codex's hidden models are left out", async () => {
  const script = codexScript(page('a', 'next', true), page('b'));
  expect(await list('codex', script)).toEqual([{ id: 'b', label: 'b', efforts: [] }]);
});

// The script asks for a permission before it answers, and saves the reply it gets. The efforts
// come out empty although 'low' is listed, because supportsEffort is not true.
test('Claude Code is granted nothing while it is asked', async () => {
  const models = [{ value: 'a', displayName: 'A', supportedEffortLevels: ['low'] }];
  // The eighth field between double quotes is the request's id, which holds only while
  // initializeClaude writes type first and request_id second.
  const script = `read line; id=$(echo "$line" | cut -d'"' -f8)
    echo '{"type":"control_request","request_id":"its"}'; read answer; echo "$answer" > answer
    echo '{"type":"control_response","response":{"request_id":"'$id'","response":${JSON.stringify({ models })}}}'`;
  expect(await list('claude-code', script)).toEqual([{ id: 'a', label: 'A', efforts: [] }]);
  expect(JSON.parse(readFileSync(join(homedir(), 'answer'), 'utf8')).response).toEqual({
    subtype: 'error',
    request_id: 'its',
    error: 'Model catalog only; no permissions granted.',
  });
});

// Ten pages that each name a next one use up the page limit, so 'z' is never asked for. Garbage is
// followed by a sleep so that the refusal must come from the line itself and not from the
// program's end.
test.each([
  ['codex', 'repeats a cursor', codexScript(page('a', 'same'), page('b', 'same'), page('c'))],
  [
    'codex',
    'has an eleventh page',
    codexScript(...Array.from({ length: 10 }, (_, n) => page(`m${n}`, `c${n}`)), page('z')),
  ],
  ['claude-code', 'prints garbage', 'echo garbage; sleep 600'],
  ['claude-code', 'ends without an answer', 'exit 0'],
  ['claude-code', 'prints a line without end', 'cat /dev/zero'],
  ['cursor', 'fails', 'echo "a - A"; exit 1'],
  ['cursor', 'names no model', 'echo "--model - Choose one"'],
] as const)('%s that %s has no list', async (provider, _, script) => {
  await expect(list(provider, script)).rejects.toMatchObject(REFUSED);
});

test('a CLI that hangs has no list', async () => {
  await expect(list('cursor', 'sleep 600', 50)).rejects.toMatchObject(REFUSED);
});

test('a list is rebuilt from what belongs in it, and one bad entry fails it all', () => {
  const sound = { id: 'a', label: 'A', efforts: ['low'] };
  expect(validateCliModels([{ ...sound, efforts: ['low', 'low'], more: 1 }])).toEqual([sound]);
  // Each change spoils an otherwise valid second entry 'b', so the change alone causes the
  // failure; the id 'a' is bad only as a duplicate.
  for (const change of [{ id: 'a' }, { id: '-b' }, { id: undefined }, { label: 'B\n' }, { efforts: ['Low'] }]) {
    expect(() => validateCliModels([sound, { ...sound, id: 'b', ...change }])).toThrow('Refresh the CLI model list');
  }
});
