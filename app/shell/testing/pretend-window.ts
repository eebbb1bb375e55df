import type { DesktopWindow } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { requestReader } from '../../windows/bridge/wiring.ts';
import type { Shell } from '../shell.ts';
import { WINDOW_KINDS, type WindowKind } from '../surfaces/surface.ts';

/**
 * Fills a slot without starting a browser, for tests of what a request does rather than of its window. Returns the
 * function that asks in that window's name; a refusal is answered as `{ refused: sentence }`.
 */
export function pretendWindow({ desktop, slots, requests }: Shell, kind: WindowKind) {
  const { page, contract } = WINDOW_KINDS[kind];
  const address = desktop.windows.pageAddress(page);
  const window = {
    id: kind,
    address: () => address,
    isAlive: () => true,
    isDestroyed: () => false,
    push(_member: string) {},
  } as DesktopWindow;
  if (kind === 'capture') slots.capture = window;
  else slots.occupy({ surface: kind, window });

  const sender = { windowId: window.id, address, mainFrame: true };
  return (member: string, ...values: unknown[]): Promise<unknown> =>
    requests
      .answer({ ...requestReader(contract)(member, values), passed: values.length, sender })
      .catch((error: Error) => ({ refused: error.message }));
}
