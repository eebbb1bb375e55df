/*
 * Builds one small page three times into the same folder with buildPage, then looks at what is
 * left there. The script and the style sheet carry the page's own name without a hash, so the
 * second build replaces the first. The third fails while bundling, before anything is written, so
 * the second's script stays.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { buildPage } from './build-pages.ts';

test('a rebuild keeps the names that open windows know, and a failed one changes nothing', async () => {
  const [sources, out] = [temporaryFolder(), temporaryFolder()];
  const page = join(sources, 'a.html');
  await writeFile(page, '<script type="module" src="./a.ts"></script>');
  await writeFile(join(sources, 'a.css'), 'p { color: red }');
  // No build of this page makes this file, so it shows that building one page does not clear the
  // folder.
  await writeFile(join(out, 'other.html'), '');
  const buildWith = async (script: string) => {
    await writeFile(join(sources, 'a.ts'), script);
    await buildPage(page, out);
  };

  await buildWith("import './a.css'; document.title = 'first'");
  await buildWith("import './a.css'; document.title = 'second'");
  await expect(buildWith("import './missing.ts'")).rejects.toThrow('missing.ts');

  expect((await readdir(out)).sort()).toEqual(['a.css', 'a.html', 'a.js', 'other.html']);
  expect(await readFile(join(out, 'a.js'), 'utf8')).toContain('second');
});
