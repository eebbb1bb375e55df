/*
 * Feeds hook and server reports to a fresh registry and checks the state it derives for a host.
 * The clock is faked, so the limits on age are tested to the millisecond. The cases go from
 * refused reports, through the state that a mix of reports yields, to expiry and to a registry
 * with no room left.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { deadPid } from '../engine/instance/testing/dead-pid.ts';
import { PluginRuntimeRegistry } from './plugin-runtime.ts';

const NOW = Date.parse('2026-03-01T12:00:00Z');
const at = (offsetMs: number) => new Date(NOW + offsetMs).toISOString();

const hook = (changes: object = {}) => ({
  host: 'codex',
  plugin_version: '2.0.0',
  instance_id: 'instance-0000001',
  source: 'hook',
  event: 'activity',
  ...changes,
});
/**
 * Uses the test's own process id, because a server whose process has ended is refused.
 */
const server = (changes: object = {}) => hook({ source: 'mcp', pid: process.pid, started_at: at(0), ...changes });
/**
 * Pads to 16 characters, as an id that is too short is refused: 7 becomes fifteen zeros and a 7.
 */
const numbered = (n: number) => String(n).padStart(16, '0');
const older = { plugin_version: '1.0.0', instance_id: 'instance-0000002' };

let registry: PluginRuntimeRegistry;
beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  registry = new PluginRuntimeRegistry();
});

// The prefix `1.0.0-` has 6 characters, so 91 more make 97. A start six seconds ahead is refused,
// while the next table shows five seconds accepted.
test.each<[string, unknown]>([
  ['no object', null],
  ['an unknown host', hook({ host: 'emacs' })],
  ['a version with a leading zero', hook({ plugin_version: '01.0.0' })],
  ['a version of 97 characters', hook({ plugin_version: `1.0.0-${'a'.repeat(91)}` })],
  ['a short instance id', hook({ instance_id: 'short' })],
  ['a hook with a process', hook({ pid: process.pid })],
  ['a server without its start', server({ started_at: undefined })],
  ['a server that starts in six seconds', server({ started_at: at(6000) })],
  ['a server that has ended', server({ pid: deadPid() })],
])('refuses %s', (_, report) => {
  expect(registry.report(report)).toBe(false);
});

// The sessions' versions decide here: with an old server and a current hook the state is `older`,
// not `active`.
test.each<[string, object[]]>([
  ['not_observed', [hook(older), server({ host: 'cursor' })]],
  ['not_observed', [server(), server({ event: 'end' })]],
  ['hooks_only', [hook()]],
  ['connected', [hook(), server({ started_at: at(5000) })]],
  ['active', [server(), hook()]],
  ['older', [server(older), hook()]],
  ['mixed', [server(), server(older), hook()]],
])('reads as %s', (state, reports) => {
  for (const report of reports) expect(registry.report(report)).toBe(true);
  expect(registry.status('codex', '2.0.0').state).toBe(state);
});

test('an instance never changes its version, not even to end', () => {
  registry.report(server());
  // The refused end leaves the session connected under its first version.
  expect(registry.report(server({ plugin_version: '3.0.0', event: 'end' }))).toBe(false);
  expect(registry.status('codex', null)).toEqual({
    state: 'older',
    connected_versions: ['2.0.0'],
    hook_versions: [],
    observed_instances: 1,
    last_observed_at: at(0),
  });
});

// A session counts up to and including 45 seconds after its report, while a hook lasts longer and
// alone gives `hooks_only`. At -1 the clock has gone back, and reports from the future do not
// count.
test.each([
  [45_000, 'active'],
  [45_001, 'hooks_only'],
  [300_001, 'not_observed'],
  [-1, 'not_observed'],
])('after %i ms without a report the state is %s', (elapsed, state) => {
  registry.report(server());
  registry.report(hook());
  vi.setSystemTime(NOW + elapsed);
  expect(registry.status('codex', '2.0.0').state).toBe(state);
});

test('hundreds of hooks keep no session out, and leave it known what each agent runs', () => {
  const run = (n: number, changes?: object) => hook({ instance_id: numbered(n), ...changes });
  for (const report of [server(older), hook(older), run(0), run(1), run(2)]) registry.report(report);
  vi.setSystemTime(NOW + 40_000);
  registry.report(run(1));
  // The old server's report is now 41 seconds old, still within its 45, so it must remain
  // connected despite the 600 hooks that follow.
  vi.setSystemTime(NOW + 41_000);
  for (let n = 0; n < 600; n++) expect(registry.report(run(n, { host: 'cursor' }))).toBe(true);
  expect(registry.status('cursor', '2.0.0').state).toBe('hooks_only');
  expect(registry.status('codex', '2.0.0')).toEqual({
    state: 'older',
    connected_versions: ['1.0.0'],
    hook_versions: ['1.0.0', '2.0.0'],
    observed_instances: 1,
    last_observed_at: at(40_000),
  });
});

test('a registry full of servers refuses new ones and admits for five minutes that it does not know', () => {
  const session = (n: number) => server({ instance_id: numbered(n) });
  // Fills all 512 places, so the next new session is turned away. Only its own host is then marked
  // `incomplete`.
  for (let n = 0; n < 512; n++) registry.report(session(n));
  expect(registry.report(session(512))).toBe(false);
  expect(registry.status('codex', '2.0.0')).toMatchObject({ state: 'not_observed', incomplete: true });
  expect(registry.status('cursor', '2.0.0')).not.toHaveProperty('incomplete');

  vi.setSystemTime(NOW + 1000);
  // A session already held can still report while the registry is full.
  expect(registry.report(session(0))).toBe(true);
  // The sessions that last reported at the start have now passed five minutes, which leaves room
  // for the one refused before.
  vi.setSystemTime(NOW + 300_001);
  expect(registry.report(session(512))).toBe(true);
  expect(registry.status('codex', '2.0.0').state).toBe('connected');
});
