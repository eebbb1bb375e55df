import { existsSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeOnce } from '@tarrowind/shared/testing/make-once.ts';
import { inject } from 'vitest';

const FOLDER = join(import.meta.dirname, '..', '..', 'build', 'altered');

/** Debian's Chromium without a frame around each page, which starts for half the CPU time. */
const WINDOWLESS_BROWSER = '/usr/lib/chromium/chromium-headless-shell';

/**
 * `altered-main.ts`, bundled like the real main file. A start from the sources takes three times as long. Beside it lies
 * the browser that it uses in place of the computer's own.
 */
export async function builtAlteredMain(): Promise<string> {
  const done = join(inject('runFolder'), 'altered-main');
  await makeOnce(done, async () => {
    const { buildProgram } = await import('../../scripts/build-app.ts');
    // Always in the same place, where Node finds again what it has compiled.
    await buildProgram('app/testing/altered-main.ts', FOLDER);
    const browser = join(FOLDER, 'chromium');
    rmSync(browser, { force: true });
    if (existsSync(WINDOWLESS_BROWSER)) symlinkSync(WINDOWLESS_BROWSER, browser);
    writeFileSync(done, '');
  });
  return join(FOLDER, 'main.js');
}
