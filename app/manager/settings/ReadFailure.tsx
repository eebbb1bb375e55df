import { Button } from '../../windows/look/controls/Button.tsx';
import { StatusDot } from '../../windows/look/feedback/Badge.tsx';
import { reloadSettings } from './settings-state.ts';

/** Says why a control is inactive, with the way out beside it. */
export function ReadFailure({ children }: { children: string }) {
  return (
    <p class="cluster">
      <StatusDot tone="warn">{children}</StatusDot>
      <Button kind="link" busy={reloadSettings.busy.value} onClick={reloadSettings.run}>
        Refresh
      </Button>
    </p>
  );
}
