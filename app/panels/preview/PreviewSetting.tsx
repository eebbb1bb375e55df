/*
 * Draws the settings row whose switch saves the preview choice, with a restart button below it
 * while the choice differs from what is running. It shares its signals with the card above the
 * agents, so a change made in one place shows in the other.
 */
import { IconTile } from '../../windows/look/art/IconTile.tsx';
import { Button } from '../../windows/look/controls/Button.tsx';
import { Switch } from '../../windows/look/controls/Switch.tsx';
import { Row } from '../../windows/look/layout/List.tsx';
import { PreviewStatus } from './PreviewStatus.tsx';
import { preview, previewBusy, restartForPreview, savePreview } from './preview.ts';

export function PreviewSetting() {
  const state = preview.value;
  // Only the unread state hides the row. Null passes and gives a switch that is off and disabled.
  if (state === undefined) return null;
  return (
    <Row
      lead={<IconTile name="spark" />}
      title="Vextal Agent preview"
      detail="Run tasks on this computer using a coding agent or model connection. To control tasks from a browser or phone, review each project’s access in Paired devices below."
      actions={
        <Switch
          label="Enable preview"
          checked={state?.enabled ?? false}
          disabled={!state}
          busy={previewBusy.value}
          onChange={savePreview}
        />
      }
    >
      <PreviewStatus />
      {state?.restartRequired && (
        <div class="setting-state">
          <Button size="small" busy={previewBusy.value} onClick={restartForPreview}>
            Restart Tarrowind
          </Button>
        </div>
      )}
    </Row>
  );
}
