/*
 * Shows a banner in Connections while the app update has failed, is available or is ready, with a
 * button that leads to the updates view. It follows the shared snapshot signal.
 */
import { updateNeedsAttention } from '../../windows/bridge/records/app-updates.ts';
import { Button } from '../../windows/look/controls/Button.tsx';
import { Banner } from '../../windows/look/feedback/Banner.tsx';
import { showView } from '../frame/navigation.ts';
import { appUpdateSnapshot } from '../frame/page-state.ts';

/** For Connections, whose "Check for updates" also checks the app. */
export function UpdateNote() {
  const update = appUpdateSnapshot.value;
  const failed = updateNeedsAttention(update);
  // Without a snapshot neither phase matches. A failure is checked first and also decides the tone
  // and the wording below.
  if (!failed && update?.phase !== 'available' && update?.phase !== 'ready') return null;
  const view = (
    <Button size="small" onClick={() => showView('updates')}>
      View
    </Button>
  );
  return (
    <Banner tone={failed ? 'warn' : 'info'} icon={failed ? 'warn' : 'download'} role="status" actions={view}>
      {failed ? 'Tarrowind update needs attention.' : 'A Tarrowind app update is available.'}
    </Banner>
  );
}
