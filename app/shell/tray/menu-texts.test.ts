/*
 * Pins the wording of the tray menu's lines by calling the functions that make them directly,
 * without building a menu. The records come from shared helpers, and a case overrides just the
 * fields it is about. Lines that depend on time take a fixed moment instead of the clock, so the
 * limits between units can be hit exactly.
 */
import { NEVER_SEEN } from '@tarrowind/shared/app-records/workspaces.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { expect, test } from 'vitest';
import { accountLine, driftLine, modeLine, projectsLine, signInLine, syncLine, updatesLine } from './menu-texts.ts';
import { privacy, SIGNED_OUT, status, sync, workspace } from './testing/records.ts';

/**
 * Noon in local time, not UTC, because the end of a mode is compared by local calendar day. That
 * leaves room on both sides of midnight in whatever zone the tests run.
 */
const NOON = new Date(2030, 0, 1, 12).getTime();

// The last case differs from the first just by its error, which outranks the signed-out state in
// both lines.
test.each([
  [SIGNED_OUT, 'Vextal — signed out', 'Sign in…'],
  [{ state: 'reauth-required', account_ready: true }, 'Vextal — signed out', 'Sign in…'],
  [{ state: 'ok', account_ready: false }, 'Vextal — account setup required', 'Finish account setup…'],
  [{ ...SIGNED_OUT, error: signInFailures.unconfirmed }, 'Vextal — setup needs attention', 'Finish account setup…'],
] as const)('an account that is not ready: %o', (auth, ...lines) => {
  expect([accountLine(status({ auth })), signInLine(status({ auth }))]).toEqual(lines);
});

// The values sit on the limits. 90 s is 1.5 min and rounds to 2, while 3599 s is still under an
// hour and rounds up to 60 min. A time ahead of the clock counts as just now.
test.each([
  [-5, 'just now'],
  [89, 'just now'],
  [90, '2 min ago'],
  [3599, '60 min ago'],
  [3600, '1 h ago'],
  [86_399, '24 h ago'],
  [1.5 * 86_400, '2 d ago'],
])('a sync %i seconds ago is "%s"', (seconds, age) => {
  const last_delta_at = new Date(NOON - seconds * 1000).toISOString();
  expect(syncLine(status({ sync: sync({ mode: 'polling', last_delta_at }) }), NOON)).toBe(
    `Sync: polling · last ${age}`,
  );
});

test('a sync without a realtime feed is not called signed out', () => {
  expect(syncLine(status({ sync: sync({ mode: 'off' }) }), NOON)).toBe('Sync: polling · last never');
});

// Two folders of one project count once. A folder never seen is left out, so its missing project
// asks for no review.
test.each([
  [[], 'none found'],
  [[workspace({ project_id: null })], 'setup needed'],
  [[workspace(), workspace()], '1 project linked'],
  [[workspace(), workspace({ project_id: null })], '1 project linked · review needed'],
  [[workspace(), workspace({ project_id: null, last_seen_at: NEVER_SEEN })], '1 project linked'],
  [[workspace(), workspace({ project_id: 'blog', hazard: 'block' })], '2 projects linked · review needed'],
])('projects, case %#', (workspaces, text) => {
  expect(projectsLine(workspaces)).toBe(`Projects: ${text}…`);
});

test('counts', () => {
  // map also passes the index, which updatesLine ignores because it takes one parameter.
  expect([0, 99, 100].map(updatesLine)).toEqual(['Updates…', 'Updates: 99 new…', 'Updates: 99+ new…']);
  expect(driftLine({ kind: 'managed-with-live-memory', dirs: ['a', 'b'] })).toBe('Memory: 2 projects not ingested…');
});

test('the end of a mode names the weekday unless it is today', () => {
  const until = (end: Date) => modeLine(privacy({ until: end.toISOString(), level: 'read_only' }), NOON);
  const weekday = new Date(2030, 0, 2).toLocaleDateString(undefined, { weekday: 'short' });
  // The locale decides between a 12-hour and a 24-hour clock, so both 11 and 23 pass.
  expect(until(new Date(2030, 0, 1, 23, 5))).toMatch(/^Mode: Read-only until (11|23)\D05/);
  // Midnight is just twelve hours after NOON but already another date, so the weekday appears.
  expect(until(new Date(2030, 0, 2))).toContain(`Mode: Read-only until ${weekday} `);
});
