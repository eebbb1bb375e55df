/*
 * Reads the remote-control settings and switches them for one workspace, through the engine's
 * `remoteControl`. Folder and setting are both checked before the engine is asked to change
 * anything.
 */
import { phoneAccess } from '../../../windows/bridge/areas/projects.ts';
import { requireOnOff, requireWorkspaceRoot } from '../../gate/argument-checks.ts';
import { type Route, routes } from '../../gate/handler.ts';
import { requireEngine, type Shell } from '../../shell.ts';

export function answerPhoneAccess(shell: Shell): Route[] {
  const remoteControl = () => requireEngine(shell).remoteControl;
  return routes(phoneAccess, {
    getRemoteControlSettings: { from: 'manager', run: () => remoteControl().getRemoteControlSettings() },
    setRemoteControlWorkspace: {
      from: 'manager',
      changes: true,
      takes: 2,
      run([root, enabled]) {
        // Has to be a real on/off value, and is judged before the folder.
        const on = requireOnOff(enabled, 'Invalid phone-access setting.');
        return remoteControl().setRemoteControlWorkspace(requireWorkspaceRoot(root), on);
      },
    },
  });
}
