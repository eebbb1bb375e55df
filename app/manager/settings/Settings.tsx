/*
 * Lays out the Settings page as one list of rows, with a named slot inside the list and another
 * below it for further content. The rows hold no state: they read shared signals, and their
 * controls run shared actions whose busy flags come back to the same control. Updates and memory
 * have views of their own, so their rows only lead there.
 */
import { IconTile } from '../../windows/look/art/IconTile.tsx';
import { Button } from '../../windows/look/controls/Button.tsx';
import { Switch } from '../../windows/look/controls/Switch.tsx';
import { StatusDot } from '../../windows/look/feedback/Badge.tsx';
import { Heading } from '../../windows/look/layout/Heading.tsx';
import { List, Row } from '../../windows/look/layout/List.tsx';
import { showView } from '../frame/navigation.ts';
import { memoryState } from '../frame/page-state.ts';
import { Slot } from '../frame/sections.tsx';
import { ModeRow } from './private-mode/ModeRow.tsx';
import { ReadFailure } from './ReadFailure.tsx';
import { doneGate, setDoneGate, setStartAtLogin, startsAtLogin, trayProblem } from './settings-state.ts';
import './settings.css';

export function Settings() {
  return (
    <>
      <Heading subtitle="Tarrowind behavior on this computer and across this workspace.">Settings</Heading>
      <div class="settings">
        <List>
          <AppUpdatesRow />
          <Slot name="SettingsEntry" />
          <StartAtLoginRow />
          <ModeRow />
          <DoneGateRow />
          <MemoryRow />
        </List>
      </div>
      <Slot name="SettingsPanel" />
    </>
  );
}

function AppUpdatesRow() {
  return (
    <Row
      lead={<IconTile name="download" />}
      title="App updates"
      detail="Check for Tarrowind releases and choose when to install them."
      actions={<Button onClick={() => showView('updates')}>App updates</Button>}
    />
  );
}

/**
 * The switch shows the signal and not its own last click, so its position follows what the
 * settings state holds. A tray problem is shown whether the switch is on or off.
 */
function StartAtLoginRow() {
  return (
    <Row
      lead={<IconTile name="power" />}
      title="Start at login"
      detail="Keeps automatic agent updates running after you sign in to this computer."
      actions={
        <Switch
          label="Start Tarrowind"
          checked={startsAtLogin.value}
          busy={setStartAtLogin.busy.value}
          onChange={setStartAtLogin.run}
        />
      }
    >
      {trayProblem.value && (
        <div class="setting-state">
          <StatusDot tone="warn">{trayProblem.value}</StatusDot>
        </div>
      )}
    </Row>
  );
}

function DoneGateRow() {
  // The three values are independent: the switch shows the rule to someone who may not change it,
  // and an unreadable setting adds a line with a Refresh link under the row.
  const { enabled, canWrite, unreadable } = doneGate.value;
  return (
    <Row
      lead={<IconTile name="branch" />}
      title="Done means deployed"
      detail="Agents cannot call work complete until it is merged into the repository’s base branch. Workspace owners and admins control this setting."
      actions={
        <Switch
          label="Enforce workspace-wide"
          checked={enabled}
          disabled={!canWrite}
          busy={setDoneGate.busy.value}
          onChange={setDoneGate.run}
        />
      }
    >
      {unreadable && (
        <div class="setting-state">
          <ReadFailure of="this setting" />
        </div>
      )}
    </Row>
  );
}

/**
 * The memory state may have no value yet. The optional access then passes undefined on, which
 * memoryLine words differently from false.
 */
function MemoryRow() {
  return (
    <Row
      lead={<IconTile name="memory" />}
      title="Memory management"
      detail={memoryLine(memoryState.value?.managed)}
      actions={<Button onClick={() => showView('memory')}>Open Memory</Button>}
    />
  );
}

function memoryLine(managed: boolean | undefined): string {
  // Must come before the truth test below, or an unknown state would be reported as Claude Code
  // managing its own memory.
  if (managed === undefined) return 'Open Memory to check the current mode.';
  return managed ? 'Vextal manages memory on this computer.' : 'Claude Code currently manages its own memory.';
}
