/** Bundles the app's own process, so that a start loads a few files in place of hundreds: `node scripts/build-app.ts`. */
import { dirname, join, relative, resolve } from 'node:path';
import { type Plugin, rolldown } from 'rolldown';
import { type BuiltFile, writeBuild } from './write-build.ts';

const ROOT = join(import.meta.dirname, '..');

/** Builds what the launcher runs and, apart from it, what `npm start` does. */
export async function buildApp(): Promise<void> {
  await Promise.all([
    buildProgram('app/main.ts', join(ROOT, 'build', 'app')),
    buildProgram('scripts/trial/app-main.ts', join(ROOT, 'build', 'trial')),
  ]);
}

export async function buildProgram(entry: string, folder: string): Promise<void> {
  await writeBuild(folder, await bundle(entry, folder));
}

async function bundle(entry: string, folder: string): Promise<BuiltFile[]> {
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
  return output.map((file) => ({
    name: file.fileName,
    contents: file.type === 'chunk' ? inAscii(file.code) : file.source,
  }));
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
          const file = this.emitFile({ type: 'chunk', name, id: resolve(dirname(path), `${name}.ts`) });
          return `new URL(import.meta.ROLLUP_FILE_URL_${file})`;
        });
    },
  };
}

/** V8 keeps the text of all that it runs, and one character beyond Latin 1 doubles the whole file's. */
function inAscii(code: string): string {
  return code.replace(/[^\0-\x7f]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

if (import.meta.main) await buildApp();
