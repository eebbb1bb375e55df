import { join } from 'node:path';
import { createDesktop, type DesktopOptions } from '../create-desktop.ts';
import type { DesktopPlatform, DesktopWindow, WindowOptions } from '../desktop-platform.ts';

export const SAMPLE_BOUNDS = { x: 40, y: 60, width: 800, height: 600 };
export const SAMPLE_BRIDGE = {
  name: 'sample',
  members: { ready: 'call', ask: 'call', onNews: 'listen', drafts: { ask: 'call', onFlush: 'reply' } },
} as const;

/** A desktop with the sample pages: "one.html", "two.html" and "three.html", which call `ready` and nothing else. */
export function sampleDesktop(options: Partial<DesktopOptions> = {}): DesktopPlatform {
  const folder = import.meta.dirname;
  const facts = { packaged: false, version: '1.0.0', resources: folder, executable: join(folder, 'launcher') };
  return createDesktop({ ...facts, pages: join(folder, 'pages'), log: () => {}, ...options });
}

/** Opens a sample page and resolves when it has called `ready`. The window is not shown. */
export async function openSample(
  desktop: DesktopPlatform,
  page: string,
  onRequest: WindowOptions['onRequest'] = () => {},
): Promise<DesktopWindow> {
  const ready = Promise.withResolvers<void>();
  const window = await desktop.windows.open({
    page,
    bounds: SAMPLE_BOUNDS,
    bridge: SAMPLE_BRIDGE,
    onRequest: (member, values, sender) => (member === 'ready' ? ready.resolve() : onRequest(member, values, sender)),
  });
  await Promise.all([window.load(), ready.promise]);
  return window;
}
