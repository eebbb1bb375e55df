import type { Shell } from '../shell.ts';
import { createWindow } from './create-window.ts';

const SIZE = { width: 460, height: 236 };

/** Opens the quick-capture window, or brings it forward. It stands beside the other windows and replaces none. */
export function openRememberWindow(shell: Shell): Promise<void> {
  return shell.captureOpening.run(async () => {
    const { slots } = shell;
    if (slots.capture) return slots.capture.show();
    const window = await createWindow(shell, 'capture', { bounds: SIZE, minimum: SIZE });
    slots.capture = window;
    window.on('closed', () => slots.vacate(window)).on('page-gone', () => window.destroy());
    try {
      await window.load();
    } catch (error) {
      window.destroy();
      throw error;
    }
    await window.show();
  });
}
