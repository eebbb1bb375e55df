import type { DesktopPlatform } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { failureText } from '@tarrowind/shared/errors.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';

/** Tells the log and the user, and ends the process. An engine is not stopped: the next start recovers its lease. */
export async function reportStartupFailure(
  failure: unknown,
  openLog: () => Logger,
  { dialogs, application }: Pick<DesktopPlatform, 'dialogs' | 'application'>,
): Promise<void> {
  let text = failureText(failure).trimEnd();
  try {
    const log = openLog();
    await log.settled();
    log.fatal(`startup failed: ${text}`);
    text += `\n\nDetails were written to:\n${log.file}`;
  } catch {
    // The log may be the very thing that failed.
  }
  await dialogs.showError('Vextal Tarrowind could not start', text);
  application.exit(1);
}
