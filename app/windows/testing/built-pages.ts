import { basename, join, resolve } from 'node:path';
import { makeOnce } from '@tarrowind/shared/testing/make-once.ts';
import { inject } from 'vitest';

/**
 * The folder in which these pages stand built. Each is built at its first use in a test run, so a broken page fails
 * only the tests that show it.
 *
 * @param pages files of `app/pages` such as "manager.html", or whole paths of a test's own pages
 */
export async function builtPages(...pages: string[]): Promise<string> {
  const folder = join(inject('runFolder'), 'pages');
  for (const page of pages) {
    await makeOnce(join(folder, basename(page)), async () => {
      const { buildPage } = await import('../../../scripts/build-pages.ts');
      await buildPage(resolve(import.meta.dirname, '../../pages', page), folder);
    });
  }
  return folder;
}
