/*
 * Draws the Settings row that shows the capture mode and changes it through a list. The value
 * comes from the privateMode signal and a choice goes to chooseInSettings, so the list shows what
 * was read back and not what was clicked. The line below explains the mode and also describes the
 * list to screen readers. Because a choice acts at once, a key handler keeps a closed list from
 * changing its value.
 */
import type { PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import { useId } from 'preact/hooks';
import { MODE_NAMES, modeShown } from '../../../windows/bridge/records/active-private-mode.ts';
import { IconTile } from '../../../windows/look/art/IconTile.tsx';
import { Select } from '../../../windows/look/controls/Select.tsx';
import { StatusDot } from '../../../windows/look/feedback/Badge.tsx';
import { Row } from '../../../windows/look/layout/List.tsx';
import { ReadFailure } from '../ReadFailure.tsx';
import { MODE_LOOKS } from './mode-look.ts';
import { chooseInSettings, privateMode } from './mode-state.ts';
import { choicesOf, copyLine, type ModeChoice, offersPrivate, shownChoice } from './mode-texts.ts';

const TITLE = 'Private and read-only mode — default login account';

export function ModeRow() {
  const lineId = useId();
  const { state, unreadable } = privateMode.value;
  const mode = modeShown(state);
  // Normal mode has no look of its own, so the icon falls back to a muted lock and the line is
  // shown without a dot.
  const look = mode === 'normal' ? undefined : MODE_LOOKS[mode];
  const line = state && copyLine(state);
  // Without a reading the value is empty, which selects the placeholder entry, and the list is
  // disabled. It is also disabled when the user is signed out. Once a reading arrives the
  // placeholder is gone, so it cannot be chosen as a mode.
  return (
    <Row
      lead={<IconTile name={look?.icon ?? 'lock'} tone={look?.tone ?? 'muted'} />}
      title={TITLE}
      detail="These controls apply to your default login account across devices. Vextal Agent also checks the selected project's account; the stricter setting applies. Turning a mode on can stop running tasks. Synced plans and memories are sent after Private mode."
      actions={
        <Select
          class="mode-list"
          aria-label={TITLE}
          aria-describedby={lineId}
          value={state ? shownChoice(state) : ''}
          disabled={!state?.signedIn}
          busy={chooseInSettings.busy.value}
          onChange={(choice) => chooseInSettings.run(choice as ModeChoice)}
          onKeyDown={passEntriesOnlyWhenOpen}
        >
          {/* "Off" would claim what is not known. */}
          {!state && <option value="">{unreadable ? 'Not confirmed' : 'Checking…'}</option>}
          <option value="off">Off</option>
          <Choices level="read_only" offered />
          <Choices level="private" offered={!state || offersPrivate(state)} />
        </Select>
      }
    >
      <div id={lineId} class="setting-state muted" aria-live="polite">
        {unreadable && <ReadFailure of="private mode" />}
        {look ? <StatusDot tone={look.tone}>{line}</StatusDot> : line}
      </div>
    </Row>
  );
}

/**
 * Hiding takes the group out of sight, and disabling makes its entries impossible to choose, so
 * both follow the same flag.
 */
function Choices({ level, offered }: { level: PrivateModeLevel; offered: boolean }) {
  return (
    <optgroup label={MODE_NAMES[level]} hidden={!offered} disabled={!offered}>
      {choicesOf(level).map(({ value, label }) => (
        <option key={value} value={value}>
          {label}
        </option>
      ))}
    </optgroup>
  );
}

/** On a closed list, keys choose each entry that they pass, and here a choice acts at once. So they open it instead. */
function passEntriesOnlyWhenOpen(event: KeyboardEvent & { currentTarget: HTMLSelectElement }): void {
  const { key, currentTarget: list } = event;
  // Shortcuts such as Control and minus contain a single character too and would otherwise open
  // the list.
  if (event.ctrlKey || event.metaKey || event.altKey) return;
  if (list.matches(':open')) {
    // It would choose in the middle of "Private until".
    if (key === ' ') event.preventDefault();
  } else if (/^(Arrow|Page|Home|End)/.test(key)) {
    // Stops the browser from stepping to the next entry, which would put a mode on. The pattern
    // covers the arrows, Page Up and Page Down, Home and End, while Tab, Enter and Escape match
    // neither pattern and keep their usual effect.
    event.preventDefault();
    list.showPicker();
  } else if (/^\S$/u.test(key)) {
    // The open list gets the letter too. Chromium 134's would not, and then find "Read-only" for "pri".
    if (CSS.supports('appearance', 'base-select')) list.showPicker();
    else event.preventDefault();
  }
}
