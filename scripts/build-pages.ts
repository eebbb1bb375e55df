/** Builds the windows' pages: `node scripts/build-pages.ts`. */
import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { build, defaultClientConditions, type Rolldown } from 'vite';
import { type BuiltFile, writeBuild } from './write-build.ts';

const SOURCES = join(import.meta.dirname, '../app/pages');

/** Builds a page for every HTML file in `app/pages`. */
export async function buildPages(outDir = join(import.meta.dirname, '../build/pages')): Promise<void> {
  const pages = (await readdir(SOURCES)).filter((file) => file.endsWith('.html'));
  const files = await Promise.all(pages.map((page) => bundle(join(SOURCES, page))));
  await writeBuild(outDir, files.flat());
}

/** Builds one page with a script and a style sheet of its own, which is the least that a window must fetch to open. */
export async function buildPage(htmlFile: string, outDir: string): Promise<void> {
  await writeBuild(outDir, await bundle(htmlFile));
}

async function bundle(htmlFile: string): Promise<BuiltFile[]> {
  const name = basename(htmlFile, '.html');
  const result = await build({
    configFile: false,
    root: join(htmlFile, '..'),
    base: './',
    logLevel: 'warn',
    oxc: { jsx: { runtime: 'automatic', importSource: 'preact', development: false } },
    // Where a library has a form that needs no document, that one serves page and worker alike.
    resolve: { conditions: ['worker', ...defaultClientConditions] },
    worker: { format: 'es', rolldownOptions: { output: { entryFileNames: `${name}-[name]-[hash].js` } } },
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
          chunkFileNames: `${name}-[name]-[hash].js`,
          assetFileNames: ({ names }) => (names[0]?.endsWith('.css') ? `${name}.css` : '[name][extname]'),
        },
      },
    },
  });
  return (result as Rolldown.RolldownOutput).output.map((file) => ({
    name: file.fileName,
    contents: file.type === 'chunk' ? file.code : file.source,
  }));
}

if (import.meta.main) await buildPages();
