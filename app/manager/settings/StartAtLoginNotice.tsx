/*
 * Shows a warning while startAtLoginNudge holds one, with a button that switches start at login on
 * again and one that dismisses the notice.
 */
import { Button, IconButton } from '../../windows/look/controls/Button.tsx';
import { Notice } from '../frame/notices/Notice.tsx';
import { dismissNudge, setStartAtLogin, startAtLoginNudge } from './settings-state.ts';

/** Tells that the system has turned start at login off against the user's choice. */
export function StartAtLoginNotice() {
  // The object read here is also the one handed to dismissNudge, so the dismissal concerns the
  // notice that the user saw.
  const nudge = startAtLoginNudge.value;
  if (!nudge) return null;
  const buttons = (
    <>
      <Button size="small" busy={setStartAtLogin.busy.value} onClick={() => setStartAtLogin.run(true)}>
        Turn back on
      </Button>
      <IconButton icon="close" size="small" label="Dismiss start-at-login notice" onClick={() => dismissNudge(nudge)} />
    </>
  );
  return (
    <Notice tone="warn" role="status" actions={buttons}>
      {nudge.message}
    </Notice>
  );
}
