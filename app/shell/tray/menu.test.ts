/*
 * Checks the tray menu as a whole by turning it into a list of text lines and comparing that with
 * the expected list. The helper builds the menu from a changed state, clicks the enabled entries
 * and writes the recorded action behind the label. One comparison thus covers order, separators,
 * disabled entries and what a click is wired to, without any real action running.
 */
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { expect, test } from 'vitest';
import { buildMenu, type MenuActions } from './menu.ts';
import type { TrayState } from './status.ts';
import { integration, privacy, SIGNED_OUT, status, sync, trayState } from './testing/records.ts';

/**
 * 150 is above the cap of the updates line, and the account id comes back as a part of the address
 * that the line opens.
 */
const updates = { account_id: 'team', unread: 150, checked_at: '' };

/** The menu as lines, each with what a click on it does; disabled ones in brackets. */
function tryMenu(changes: Partial<TrayState>, { modes = false } = {}): string[] {
  // Shared by the recorders, which write it, and the loop below, which reads it after a click.
  let effect = '';
  const record =
    (name: string) =>
    (...values: unknown[]) => {
      effect = ` → ${[name, ...values].join(' ')}`;
    };
  // Answers any property with a recorder of that name, so the test needs no list of actions and a
  // call to a new one shows up in the lines by itself.
  const actions = new Proxy({} as MenuActions, { get: (_, name: string) => record(name) });
  // No time is passed, so the menu uses the real clock. Cases with an end therefore need one far
  // in the future.
  const menu = buildMenu(trayState(changes), actions);
  // With modes set, the entries inside the submenus replace the top level.
  return (modes ? menu.flatMap((item) => (item.type === 'submenu' ? item.items : [])) : menu).map((item) => {
    if (item.type === 'separator') return '-';
    // Returns before the click, so a disabled entry shows no action even if it carries a handler.
    if (item.enabled === false) return `(${item.label})`;
    // Without this reset, an entry whose click does nothing would show the action of the one
    // before it.
    effect = '';
    if (item.type !== 'submenu') item.onClick?.();
    return `${item.type === 'radio' && item.checked ? '• ' : ''}${item.label}${effect}`;
  });
}

// A status is present although the newest read failed, so the full menu appears with a note about
// the failure. The memory-sync record does two things: it adds its own line and turns the entry
// for remembering into a disabled note.
test('with all that a signed-in user can see', () => {
  expect(
    tryMenu({
      status: status({ updates }),
      statusUnavailable: true,
      privacy: privacy({ until: 'infinity', level: 'private' }),
      memorySync: { summary: 'Plans & skills & notes' },
      activity: { running: 1, waiting: 2 },
      integrations: [integration(), integration({ inspectionError: 'Broken.' }), integration({ detected: false })],
      appUpdate: { phase: 'ready', detail: '', availableVersion: '2.0.0' },
      drift: { kind: 'unmanaged-with-archives', dirs: [] },
    }),
  ).toEqual([
    'Open Tarrowind… → openManager',
    'Open Agents / running tasks… → openManager nativeAgents',
    '2 tasks need approval… → openManager activeTask',
    '(Agents: 1 running · 2 waiting for approval)',
    'Open vextal.example → openAddress https://app.vextal.example',
    '-',
    '(Status unavailable)',
    '(Vextal — signed in)',
    'Sync: live · last never → syncNow',
    'Updates: 99+ new… → openAddress https://app.vextal.example/team/updates',
    'Plans and skills and notes → openManager feryl',
    '-',
    '(Remember: not in Vextal Feryl — use Add a note)',
    'Mode: Private',
    'Projects: 1 project linked… → openManager projects',
    'Integrations: 1/2 ready… → openManager integrations',
    'Memory: native memory is on again… → openManager memory',
    'Tarrowind 2.0.0 ready to install… → openManager updates',
    '-',
    'Help and support… → openManager help',
    'Email support@vextal.example… → openAddress mailto:support@vextal.example?subject=Vextal%20Tarrowind%20support',
    '-',
    'Quit Vextal Tarrowind → quit',
  ]);
});

test('signed out, with an update for other computers', () => {
  const signedOut = status({ auth: SIGNED_OUT, sync: sync({ mode: 'off' }), workspaces: [], updates });
  const appUpdate = {
    phase: 'verification-failed',
    detail: updateFailures.notForThisComputer,
    availableVersion: '',
  } as const;
  // Cuts off the five rows before the account rows and the five after the work rows. The unread
  // updates in the status do not appear because the account is not ready, and without a privacy
  // record there is no mode line.
  expect(tryMenu({ status: signedOut, privacy: undefined, integrations: undefined, appUpdate }).slice(5, -5)).toEqual([
    '(Vextal — signed out)',
    '(Sync: off (signed out))',
    '-',
    'Remember something… → openRemember',
    'Projects: none found… → openManager projects',
    'Integrations: checking… → openManager integrations',
    'Sign in… → openOnboarding',
  ]);
});

// The rows about tasks do not depend on the status, so they stay. The note appears here because
// there is no status, whatever the flag for a failed read says.
test('before any status could be read', () => {
  expect(tryMenu({ status: undefined, activity: { running: 1, waiting: 0 } })).toEqual([
    'Open Tarrowind… → openManager',
    'Open Agents / running tasks… → openManager nativeAgents',
    'Open working task… → openManager activeTask',
    '(Agents: 1 running)',
    '(Status unavailable)',
    'Quit Vextal Tarrowind → quit',
  ]);
});

test('the modes: a click on the current one changes nothing, even when it has an end', () => {
  // The end is timed on purpose: a click on the current mode that did call the action would turn
  // this end into "forever".
  const readOnly = privacy({ until: '2999-01-01T00:00:00Z', level: 'read_only' });
  expect(tryMenu({ privacy: readOnly }, { modes: true })).toEqual([
    'Normal → setPrivateMode off read_only',
    '• Read-only',
    'Private → setPrivateMode forever private',
    '-',
    'Read-only for 1 hour → setPrivateMode 1h read_only',
    'Read-only for the rest of today → setPrivateMode end_of_day read_only',
    'Private for 1 hour → setPrivateMode 1h private',
    'Private for the rest of today → setPrivateMode end_of_day private',
  ]);
});

// With no end set the mode is off, so its radio is disabled. When it is on, the radio stays
// enabled and checked, though the timed entries are still disabled.
test.each([
  [null, '(Private · set by your admin)'],
  ['infinity', '• Private · set by your admin'],
])('where private mode is not allowed and its end is %s', (until, radio) => {
  const lines = tryMenu({ privacy: privacy({ allowed: false, until }) }, { modes: true });
  // The space after "Private" picks its radio with the longer label and the two timed entries.
  // Lines with an arrow are left out, so an entry that could still turn the mode on would be
  // missing from the result.
  expect(lines.filter((line) => line.includes('Private ') && !line.includes('→'))).toEqual([
    radio,
    '(Private for 1 hour)',
    '(Private for the rest of today)',
  ]);
});
