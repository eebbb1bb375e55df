import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { onTestFinished } from 'vitest';
import type { DesktopOptions } from '../create-desktop.ts';
import type { DesktopPlatform } from '../desktop-platform.ts';
import { DesktopDriver } from './desktop-driver.ts';
import { sampleDesktop } from './sample-desktop.ts';

/** A real desktop in test mode inside the test's own process, gone when the test has finished. */
export function drivenDesktop(options?: Partial<DesktopOptions>): { desktop: DesktopPlatform; driver: DesktopDriver } {
  const driver = new DesktopDriver(temporaryFolder());
  Object.assign(process.env, driver.env);
  const desktop = sampleDesktop(options);
  onTestFinished(() => desktop.dispose());
  return { desktop, driver };
}
