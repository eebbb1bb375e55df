/*
 * Follows session and project activity through buildResumePacket into the text of
 * renderResumePacket, and checks when hasResumePacket finds the result worth showing. The
 * remaining tests pin the limits on lists and blockers, and the two text helpers that clip a value
 * and cut a section out of a session note.
 */
import { expect, it } from 'vitest';
import {
  buildResumePacket,
  clipResumeText,
  hasResumePacket,
  markdownSection,
  type ResumePacketInput,
  renderResumePacket,
} from './resume-packet.ts';

const note = (title: string, body = '') => ({ title, body });

it('tells the work under way', () => {
  // The open item wins over the merged one listed before it and also supplies the branch. The
  // repeated a.ts is listed once, edits without same_user count as those of other sessions, and
  // the fourth decision is dropped.
  const packet = buildResumePacket({
    projectName: ' Shop ',
    agentKind: 'codex',
    sessionWorking: [note('', '- updated_at: 2026-03-01\n## Current task\nShip it\n## Latest exchange\nOne\nTwo')],
    workInFlight: [
      { state: 'merged', number: 1, title: 'Old' },
      { state: 'open', number: 2, title: 'Cart', head_ref: 'cart' },
    ],
    recentFileEdits: [
      { path: 'a.ts', same_user: true },
      { path: 'b.ts', minutes_ago: 2.5 },
      { path: 'a.ts', same_user: true },
      { path: 'c.ts' },
    ],
    decisions: ['A', 'B', 'C', 'D'].map((title) => note(title)),
    editConflicts: [{ path: 'a.ts', role: 'owner', reason: 'held' }],
    deployInProgress: [{ session_short: 's1', minutes_ago: 0 }],
    collisionWarnings: [{ component: 'web', guidance: 'wait' }, { guidance: 'ask' }],
    openThreads: [note('Call back')],
    activeComponent: 'web',
  });
  expect(renderResumePacket(packet)).toBe(`## CURRENT WORK — resume here
# Assembled from session + project activity, NOT semantic rank. This is
# what was in flight; the sections below are supporting context.

project: Shop
objective: Ship it
active_feature: #2 Cart
branch: cart
owner_or_agent: codex
relevant_files:
  - a.ts
recent_changes (other sessions):
  - b.ts (2.5m ago)
  - c.ts
recent_decisions:
  - A
  - B
  - C
blockers:
  - edit conflict on a.ts (owner) — held
  - deploy in progress by s1 (0m ago) — hold deploys
  - collision in web — wait
  - ask
next_action: Call back
last_checkpoint: 2026-03-01
status:
  One
  Two
# sources: session_working, work_in_flight, recent_file_edits, decisions, blockers, open_threads
`);
});

// Decisions and the edits of others do not count by themselves, nor does a note with an empty
// body. A merged item does, since it is the fallback when none is open.
it.each<[ResumePacketInput, boolean]>([
  [{ sessionWorking: [note('Empty')] }, false],
  [{ decisions: [note('A')], recentFileEdits: [{ path: 'theirs.ts' }] }, false],
  [{ openThreads: [note('Call back')] }, true],
  [{ activeComponent: 'web' }, true],
  [{ workInFlight: [{ state: 'merged', number: 1, title: 'Old' }] }, true],
])('finds %j worth showing: %s', (input, worth) => expect(hasResumePacket(buildResumePacket(input))).toBe(worth));

it('bounds its lists and blockers', () => {
  // Ten edits are the user's own and ten are not, so both lists exceed their limits of 8 and 5.
  const packet = buildResumePacket({
    recentFileEdits: Array.from({ length: 20 }, (_, index) => ({ path: `${index}.ts`, same_user: index < 10 })),
    collisionWarnings: Array.from({ length: 6 }, () => ({ guidance: 'x'.repeat(201) })),
  });
  expect([packet.relevantFiles.length, packet.recentChanges.length]).toEqual([8, 5]);
  // Guidance without a component is the whole blocker: 201 characters become 199 and the ellipsis,
  // 200 in all.
  expect(packet.blockers).toEqual(Array(5).fill(`${'x'.repeat(199)}…`));
});

it('clips neither behind a space nor inside a character', () => {
  expect(clipResumeText('x'.repeat(400))).toHaveLength(400);
  // The first four characters are "abc " and the space is trimmed before the ellipsis is added.
  expect(clipResumeText('abc def', 5)).toBe('abc…');
  // Four units would end in the middle of the first emoji, so that emoji is left out entirely.
  expect(clipResumeText('abc😀😀', 5)).toBe('abc…');
});

it('reads a section from its second-level heading to the next', () => {
  // Indentation, case and a carriage return do not hide the heading, and a third-level heading
  // stays part of the section.
  expect(markdownSection('  ## CURRENT task \r\nA\n### B\n## C', 'Current task')).toBe('A\n### B');
  expect(markdownSection('### Current task\nA', 'Current task')).toBeUndefined();
});
