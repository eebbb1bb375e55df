import { Button } from '../../windows/look/controls/Button.tsx';
import { StatusDot } from '../../windows/look/feedback/Badge.tsx';
import { reloadSettings } from './settings-state.ts';

/** Says why a control is inactive, with the way out in the sentence. */
export function ReadFailure({ of }: { of: string }) {
  return (
    <StatusDot tone="warn">
      <span>
        Could not read {of}. Try{' '}
        <Button kind="link" busy={reloadSettings.busy.value} onClick={reloadSettings.run}>
          Refresh
        </Button>
        .
      </span>
    </StatusDot>
  );
}
