/** Bundles the app's own process, so that a start loads a few files in place of hundreds: `node scripts/build-app.ts`. */
import { lstat, readdir, rm } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { type OutputAsset, type OutputChunk, type Plugin, rolldown } from 'rolldown';

const ROOT = join(import.meta.dirname, '..');
const DAY_MS = 24 * 60 * 60_000;

/** Builds what the launcher runs and, apart from it, what `npm start` does. */
export async function buildApp(): Promise<void> {
  await Promise.all([
    buildProgram('app/main.ts', join(ROOT, 'build', 'app')),
    buildProgram('scripts/trial/app-main.ts', join(ROOT, 'build', 'trial')),
  ]);
}

/**
 * An app may be running from the folder, and load a part of itself only later. So a new build leaves the parts of the one
 * before, and whatever is at most a day older.
 */
export async function buildProgram(entry: string, folder: string): Promise<void> {
  const files = await bundle(entry, folder);
  const parts = new Set(files.map(({ fileName }) => fileName));
  // Each start writes all parts, so those of the build before are as old as its entry.
  const entryBefore = await lstat(join(folder, 'main.js')).catch(() => undefined);
  const there = new Set(await readdir(folder).catch(() => []));
  // The entry comes last: where it is, the whole program is.
  const isEntry = (file: OutputChunk | OutputAsset) => Number(file.type === 'chunk' && file.isEntry);
  for (const file of files.toSorted((a, b) => isEntry(a) - isEntry(b))) {
    const text = file.type === 'chunk' ? inAscii(file.code) : file.source;
    await replaceFile(join(folder, file.fileName), text, { mode: 0o644, flush: false });
  }
  // A start that changes nothing is no new build.
  if (!entryBefore || parts.isSubsetOf(there)) return;
  for (const name of there.difference(parts)) {
    const path = join(folder, name);
    // What another start has just written under a name of its own may be gone again.
    const file = await lstat(path).catch(() => undefined);
    if (file && file.mtimeMs < entryBefore.mtimeMs - DAY_MS) await rm(path, { force: true });
  }
}

async function bundle(entry: string, folder: string): Promise<(OutputChunk | OutputAsset)[]> {
  await using build = await rolldown({
    cwd: ROOT,
    input: { main: entry },
    platform: 'node',
    // Packages of others stay in `node_modules`.
    external: (name) => !/^([./]|[A-Z]:|@tarrowind\/)/.test(name),
    plugins: [keepPlaces(folder)],
  });
  const { output } = await build.generate({
    format: 'esm',
    chunkFileNames: '[name]-[hash].js',
    comments: false,
    // What every start loads is one file, and so is what the tray needs for its look at the agents.
    codeSplitting: {
      groups: [
        { name: 'start', test: /app[\\/]shell[\\/]life[\\/]run\.ts$/, priority: 2 },
        { name: 'agents', test: /integrations[\\/]drivers\.ts$/, priority: 1 },
      ],
    },
  });
  return output;
}

/** Bundled code still finds what lies beside its source. A thread of its own becomes a built file too. */
function keepPlaces(folder: string): Plugin {
  return {
    name: 'keep-places',
    transform(code, path) {
      if (!code.includes('import.meta.')) return;
      const place = JSON.stringify(relative(folder, dirname(path)).replaceAll('\\', '/'));
      return code
        .replaceAll('import.meta.dirname', `process.getBuiltinModule('node:path').join(import.meta.dirname, ${place})`)
        .replace(/new URL\('\.\/([\w-]+)\.ts', import\.meta\.url\)/g, (_, name) => {
          this.emitFile({ type: 'chunk', id: resolve(dirname(path), `${name}.ts`), fileName: `${name}.js` });
          return `new URL('./${name}.js', import.meta.url)`;
        });
    },
  };
}

/** V8 keeps the text of all that it runs, and one character beyond Latin 1 doubles the whole file's. */
function inAscii(code: string): string {
  return code.replace(/[^\0-\x7f]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

if (import.meta.main) await buildApp();
