/*
 * Lists the devices, each with an icon, a line on its standing and the buttons which that standing
 * permits. standingOf reduces three flags of a record to one value, LOOKS gives that value its
 * wording and colour, and DeviceRow chooses the buttons by it. Reviewing a device opens the
 * approval form through the trusting signal, while revoking asks first and then reads the list
 * again.
 */
import type { DeviceRecord } from '@tarrowind/core/devices/requests/table.ts';
import { IconTile } from '../../../windows/look/art/IconTile.tsx';
import type { IconName } from '../../../windows/look/art/icon-paths.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { List, Row } from '../../../windows/look/layout/List.tsx';
import type { Tone } from '../../../windows/look/tone.ts';
import { devices } from '../panel/panel-state.ts';
import { reviewDevice, revokeDevice } from './actions.ts';

type Standing = 'revoked' | 'self' | 'trusted' | 'unapproved';

const LOOKS: Record<Standing, { detail: string; icon: IconName; tone: Tone }> = {
  revoked: { detail: 'Access revoked', icon: 'close', tone: 'muted' },
  self: { detail: 'This computer · paired for encrypted exchanges', icon: 'computer', tone: 'accent' },
  trusted: { detail: 'Trusted for encrypted exchanges · connection status not reported', icon: 'lock', tone: 'ok' },
  unapproved: { detail: 'Needs fingerprint approval · connection status not reported', icon: 'warn', tone: 'warn' },
};

/**
 * The order of the tests decides where several flags are set. A record that is both revoked and
 * trusted counts as 'revoked'. This computer counts as 'self' even with trusted false, so it is
 * not offered for review.
 */
function standingOf({ revoked, isSelf, trusted }: DeviceRecord): Standing {
  if (revoked) return 'revoked';
  if (isSelf) return 'self';
  return trusted ? 'trusted' : 'unapproved';
}

export function DeviceList() {
  if (devices.value.length === 0) return null;
  return (
    <List label="Devices">
      {devices.value.map((device) => (
        <DeviceRow key={device.deviceId} device={device} />
      ))}
    </List>
  );
}

/** The form that reviews a device hands the focus back to this button. */
export const reviewButtonId = (deviceId: string) => `review-${deviceId}`;

function DeviceRow({ device }: { device: DeviceRecord }) {
  const standing = standingOf(device);
  const { detail, icon, tone } = LOOKS[standing];
  // Review is offered only for an unapproved device. Revoking is offered for each standing except
  // 'revoked', so this computer can be revoked here too.
  const actions = (
    <>
      {standing === 'unapproved' && (
        <Button
          id={reviewButtonId(device.deviceId)}
          aria-description={device.label}
          onClick={() => reviewDevice(device)}
        >
          Review device
        </Button>
      )}
      <Button kind="quiet" aria-description={device.label} onClick={() => revokeDevice(device)}>
        Revoke device access
      </Button>
    </>
  );
  return (
    <Row
      lead={<IconTile name={icon} tone={tone} />}
      title={device.label}
      detail={detail}
      actions={standing !== 'revoked' && actions}
    />
  );
}
