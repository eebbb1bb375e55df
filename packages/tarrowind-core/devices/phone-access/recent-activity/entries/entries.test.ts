import { expect, test } from 'vitest';
import { composeTaskDetail } from '../detail.ts';
import { claudeEntries } from './claude.ts';
import { codexEntries } from './codex.ts';
import { cursorEntries } from './cursor.ts';
import { type DetailEntry, isoTime } from './entry.ts';

const ROOT = '/work/shop';
const told = (entries: DetailEntry[]) => entries.map(({ kind, text }) => `${kind}: ${text}`);
const assistant = (...content: object[]) => ({ type: 'assistant', message: { content } });

test.each<[string, object, string]>([
  ['Bash', { command: 'npm\n  test' }, 'Ran npm test'],
  ['BashOutput', {}, 'Ran a command'],
  ['Edit', { file_path: '/work/shop/src/a.ts' }, 'Edited src/a.ts'],
  ['Write', { file_path: '/work/shop-2/secret/b.ts' }, 'Edited b.ts'],
  ['MultiEdit', { file_path: 7 }, 'Edited a file'],
  ['Read', { file_path: './c.ts' }, 'Read c.ts'],
  ['Read', { file_path: ROOT }, 'Read shop'],
  ['Grep', { pattern: 'tide' }, 'Searched for tide'],
  ['Glob', {}, 'Searched the project'],
  ['Agent', { description: 'Look around' }, 'Ran a subagent: Look around'],
  ['Task', {}, 'Ran a subagent'],
  ['WebFetch', { url: 'https://me:secret@docs.example/a?key=1' }, 'Looked up docs.example'],
  ['WebSearch', { url: 'no address', query: 'tides' }, 'Looked up tides'],
  ['constructor', {}, 'Used constructor'],
])("Claude Code's %s with %j", (name, input, text) => {
  expect(told(claudeEntries([assistant({ type: 'tool_use', name, input })], ROOT))).toEqual([`tool: ${text}`]);
});

test("Claude Code's asides, thoughts and tool results give no entry", () => {
  const user = (content: unknown) => ({ type: 'user', message: { content } });
  const records = [
    user(' Go '),
    user('<system-reminder>'),
    user([{ type: 'tool_result', content: 'the contents of a file' }]),
    { ...user('Caveat'), isMeta: true },
    { ...assistant({ type: 'text', text: 'Aside' }), isSidechain: true },
    assistant({ type: 'thinking', text: 'Hm' }, { type: 'text', text: ' Done ' }, { type: 'tool_use', name: ' ' }),
  ];
  expect(told(claudeEntries(records, ROOT))).toEqual(['you: Go', 'agent: Done']);
});

test("Codex's items, with an entry for each changed file", () => {
  const items = [
    {
      type: 'userMessage',
      content: [{ type: 'text', text: 'One ' }, { type: 'image' }, { type: 'text', text: 'Two' }],
    },
    { type: 'reasoning', text: 'Hm' },
    { type: 'fileChange', changes: [{ path: `${ROOT}/a` }, { path: 'b' }, { path: './a' }] },
    { type: 'fileChange', changes: [{}] },
    { type: 'mcpToolCall', tool: 'search' },
    { type: 'webSearch' },
  ];
  const entries = codexEntries([{ items, completedAt: null, startedAt: 86_400 }], ROOT);
  const steps = ['Edited a', 'Edited b', 'Edited a', 'Edited files', 'Used search', 'Used webSearch'];
  expect(told(entries)).toEqual(['you: One\n\nTwo', ...steps.map((step) => `tool: ${step}`)]);
  expect(entries[0]?.at).toBe('1970-01-02T00:00:00.000Z');
  expect(composeTaskDetail({ entries, working: false }, 'full', null, 0).rollup.files).toBe(2);
});

test("Cursor's pieces are joined until something else comes between", () => {
  const piece = (of: string, text: string) => ({ sessionUpdate: `${of}_chunk`, content: { type: 'text', text } });
  const call = (more: object) => ({ sessionUpdate: 'tool_call', ...more });
  const updates = [
    ...[piece('agent_message', 'Hel'), piece('agent_thought', 'Hm'), piece('agent_message', 'lo ')],
    ...[call({ kind: 'read', title: '`Read`' }), call({ kind: 'read', title: 'Find' }), call({})],
    call({ kind: 'execute', title: 'Shell', rawInput: { command: 'ls' } }),
    call({ kind: 'edit', rawInput: { path: `${ROOT}/a` } }),
    piece('user_message', ' '),
  ];
  const steps = ['Used Read', 'Used Find', 'Ran ls', 'Edited a'];
  expect(told(cursorEntries(updates, ROOT))).toEqual(['agent: Hello', ...steps.map((step) => `tool: ${step}`)]);
});

test('a time that cannot be one is null', () => {
  expect([0, -5, 1e20, 'soon', null, true].map(isoTime)).toEqual(Array(6).fill(null));
  expect([1e9, 1e12, '2001-09-09T03:46:40+02:00'].map(isoTime)).toEqual(Array(3).fill('2001-09-09T01:46:40.000Z'));
});

test.each([
  ['compact', 12, 200],
  ['full', 50, 1000],
] as const)('%s sends the last %i entries of %i characters, and counts all', (level, count, length) => {
  const entries = [...Array(60).keys()].map(
    (n): DetailEntry => ({ at: null, kind: 'you', text: `${n}`.padEnd(2000, '.') }),
  );
  const detail = composeTaskDetail({ entries, working: true }, level, null, 0);
  expect(detail.entries).toHaveLength(count);
  expect(detail.entries.at(-1)?.text).toBe('59'.padEnd(length, '.'));
  expect(detail.rollup).toEqual({ turns: 60, files: 0, commands: 0, last_step: null });
});
