/*
 * Offers the three capture modes as a segmented control, with the current one taken from the
 * privateMode signal. A click goes to chooseOnHome, which asks for a mode without an end, and the
 * selection moves once the mode has been read back.
 */
import type { CaptureMode } from '@tarrowind/shared/app-records/private-mode.ts';
import { MODE_NAMES, modeShown } from '../../../windows/bridge/records/active-private-mode.ts';
import { type Segment, Segmented } from '../../../windows/look/controls/Segmented.tsx';
import { MODE_LOOKS } from './mode-look.ts';
import { chooseOnHome, privateMode } from './mode-state.ts';
import { offersPrivate } from './mode-texts.ts';

/** The quick way to change the mode, in Home's header. Timed choices are in Settings and the tray. */
export function ModeSegment() {
  const { state } = privateMode.value;
  // Covers both a missing reading and a signed-out user, so the control never shows a mode that is
  // not known.
  if (!state?.signedIn) return null;
  return (
    <>
      <span class="caption">Default login account</span>
      <Segmented
        label="Capture mode for your default login account"
        options={segments(offersPrivate(state))}
        value={modeShown(state)}
        busy={chooseOnHome.busy.value}
        onChange={chooseOnHome.run}
      />
    </>
  );
}

/**
 * Private stays visible when it is not on offer, but disabled and with the reason as its title.
 * The other two are always enabled, so a mode that is on can be ended from here. The tones are
 * those of MODE_LOOKS, which the banner shares.
 */
function segments(privateOffered: boolean): Segment<CaptureMode>[] {
  return [
    { value: 'normal', label: MODE_NAMES.normal, title: 'Sessions are captured normally.' },
    {
      value: 'read_only',
      label: MODE_NAMES.read_only,
      tone: MODE_LOOKS.read_only.tone,
      title: 'Can stop running tasks. The team sees the work, but nothing changes team memory.',
    },
    {
      value: 'private',
      label: MODE_NAMES.private,
      tone: MODE_LOOKS.private.tone,
      disabled: !privateOffered,
      title: privateOffered
        ? 'Stops running tasks. Agents still get Vextal context, but nothing from your sessions is saved. Synced plans and memories are sent later.'
        : 'Set by your admin. Your workspace limits who can use private mode.',
    },
  ];
}
