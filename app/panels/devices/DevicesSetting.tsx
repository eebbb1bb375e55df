/*
 * Draws the settings row that opens the paired devices panel, or nothing while offered is false.
 * Without a project folder in cwd the button is disabled and the row says why. panelStatus shows
 * here only while the panel is closed, because the open panel has a line for it too.
 */
import { IconTile } from '../../windows/look/art/IconTile.tsx';
import { Button } from '../../windows/look/controls/Button.tsx';
import { Row } from '../../windows/look/layout/List.tsx';
import { StatusLine } from '../models/folder/StatusLine.tsx';
import { cwd, offered, opening, panelStatus } from './panel/panel-state.ts';
import { openPanel } from './panel/projects.ts';
import './devices.css';

export function DevicesSetting() {
  if (!offered.value) return null;
  return (
    <Row
      lead={<IconTile name="computer" />}
      title="Paired devices"
      detail="Approve your devices and share model access securely."
      actions={
        <Button disabled={!cwd.value} onClick={openPanel}>
          Manage devices
        </Button>
      }
    >
      {!cwd.value && <p class="row-detail">Link a project folder first.</p>}
      {/* Why the panel would not open cannot be told inside it. */}
      {!opening.value && (
        <div class="devices-setting-failure">
          <StatusLine place={panelStatus} />
        </div>
      )}
    </Row>
  );
}
