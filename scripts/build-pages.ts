/** Builds the windows' pages: `node scripts/build-pages.ts`. */
import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { build, defaultClientConditions, type Rolldown } from 'vite';

const SOURCES = join(import.meta.dirname, '../app/pages');

/** Builds a page for every HTML file in `app/pages`. */
export async function buildPages(outDir = join(import.meta.dirname, '../build/pages')): Promise<void> {
  const pages = (await readdir(SOURCES)).filter((file) => file.endsWith('.html'));
  await Promise.all(pages.map((page) => buildPage(join(SOURCES, page), outDir)));
}

/**
 * Builds one page with a script and a style sheet of its own, which is the least that a window must fetch to open.
 * An app may be running from `outDir`: so names never change, nothing is removed, and each file is replaced whole.
 */
export async function buildPage(htmlFile: string, outDir: string): Promise<void> {
  const files = await bundle(htmlFile);
  // The HTML comes last: where it is, the whole page is.
  const isPage = ({ fileName }: { fileName: string }) => Number(fileName.endsWith('.html'));
  for (const file of files.toSorted((a, b) => isPage(a) - isPage(b))) {
    const contents = file.type === 'chunk' ? file.code : file.source;
    await replaceFile(join(outDir, file.fileName), contents, { mode: 0o644, flush: false });
  }
}

async function bundle(htmlFile: string): Promise<Rolldown.RolldownOutput['output']> {
  const name = basename(htmlFile, '.html');
  const result = await build({
    configFile: false,
    root: join(htmlFile, '..'),
    base: './',
    logLevel: 'warn',
    oxc: { jsx: { runtime: 'automatic', importSource: 'preact', development: false } },
    // Where a library has a form that needs no document, that one serves page and worker alike.
    resolve: { conditions: ['worker', ...defaultClientConditions] },
    worker: { format: 'es', rolldownOptions: { output: { entryFileNames: `${name}-[name].js` } } },
    build: {
      write: false,
      // The first with all that the styles and dialogs use, so that nothing is rewritten for older browsers.
      target: 'chrome134',
      modulePreload: false,
      cssCodeSplit: false,
      assetsInlineLimit: 0,
      reportCompressedSize: false,
      rolldownOptions: {
        input: htmlFile,
        checks: { bundlerTimings: false },
        output: {
          entryFileNames: `${name}.js`,
          chunkFileNames: `${name}-[name].js`,
          assetFileNames: ({ names }) => (names[0]?.endsWith('.css') ? `${name}.css` : 'assets/[name][extname]'),
        },
      },
    },
  });
  return (result as Rolldown.RolldownOutput).output;
}

if (import.meta.main) await buildPages();
