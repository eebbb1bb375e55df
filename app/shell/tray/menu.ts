/*
 * Turns one snapshot of the tray's state into a menu made of plain data, with labels taken from
 * the text functions and clicks forwarded to the given actions. Three helpers supply groups of
 * rows, in which a row whose condition fails is false or undefined, and a last filter drops those.
 * Nothing is kept between calls, so labels, ages and check marks hold for the moment of building
 * and a changed state needs a new menu.
 */
import type { MenuItem } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type {
  CaptureMode,
  PrivateModeDuration,
  PrivateModeLevel,
  PrivateModeState,
} from '@tarrowind/shared/app-records/private-mode.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import { isAccountReady } from '../../windows/bridge/records/account.ts';
import { MODE_NAMES, modeShown } from '../../windows/bridge/records/active-private-mode.ts';
import type { ManagerView } from '../../windows/bridge/records/navigation.ts';
import {
  accountLine,
  activeTaskLine,
  appUpdateLine,
  driftLine,
  integrationsLine,
  memorySyncLine,
  modeLine,
  projectsLine,
  signInLine,
  syncLine,
  updatesLine,
} from './menu-texts.ts';
import { agentsLine, STATUS_UNAVAILABLE, type TrayState } from './status.ts';

/** What the tray asks of the shell. Each reports its own failure. */
export interface TrayActions {
  openOnboarding(): void;
  openManager(view?: ManagerView): void;
  openRemember(): void;
  /** Has the open manager read the mode anew. */
  refreshMode(): void;
  quit(): void;
}

/** All that a click in the menu can do. */
export interface MenuActions extends TrayActions {
  openAddress(address: string): void;
  syncNow(): void;
  /**
   * With the duration "off", the level names the mode that is being left.
   */
  setPrivateMode(duration: PrivateModeDuration, level: PrivateModeLevel): void;
}

/** An item, or nothing where its condition does not hold. */
type Row = MenuItem | false | undefined;

const { webAppUrl, siteName, supportAddress, supportMailUrl } = buildSettings;
const SEPARATOR: MenuItem = { type: 'separator' };

/** The tray's menu. As long as no status could be read, it only opens the app and quits it. */
export function buildMenu(state: TrayState, actions: MenuActions, now = Date.now()): MenuItem[] {
  const { status } = state;
  const quit = item('Quit Vextal Tarrowind', () => actions.quit());
  // From here on the status is known to exist, which is why the account and work rows take it as a
  // parameter of its own instead of reading it from the state again.
  if (!status) return shown(...openingRows(state, actions), note(STATUS_UNAVAILABLE), quit);
  return shown(
    ...openingRows(state, actions),
    item(`Open ${siteName}`, () => actions.openAddress(webAppUrl)),
    SEPARATOR,
    ...accountRows(state, status, actions, now),
    SEPARATOR,
    ...workRows(state, status, actions, now),
    SEPARATOR,
    viewItem('Help and support…', 'help', actions),
    item(`Email ${supportAddress}…`, () => actions.openAddress(supportMailUrl)),
    SEPARATOR,
    quit,
  );
}

/**
 * These rows need no status, so both forms of the menu begin with them. With no task running or
 * waiting, the active-task line is undefined and its row drops out.
 */
function openingRows({ activity }: TrayState, actions: MenuActions): Row[] {
  return [
    item('Open Tarrowind…', () => actions.openManager()),
    viewItem('Open Agents / running tasks…', 'nativeAgents', actions),
    viewItem(activeTaskLine(activity), 'activeTask', actions),
    note(agentsLine(activity)),
  ];
}

function accountRows(state: TrayState, status: DaemonStatus, actions: MenuActions, now: number): Row[] {
  // Decides two rows: syncing on request is disabled while the account is not ready, and the
  // updates row is absent.
  const ready = isAccountReady(status);
  const { updates } = status;
  // Takes the id as an argument, so the handler keeps the one this menu was built from. Encoding
  // holds it within one path segment, so an id such as "a/b" does not add a level to the address.
  const openUpdates = (accountId: string) => () =>
    actions.openAddress(`${webAppUrl}/${encodeURIComponent(accountId)}/updates`);
  return [
    state.statusUnavailable && note(STATUS_UNAVAILABLE),
    note(accountLine(status)),
    item(syncLine(status, now), () => actions.syncNow(), ready),
    ready && updates && item(updatesLine(updates.unread), openUpdates(updates.account_id)),
    state.memorySync && viewItem(memorySyncLine(state.memorySync.summary), 'feryl', actions),
  ];
}

/**
 * The mode submenu needs a signed-in privacy record. The last row appears exactly when the account
 * is not ready, the opposite of the condition for the updates row.
 */
function workRows(state: TrayState, status: DaemonStatus, actions: MenuActions, now: number): Row[] {
  const { memorySync, privacy, integrations, drift, appUpdate } = state;
  return [
    memorySync
      ? note('Remember: not in Vextal Feryl — use Add a note')
      : item('Remember something…', () => actions.openRemember()),
    privacy?.signedIn && { type: 'submenu', label: modeLine(privacy, now), items: modeItems(privacy, actions) },
    viewItem(projectsLine(status.workspaces), 'projects', actions),
    viewItem(integrationsLine(integrations), 'integrations', actions),
    drift && viewItem(driftLine(drift), 'memory', actions),
    viewItem(appUpdateLine(appUpdate), 'updates', actions),
    !isAccountReady(status) && item(signInLine(status), () => actions.openOnboarding()),
  ];
}

function modeItems(privacy: PrivateModeState, actions: MenuActions): MenuItem[] {
  const { allowed } = privacy;
  // Both the check marks and switchTo use this value, so what a click does always matches the mode
  // that the menu shows as current.
  const current = modeShown(privacy);
  const switchTo = (mode: CaptureMode) => {
    // Choosing the current mode must do nothing. Otherwise a click on Read-only while it runs for
    // an hour would replace that end with "forever".
    if (mode === current) return;
    // Picking a mode by its radio sets it without an end; the timed entries below call the action
    // themselves. Going back to normal passes the mode being left, so from Read-only the call is
    // "off" with "read_only". The second check also narrows the type to a level that the action
    // accepts.
    if (mode !== 'normal') actions.setPrivateMode('forever', mode);
    else if (current !== 'normal') actions.setPrivateMode('off', current);
  };
  // The defaults suit a mode that is freely available; the private one overrides both where it is
  // not allowed.
  const radio = (mode: CaptureMode, label = MODE_NAMES[mode], enabled = true): MenuItem => ({
    type: 'radio',
    label,
    checked: mode === current,
    enabled,
    onClick: () => switchTo(mode),
  });
  // Where private mode is not allowed, its radio is enabled just while that mode is on, so the
  // current choice is not greyed out. Its timed entries stay disabled even then, as they depend on
  // the permission alone.
  return [
    radio('normal'),
    radio('read_only'),
    allowed ? radio('private') : radio('private', 'Private · set by your admin', current === 'private'),
    SEPARATOR,
    item('Read-only for 1 hour', () => actions.setPrivateMode('1h', 'read_only')),
    item('Read-only for the rest of today', () => actions.setPrivateMode('end_of_day', 'read_only')),
    item('Private for 1 hour', () => actions.setPrivateMode('1h', 'private'), allowed),
    item('Private for the rest of today', () => actions.setPrivateMode('end_of_day', 'private'), allowed),
  ];
}

/**
 * A disabled item keeps its handler, so the flag alone tells that it cannot be clicked.
 */
function item(label: string, onClick: () => void, enabled = true): MenuItem {
  return { label, enabled, onClick };
}

/** Opens the manager at a view. Without a label there is no item. */
function viewItem(label: string | undefined, view: ManagerView, actions: MenuActions): Row {
  // Gives false when there is no label, which lets callers pass a text function's result straight
  // in and leave the dropping to shown.
  return label !== undefined && item(label, () => actions.openManager(view));
}

/**
 * A line that informs and has no handler.
 */
function note(label: string): MenuItem {
  return { label, enabled: false };
}

function shown(...rows: Row[]): MenuItem[] {
  // Rows are objects, while a failed condition leaves false or undefined, so the type test keeps
  // exactly the rows.
  return rows.filter((row) => typeof row === 'object');
}
