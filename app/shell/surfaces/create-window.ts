import type { DesktopWindow, WindowOptions } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { bridgeTree, requestReader } from '../../windows/bridge/wiring.ts';
import type { Shell } from '../shell.ts';
import { WINDOW_KINDS, type WindowKind } from './surface.ts';

/** A hidden window whose bridge leads to the shell's handlers. Its page is not loaded yet. */
export function createWindow(
  shell: Shell,
  kind: WindowKind,
  frame: Pick<WindowOptions, 'bounds' | 'minimum'>,
): Promise<DesktopWindow> {
  const { page, global, contract } = WINDOW_KINDS[kind];
  const read = requestReader(contract);
  return shell.desktop.windows.open({
    ...frame,
    page,
    bridge: { name: global, members: bridgeTree(contract) },
    onRequest: (member, values, sender) =>
      shell.requests.answer({ ...read(member, values), passed: values.length, sender }),
  });
}
