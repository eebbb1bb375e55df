import fs, { closeSync, fstatSync, openSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { basename } from 'node:path';
import { onTestFinished, vi } from 'vitest';

// Also under a test's own clock.
const { setInterval, clearInterval } = globalThis;

/**
 * For the rest of this test, folders are watched as on Windows: nothing tells that one was moved away, and once it was
 * deleted, an event with its whole path is repeated until the watch is closed. Modules that are imported from now on
 * take the system for Windows.
 */
export function watchAsOnWindows(): void {
  const { watch } = fs;
  const asOnWindows = (folder: string, options: fs.WatchOptions, listener: fs.WatchListener<string>) => {
    // As on Windows, the folder is held, and with it the count of its links.
    const held = openSync(folder, 'r');
    const watcher = watch(folder, { ...options, encoding: 'utf8' }, (kind, name) => {
      if (name !== basename(folder)) listener(kind, name);
    });
    const timer = setInterval(() => {
      if (fstatSync(held).nlink === 0) listener('rename', `\\\\?\\${folder}`);
    }, 1).unref();
    return watcher.once('close', () => {
      clearInterval(timer);
      closeSync(held);
    });
  };
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  vi.resetModules();
  vi.spyOn(fs, 'watch').mockImplementation(asOnWindows as never);
  syncBuiltinESMExports();
  onTestFinished(() => {
    fs.watch = watch;
    syncBuiltinESMExports();
  });
}
