import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeOnce } from '@tarrowind/shared/testing/make-once.ts';
import { inject } from 'vitest';

const FOLDER = join(import.meta.dirname, '..', '..', 'build', 'altered');

/** `altered-main.ts`, bundled like the real main file. A start from the sources takes three times as long. */
export async function builtAlteredMain(): Promise<string> {
  const done = join(inject('runFolder'), 'altered-main');
  await makeOnce(done, async () => {
    const { buildProgram } = await import('../../scripts/build-app.ts');
    // Always in the same place, where Node finds again what it has compiled.
    await buildProgram('app/testing/altered-main.ts', FOLDER);
    writeFileSync(done, '');
  });
  return join(FOLDER, 'main.js');
}
