/*
 * Shows on top of the page that a private or read-only mode is on, with a button to end it. It
 * weighs the last reading of the mode against a failed attempt to turn it off, and the order of
 * the checks decides which one is told.
 */
import { modeShown } from '../../../windows/bridge/records/active-private-mode.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Notice } from '../../frame/notices/Notice.tsx';
import { MODE_LOOKS } from './mode-look.ts';
import { bannerErrors, privateMode, turnOff } from './mode-state.ts';
import { bannerText } from './mode-texts.ts';

export function ModeBanner() {
  const { state } = privateMode.value;
  // Undefined while no reading exists, which is kept apart from a confirmed "normal".
  const mode = state && modeShown(state);
  const failure = bannerErrors.text.value;
  const button = (
    <Button size="small" busy={turnOff.busy.value} onClick={turnOff.run}>
      Turn off for default account
    </Button>
  );

  if (mode === 'normal') return null;
  // Also when the mode cannot be read any more: a banner that vanished would say that it was turned off.
  if (failure) {
    return (
      <Notice tone="danger" role="alert" actions={button}>
        Couldn’t switch back to normal. {failure}
      </Notice>
    );
  }
  // Nothing is known and nothing has failed, as before the first read, so no claim is made.
  if (!mode) return null;
  return (
    <Notice {...MODE_LOOKS[mode]} role="status" actions={button}>
      {bannerText(state)}
    </Notice>
  );
}
