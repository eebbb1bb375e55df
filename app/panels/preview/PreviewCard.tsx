/*
 * Offers to enable the preview or, once a choice waits for a restart, to restart the app. Which of
 * the two the single button does follows from the shared `preview` signal.
 */
import { IconTile } from '../../windows/look/art/IconTile.tsx';
import { Button } from '../../windows/look/controls/Button.tsx';
import { List, Row } from '../../windows/look/layout/List.tsx';
import { PreviewStatus } from './PreviewStatus.tsx';
import { preview, previewBusy, restartForPreview, savePreview } from './preview.ts';

/** Stands above the agents until the preview is on and running. */
export function PreviewCard() {
  const state = preview.value;
  // Undefined, before the first read, shows nothing. Null, after a failed read, still shows the
  // card, with its button disabled. A preview that runs but was switched off needs a restart, so
  // the card returns.
  if (state === undefined || (state?.active && !state.restartRequired)) return null;
  return (
    <List>
      <Row
        lead={<IconTile name="spark" tone="accent" />}
        title="Vextal Agent preview"
        detail="Use a coding agent CLI, direct API, or local model for tasks on this computer."
        actions={
          <Button
            kind="primary"
            disabled={!state}
            busy={previewBusy.value}
            onClick={state?.restartRequired ? restartForPreview : () => savePreview(true)}
          >
            {state?.restartRequired ? 'Restart Tarrowind' : 'Enable preview'}
          </Button>
        }
      >
        <PreviewStatus />
      </Row>
    </List>
  );
}
