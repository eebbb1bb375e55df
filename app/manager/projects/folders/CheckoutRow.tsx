/*
 * Draws one checkout inside a folder's card: its title, state and path, and the buttons that apply
 * to it. The words come from the texts module and the phone button's state from phoneAccessOf,
 * while clicks run the actions bound to this checkout's path. Forgetting and unpinning hand their
 * question to the action, which asks before it changes anything.
 */
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Badge } from '../../../windows/look/feedback/Badge.tsx';
import { remoteControlSettings } from '../load-projects.ts';
import type { Checkout } from '../model/checkout.ts';
import { folderActionsOf } from './actions.ts';
import { phoneAccessOf } from './phone-access.ts';
import { checkoutState, checkoutTitle, forgetQuestion, localPinQuestion } from './texts.ts';

export function CheckoutRow({ checkout }: { checkout: Checkout }) {
  const { label, tone, sentence } = checkoutState(checkout);
  const { forget, removePin, setPhoneAccess } = folderActionsOf(checkout.canonical_root);
  // Undefined means that phone access is not offered here, and the button is left out. A blocked
  // checkout still gets one, but it is disabled only while access is off, so that access can
  // always be withdrawn.
  const phone = phoneAccessOf(checkout, remoteControlSettings.value);
  // The reason for a block takes the place of the general hint, both in the tooltip and in the
  // description read by screen readers.
  const phoneHint =
    phone?.blocked ?? 'Allow supported coding-agent tasks from your Vextal phone app in this exact folder.';
  return (
    <li class="item-text">
      <div class="cluster">
        <strong>{checkoutTitle(checkout)}</strong>
        <Badge tone={tone}>{label}</Badge>
      </div>
      <p class="caption">
        <code>{checkout.canonical_root}</code>
      </p>
      <p class="caption selectable">{sentence}</p>
      <div class="cluster checkout-actions">
        {checkout.missing && (
          <Button size="small" busy={forget.busy.value} onClick={() => forget.run(forgetQuestion(checkout))}>
            Forget
          </Button>
        )}
        {phone && (
          <Button
            size="small"
            kind={phone.on ? 'primary' : 'secondary'}
            aria-pressed={phone.on}
            disabled={!phone.on && phone.blocked !== undefined}
            title={phoneHint}
            aria-description={`${checkout.canonical_root}. ${phoneHint}`}
            busy={setPhoneAccess.busy.value}
            onClick={() => setPhoneAccess.run(!phone.on)}
          >
            {phone.on ? 'Phone access on' : 'Allow phone access'}
          </Button>
        )}
        {checkout.local_remove_root && (
          <Button size="small" busy={removePin.busy.value} onClick={() => removePin.run(localPinQuestion(checkout))}>
            Remove local pin
          </Button>
        )}
        {phone?.blocked && <p class="caption">{phone.blocked}</p>}
      </div>
    </li>
  );
}
