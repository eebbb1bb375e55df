/*
 * Checks how the tray's state becomes the icon's colour, its mode and activity, the tooltip and
 * the text beside it. A table goes through the causes of a colour, where a row changes a few
 * fields of a state that is otherwise healthy. A second test covers the mode and the agents'
 * tasks, which do not affect the colour.
 */
import { NEVER_SEEN } from '@tarrowind/shared/app-records/workspaces.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { expect, test } from 'vitest';
import { type TrayState, trayAppearance } from './status.ts';
import { integration, privacy, SIGNED_OUT, status, sync, trayState, workspace } from './testing/records.ts';

/**
 * A complete update record; rows that need another phase or detail spread it and override that
 * field.
 */
const ready = { phase: 'ready', detail: '', availableVersion: '2.0.0' } as const;
/**
 * Written out here and not imported, so a change of the wording in the code makes the rows fail.
 */
const ATTENTION = 'Attention needed';
const SIGN_IN = 'Sign-in or sync attention needed';

// Some rows set two causes at once to fix their order: a failed read and an unknown mode both win
// over an update that is ready to install. Others show what does not count: a hazard in a folder
// never seen, an agent that is not detected, and an update that is merely available. A plugin
// whose installation is null, so unknown, counts as not ready.
test.each<[string, Partial<TrayState>, string, string]>([
  ['all is well', {}, 'green', 'Ready'],
  ['signed out', { status: status({ auth: SIGNED_OUT }) }, 'red', SIGN_IN],
  ['no account yet', { status: status({ auth: { state: 'ok', account_ready: false } }) }, 'red', SIGN_IN],
  ['polling', { status: status({ sync: sync({ mode: 'polling' }) }) }, 'yellow', ATTENTION],
  ['a hazard', { status: status({ workspaces: [workspace({ hazard: 'warn' })] }) }, 'yellow', ATTENTION],
  [
    'a hazard out of sight',
    { status: status({ workspaces: [workspace({ hazard: 'warn', last_seen_at: NEVER_SEEN })] }) },
    'green',
    'Ready',
  ],
  ['a warning', { integrations: [integration({ inspectionWarning: 'Odd.' })] }, 'yellow', ATTENTION],
  ['an unproven plugin', { integrations: [integration({ vextalInstalled: null })] }, 'yellow', ATTENTION],
  ['a disabled plugin', { integrations: [integration({ vextalEnabled: false })] }, 'yellow', ATTENTION],
  ['a conflict', { integrations: [integration({ cursorOwnershipConflict: true })] }, 'yellow', ATTENTION],
  ['an absent agent', { integrations: [integration({ detected: false, vextalInstalled: false })] }, 'green', 'Ready'],
  ['an available update', { appUpdate: { ...ready, phase: 'available' } }, 'green', 'Ready'],
  ['a ready update', { appUpdate: ready }, 'yellow', 'Tarrowind 2.0.0 ready to install'],
  [
    'a bad update',
    { appUpdate: { ...ready, phase: 'verification-failed' } },
    'yellow',
    'Update verification needs attention',
  ],
  [
    'an update for other computers',
    { appUpdate: { ...ready, phase: 'verification-failed', detail: updateFailures.notForThisComputer } },
    'green',
    'Ready',
  ],
  ['a failed read', { statusUnavailable: true, appUpdate: ready }, 'red', 'Status unavailable'],
  ['no mode yet', { isStarting: true, appUpdate: ready }, 'gray', 'Starting'],
  ['no read yet', { status: undefined }, 'red', 'Status unavailable'],
])('colour and tooltip: %s', (_, changes, color, label) => {
  // Compares the whole result, so a cause that changes the colour must leave the mode, the
  // activity and the empty title as they are.
  expect(trayAppearance(trayState(changes))).toEqual({
    color,
    mode: 'normal',
    activity: 'idle',
    toolTip: `Vextal Tarrowind — ${label} · Agents: Idle`,
    title: '',
  });
});

test('the mode and the tasks show in the icon, the tooltip and the title; waiting outranks running', () => {
  const busy = trayState({ privacy: privacy({ until: 'infinity' }), activity: { running: 1, waiting: 2 } });
  // The title shortens what the tooltip spells out: "2 waiting" against "2 waiting for approval".
  // The icon has room for one activity and takes waiting, while both texts give both counts.
  expect(trayAppearance(busy)).toMatchObject({
    mode: 'private',
    activity: 'waiting',
    toolTip: 'Vextal Tarrowind — Ready · Private mode on · Agents: 1 running · 2 waiting for approval',
    title: 'Private · 1 running · 2 waiting',
  });
  const readOnly = privacy({ until: 'infinity', level: 'read_only' });
  // With nobody waiting the activity falls back to working, and the zero leaves no "0 waiting" in
  // the title.
  expect(trayAppearance(trayState({ privacy: readOnly, activity: { running: 3, waiting: 0 } }))).toMatchObject({
    mode: 'read_only',
    activity: 'working',
    title: 'Read-only · 3 running',
  });
});
