import { join } from 'node:path';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { DesktopWindow, MessageBoxQuestion, Rectangle } from '../desktop-platform.ts';
import type { BrowserHost } from '../windows/browser-host.ts';
import { isOnWayland } from '../windows/browser-process.ts';
import { centred } from '../windows/screens.ts';

/** An origin of its own: the page that caused a question shares nothing with the page that asks it. */
const SITE = { origin: 'https://tarrowind-dialog.invalid', folder: join(import.meta.dirname, 'page') };
const BRIDGE = { name: 'messageBox', members: { question: 'call', show: 'call', answer: 'call' } } as const;
const WIDTH = 480;
const MAX_HEIGHT = 640;

/** The boxes that wait for an answer. */
const shownBoxes = new Set<DesktopWindow>();

/** A box is not modal and can get behind other windows, where the close or quit that it holds up would seem to hang. */
export function raiseMessageBoxes(): void {
  for (const box of shownBoxes) void box.show();
}

/** Asks in a small window of its own over the owner, and resolves to the index of the chosen button. */
export async function showMessageBox(
  host: BrowserHost,
  owner: DesktopWindow | undefined,
  question: MessageBoxQuestion,
): Promise<number> {
  const answer = Promise.withResolvers<number>();
  const cancel = () => answer.resolve(0);
  const box: DesktopWindow = await host.open(SITE, {
    page: 'message-box.html',
    bounds: { width: WIDTH, height: MAX_HEIGHT },
    bridge: BRIDGE,
    async onRequest(member, [value]) {
      // On Wayland no window can wait out of sight.
      if (member === 'question') return { ...question, isInSight: isOnWayland() };
      if (member === 'answer') return answer.resolve(Number(value));
      await box.setBounds(placeOver(owner, Number(value), host));
      if (box.isAlive()) shownBoxes.add(box);
      return box.show();
    },
  });
  box.on('closed', () => shownBoxes.delete(box));
  box
    .on('closed', cancel)
    .on('page-gone', () => answer.reject(new Failure(UNEXPLAINED, 'The question could not be shown.')));
  box.load().catch(answer.reject);
  owner?.on('closed', cancel).on('close-requested', raiseMessageBoxes);
  if (owner?.isDestroyed()) cancel();
  try {
    return await answer.promise;
  } finally {
    owner?.off('closed', cancel).off('close-requested', raiseMessageBoxes);
    box.destroy();
  }
}

/** In the middle of the owner, or of its display when it fills that, and always within the work area. */
function placeOver(owner: DesktopWindow | undefined, height: number, { screens }: BrowserHost): Rectangle {
  const anchor = owner?.normalBounds() ?? screens.primary().workArea;
  const middle = centred({ width: 0, height: 0 }, anchor);
  const { workArea } = screens.displays().find(({ bounds }) => contains(bounds, middle)) ?? screens.primary();
  const size = { width: WIDTH, height: Math.min(height, MAX_HEIGHT, workArea.height) };
  const { x, y } = centred(size, owner?.state() === 'normal' ? anchor : workArea);
  return {
    x: Math.max(workArea.x, Math.min(x, workArea.x + workArea.width - size.width)),
    y: Math.max(workArea.y, Math.min(y, workArea.y + workArea.height - size.height)),
    ...size,
  };
}

function contains(area: Rectangle, { x, y }: Rectangle): boolean {
  return x >= area.x && x < area.x + area.width && y >= area.y && y < area.y + area.height;
}
