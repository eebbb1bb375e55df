/*
 * Shows the form that turns remote control of the shown project on or off. The checkbox edits
 * `remoteTicked`, a draft, while the status line reads `remoteEnabled`, the state last reported by
 * the host. Submitting calls `saveRemoteAccess`, which sends the draft and takes over the host's
 * answer, so until then the box and the line may differ.
 */
import { forThisComputer } from '../../../windows/copy/this-computer.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Choice } from '../../../windows/look/controls/Choice.tsx';
import { StatusDot } from '../../../windows/look/feedback/Badge.tsx';
import { PanelForm } from '../panel/PanelForm.tsx';
import { remoteEnabled, remoteTicked } from './remote-state.ts';
import { saveRemoteAccess } from './save-remote-access.ts';

export function RemoteAccess() {
  const enabled = remoteEnabled.value;
  // Null means not yet read, whereas false is shown as off. Leaving the form out keeps an unread
  // state from being displayed or saved.
  if (enabled === null) return null;
  return (
    <PanelForm
      title="Control this project remotely"
      help={forThisComputer(
        'Trusted devices on your account can start tasks, change agent settings, read task output and answer approvals for this project. Provider sign-in and macOS permissions must be set up here first. Disabling access blocks new remote commands; running tasks continue and can be stopped here.',
      )}
      onSubmit={saveRemoteAccess}
    >
      <Choice
        label="Allow trusted devices to control this project"
        checked={remoteTicked.value}
        onChange={(ticked) => (remoteTicked.value = ticked)}
      />
      <div class="cluster remote-state">
        <Button type="submit">Save remote access</Button>
        <p role="status">
          <StatusDot tone={enabled ? 'ok' : 'muted'}>
            {enabled
              ? 'Enabled for this project. Open Paired devices on the web to control tasks.'
              : 'Remote tasks are off for this project.'}
          </StatusDot>
        </p>
      </div>
    </PanelForm>
  );
}
