/*
 * Checks how the files in which Claude Code keeps its conversations become entries in a list of
 * tasks. The table test hands parsed records straight to transcriptState with a fixed clock, so it
 * touches no disk. The other tests write real transcripts through ownChats and look at them by way
 * of readTranscriptRecords, locateTranscript or a whole pass. Where a test writes twice, the order
 * of writes and set times matters, because size and modification time decide what is read again
 * and which copy counts.
 */
import { appendFileSync, copyFileSync, mkdirSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { locateTranscript, readTranscriptRecords } from '../claude/transcript-files.ts';
import { transcriptState } from '../claude/transcript-state.ts';
import { ownChats } from '../testing/own-chats.ts';

/**
 * Times in the records are judged against this one: 11:00 on the same day is an hour back and
 * counts, while midnight on 3 March is 36 hours ahead and does not.
 */
const NOW = Date.parse('2026-03-01T12:00:00Z');
const user = (content: unknown, more = {}) => ({ type: 'user', message: { content }, ...more });
const reply = (texts: string[], stop_reason = 'end_turn', more = {}) => ({
  type: 'assistant',
  message: { content: texts.map((text) => ({ type: 'text', text })), stop_reason },
  ...more,
});
const summary = { type: 'summary', summary: 'Summed up' };
const aiTitle = { type: 'ai-title', aiTitle: 'By the model', sessionId: 'one' };
/**
 * The session is a parameter because a title counts only when it names the session of the file,
 * here "one" from one.jsonl.
 */
const custom = (sessionId: string) => ({ type: 'custom-title', customTitle: 'By hand', sessionId });

// The wave takes two UTF-16 units, so 199 letters and the wave make 201. A cut at 200 would split
// the pair, so the title keeps the 199 letters.
test.each<[string, Record<string, unknown>[], object]>([
  ['a title by hand comes first', [custom('one'), aiTitle, summary, user('Hi')], { title: 'By hand' }],
  ["another session's title does not count", [custom('two'), aiTitle, summary], { title: 'By the model' }],
  ['a summary alone is no conversation', [summary], { title: 'Summed up', conversational: false }],
  [
    'what Claude Code put in is no title',
    [user('Caveat', { isMeta: true }), user('<command-name>'), user([{ type: 'text', text: ' Mine ' }]), user('Next')],
    { title: 'Mine' },
  ],
  ['a title ends on a whole character', [user(`${'x'.repeat(199)}🌊`)], { title: 'x'.repeat(199) }],
  [
    'a tool call leaves the last reply standing',
    [reply(['One', 'Two']), reply([], 'tool_use')],
    { latestMessage: 'One\n\nTwo', finished: false },
  ],
  [
    'a side chain counts for nothing',
    [reply(['Main']), reply(['Side'], 'tool_use', { isSidechain: true, cwd: '/side' })],
    { latestMessage: 'Main', finished: true, cwd: undefined },
  ],
  ['a long reply is cut', [reply(['x'.repeat(9000)])], { latestMessage: 'x'.repeat(8000) }],
  [
    'a time far ahead is not believed',
    ['2026-03-01T11:00:00Z', '2026-03-03T00:00:00Z', 'soon'].map((timestamp) => user('Hi', { timestamp })),
    { lastTimestamp: NOW - 3_600_000 },
  ],
  ['the folder is the one it is filed under', [{ cwd: '/first' }, { cwd: '/work/a.b' }], { cwd: '/work/a.b' }],
  ['or else the first', [{ cwd: 'relative' }, { cwd: '/first' }, { cwd: '/last' }], { cwd: '/first' }],
])('%s', (_, records, expected) => {
  // The folder name is /work/a.b with its slashes and its dot turned into dashes. That is why
  // /work/a.b wins over an earlier /first, while /first wins over /last when neither matches.
  const file = { path: '/projects/-work-a-b/one.jsonl', size: 0, mtimeMs: NOW };
  expect(transcriptState(file, records, NOW)).toMatchObject(expected);
});

test('of a long transcript only the whole lines of head and tail are read', async () => {
  const { agents, cwd } = ownChats();
  const { transcript: path } = agents['claude-code'].ownChat({ cwd });
  // Each line has 1,000 bytes, and any end of one is a record too.
  const lines = Array.from({ length: 2000 }, (_, n) => `${JSON.stringify({ n }).padStart(999)}\n`);
  // This entry still fills 1,000 bytes, so the places of the others do not shift. It holds two
  // lines: one is no JSON, the other is JSON but an array, and neither may come out as a record.
  lines[1] = '{broken\n[1]'.padEnd(999).concat('\n');
  writeFileSync(path, lines.join(''));
  const numbers = (await readTranscriptRecords({ path, size: 2_000_000, mtimeMs: 0 })).map(({ n }) => n);
  // Numbers 0 to 64 and 1476 to 1999 stay, without 1. The padding stands in front, so the cut-off
  // end of a line would still parse and has to be dropped for its place, not for a parse error.
  expect(numbers).toEqual([...lines.keys()].filter((n) => n !== 1 && (n < 65 || n >= 2000 - 524)));
});

test('sessions of programs and sub-agents, links and older copies are not listed', async () => {
  const { agents, cwd, pass } = ownChats();
  const claude = agents['claude-code'];
  appendFileSync(claude.ownChat({ cwd }).transcript, '{"entrypoint":"sdk-ts"}\n');
  claude.ownChat({ cwd, id: 'agent-12345678' });
  claude.ownChat({ cwd, id: 'no session' });
  const { id, transcript } = claude.ownChat({ cwd });
  // Followed, the link would show the same conversation a second time.
  symlinkSync(transcript, join(dirname(transcript), 'linked.jsonl'));
  const copy = claude.home.path('projects', '-before', `${id}.jsonl`);
  mkdirSync(dirname(copy));
  copyFileSync(transcript, copy);
  appendFileSync(transcript, `${JSON.stringify(reply(['Newer']))}\n`);
  // Set last, since copying gives the copy a fresh time. Ten minutes older, it has to lose to the
  // transcript with the same id.
  utimesSync(copy, Date.now() / 1000 - 600, Date.now() / 1000 - 600);

  // An array must match in length too, so this one entry also proves that the others were left
  // out.
  expect(await pass()).toMatchObject([{ latest_message: 'Newer' }]);
  expect(await locateTranscript(id)).toMatchObject({ path: transcript });
  // The path leads to a copy that exists, so only a check of the id itself can turn it down.
  expect(await locateTranscript(`../-before/${id}`)).toBeUndefined();
});

test('a transcript is read again only when it has changed, and stops working by itself', async () => {
  const { agents, cwd, pass } = ownChats();
  const { transcript } = agents['claude-code'].ownChat({ cwd });
  const second = Math.floor(Date.now() / 1000);
  const write = (title: string, at: number) => {
    writeFileSync(transcript, JSON.stringify(user(title, { cwd })));
    utimesSync(transcript, at, at);
  };
  write('First', second);
  expect(await pass(0)).toMatchObject([{ title: 'First', status: 'working' }]);
  // Both titles have five letters, so size and time equal those of the first write. The pass
  // therefore still shows the old title, and the status turns idle without the file being read
  // again.
  write('Other', second);
  expect(await pass(120_000)).toMatchObject([{ title: 'First', status: 'idle' }]);
  // One second more is enough to have the same content read.
  write('Other', second + 1);
  expect(await pass()).toMatchObject([{ title: 'Other', activity_at: statSync(transcript).mtime.toISOString() }]);
});
