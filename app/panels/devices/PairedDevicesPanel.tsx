/*
 * Draws the paired devices panel for the chosen project while opening is set, and nothing
 * otherwise. The parts read shared signals from panel-state instead of props, so a change of
 * project or device redraws them. The fieldset around them is disabled while busy is set, which
 * locks every button and field inside it at once.
 */
import { useLayoutEffect, useRef } from 'preact/hooks';
import { useKeptFocus } from '../../manager/frame/kept-focus.ts';
import { Button } from '../../windows/look/controls/Button.tsx';
import { Chooser } from '../../windows/look/controls/Chooser.tsx';
import { Group } from '../../windows/look/layout/Group.tsx';
import { projectEntry } from '../models/folder/project-context.ts';
import { StatusLine } from '../models/folder/StatusLine.tsx';
import { KeySharing } from './keys/KeySharing.tsx';
import { DeviceList } from './pairing/DeviceList.tsx';
import { ThisComputer } from './pairing/ThisComputer.tsx';
import { TrustForm } from './pairing/TrustForm.tsx';
import { act } from './panel/act.ts';
import { busy, canShare, cwd, folders, opening, ownDevice, panelStatus } from './panel/panel-state.ts';
import { chooseProject } from './panel/projects.ts';
import { refresh } from './panel/refresh.ts';
import { RemoteAccess } from './remote-access/RemoteAccess.tsx';
import { WorkflowRoles } from './roles/WorkflowRoles.tsx';
import './devices.css';

export function PairedDevicesPanel() {
  const panel = useRef<HTMLFieldSetElement>(null);
  useKeptFocus(busy.value);
  // Runs when opening changes and not on other redraws, so a refresh does not pull the user back
  // to the top. While the panel is closed the ref is null and both calls are skipped.
  useLayoutEffect(() => {
    // preventScroll leaves the movement to the smooth scroll below; otherwise the focus could jump
    // the page first.
    panel.current?.querySelector('h2')?.focus({ preventScroll: true });
    panel.current?.scrollIntoView({ block: 'start', behavior: 'smooth' });
  }, [opening.value]);
  // Stands after the hooks because they must run in the same order on every render, open or
  // closed.
  if (!opening.value) return null;

  // Undefined until this computer's device is known, which hides project access and key sharing
  // just as an unpaired device does.
  const paired = ownDevice.value?.paired;
  return (
    <fieldset ref={panel} class="devices" disabled={busy.value} aria-disabled={busy.value || undefined}>
      <Group
        title="Paired devices"
        actions={
          <Button icon="refresh" onClick={() => act(refresh)}>
            Refresh devices
          </Button>
        }
      >
        <p class="device-help">
          Approve each device by checking its fingerprint on that device. Shared model keys stay encrypted between
          approved devices.
        </p>
        <Chooser
          label="Project"
          title={cwd.value}
          entries={folders.value.map(projectEntry)}
          value={cwd.value}
          onChange={chooseProject}
        />
        <StatusLine place={panelStatus} />
        <ThisComputer />
        {paired && <ProjectAccess />}
        <DeviceList />
        <TrustForm />
        {paired && canShare.value && <KeySharing />}
      </Group>
    </fieldset>
  );
}

/** The ways in which trusted devices may put this computer to work on the project, a card for each. */
function ProjectAccess() {
  return (
    <>
      <RemoteAccess />
      <WorkflowRoles />
    </>
  );
}
