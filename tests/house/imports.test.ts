/*
 * Checks the graph of imports in the product's sources: which layer may import which, circles,
 * records that no program reads, and what pages load. Each rule is a function that takes files by
 * path and returns the offences as text. It runs on the repository, where the list must be empty,
 * and on small invented files that show what it finds. The rules on layers rest on `layerOf` and
 * `standsOn`, and all rules read a file's imports through `importsOf`.
 */
import { isBuiltin } from 'node:module';
import { expect, test } from 'vitest';
import { importsOf, isForTests, readProductSources, type Sources } from './testing/sources.ts';

/** Each layer with the paths that it holds, and the layers it stands on. A path is in the first layer that fits. */
const LAYERS: Record<string, { paths: RegExp; on: string[] }> = {
  // Whoever comes to read one of these moves it to the contracts.
  'unread records': { paths: /^packages\/shared\/service-records\//, on: ['shared'] },
  shared: { paths: /^packages\/shared\//, on: [] },
  platform: { paths: /^platform\//, on: ['shared'] },

  'service API': { paths: /^packages\/tarrowind-core\/engine\/api\//, on: ['platform'] },
  engine: { paths: /^packages\/tarrowind-core\/engine\//, on: ['service API'] },
  'scan worker': { paths: /^packages\/tarrowind-core\/scan-worker\//, on: ['shared'] },
  sources: { paths: /^packages\/tarrowind-core\/sources\//, on: ['engine', 'scan worker'] },
  integrations: { paths: /^packages\/tarrowind-core\/integrations\//, on: ['engine'] },
  context: { paths: /^packages\/tarrowind-core\/context\//, on: ['engine'] },
  memory: { paths: /^packages\/tarrowind-core\/memory\//, on: ['context'] },
  agent: { paths: /^packages\/tarrowind-core\/agent\//, on: ['context', 'integrations'] },
  devices: { paths: /^packages\/tarrowind-core\/devices\//, on: ['agent'] },
  workflows: { paths: /^packages\/tarrowind-core\/workflows\//, on: ['devices'] },
  'control room': { paths: /^packages\/tarrowind-core\/control-room\//, on: ['workflows', 'memory', 'sources'] },

  bridge: { paths: /^app\/windows\/bridge\//, on: ['control room'] },
  'life of the shell': { paths: /^app\/shell\/life\//, on: ['shell'] },
  shell: { paths: /^app\/shell\//, on: ['bridge'] },

  images: { paths: /^app\/assets\//, on: [] },
  'window kit': { paths: /^app\/windows\/(copy|look|kit)\//, on: ['bridge', 'images'] },
  'small windows': { paths: /^app\/windows\//, on: ['window kit'] },
  'manager frame': { paths: /^app\/manager\/frame\//, on: ['window kit'] },
  'manager screens': { paths: /^app\/manager\//, on: ['manager frame'] },
  panels: { paths: /^app\/panels\//, on: ['manager screens'] },
  pages: { paths: /^app\/pages\//, on: ['panels', 'small windows'] },

  entry: { paths: /^app\/[^/]+$/, on: ['life of the shell'] },

  'stand-ins': { paths: /^stand-ins\//, on: ['entry', 'pages'] },
};

/**
 * `scripts`, `tests` and `bench` are in no layer, so an import from one of them is recognised as
 * ours and then refused.
 */
const OUR_FOLDERS = /^(app|packages|platform|scripts|stand-ins|tests|bench)\//;
/** The last one would run, but a page takes only the types of the records that it builds: their checks are heavy. */
const NOT_FOR_PAGES = ['@napi-rs/keyring', 'dbus-native', 'selfsigned', 'systray2', 'ws', 'zod'];

/**
 * The order of `LAYERS` matters: `app/windows/kit/a.ts` fits both `window kit` and `small
 * windows`, and belongs to the first only because that is listed earlier.
 */
function layerOf(path: string): string | undefined {
  return Object.keys(LAYERS).find((name) => LAYERS[name]!.paths.test(path));
}

/**
 * Follows `on` downwards through all layers: `engine` names only `service API`, but reaches
 * `shared` by way of `platform`. The layers must form no circle among themselves, or this would
 * not end.
 */
function standsOn(upper: string, lower: string): boolean {
  return upper === lower || LAYERS[upper]!.on.some((next) => standsOn(next, lower));
}

function importsAgainstTheArrows(sources: Sources): string[] {
  return Object.entries(sources).flatMap(([path, text]) => {
    const layer = layerOf(path);
    // Such a file is itself the offence, so a new folder needs a layer before its imports are
    // looked at.
    if (!layer) return [`${path} is in no layer`];
    // Files for tests are refused even within the same layer. A target without a layer becomes the
    // empty name, which no layer stands on.
    const mayImport = (target: string) => !isForTests(target) && standsOn(layer, layerOf(target) ?? '');
    return importsOf(path, text)
      .filter(({ target }) => OUR_FOLDERS.test(target) && !mayImport(target))
      .map(({ target }) => `${path} → ${target}`);
  });
}

/** Each circle of imports, those of types and those made at first use included. */
function circlesIn(sources: Sources): string[] {
  const circles: string[] = [];
  // Files whose imports have all been followed. `way` holds those still being followed, from the
  // start to the current one.
  const done = new Set<string>();
  const visit = (path: string, way: string[]) => {
    // With the way `a, b, c` and `b` coming up again, the slice starts at `b` and gives `b → c →
    // b`. The files that merely led there are left out.
    if (way.includes(path)) circles.push([...way.slice(way.indexOf(path)), path].join(' → '));
    // Stopping at a file on the way keeps a circle from being walked for ever. Stopping at a
    // finished one is why two ways to the same file are no circle. Packages and modules of Node
    // are not among the sources, so the walk ends there.
    if (way.includes(path) || done.has(path) || !(path in sources)) return;
    for (const { target } of importsOf(path, sources[path]!)) visit(target, [...way, path]);
    done.add(path);
  };
  for (const path of Object.keys(sources)) visit(path, []);
  return circles;
}

/** The files of records that no program reads, of those that lie among the ones in use. */
function unreadRecords(sources: Sources): string[] {
  // Unread records do not count as readers. A contract that only they import is therefore
  // reported, as the test with `readByItsLike` shows.
  const programs = Object.entries(sources).filter(([path]) => layerOf(path) !== 'unread records');
  const read = new Set(programs.flatMap(([path, text]) => importsOf(path, text).map(({ target }) => target)));
  return programs.map(([path]) => path).filter((path) => /\/(contracts|api\/records)\//.test(path) && !read.has(path));
}

/** Each way by which a page comes to load something that only the main process should. */
function waysOutOfPages(sources: Sources): string[] {
  const pages = Object.keys(sources).filter((path) => layerOf(path) === 'pages');
  const reached = new Map(pages.map((page) => [page, page]));
  const ways: string[] = [];
  // A `Map` also visits entries that are added during its loop, so `reached` is the queue as well
  // as the memory. Each file enters once, with the first way found, and therefore circles end too.
  for (const [path, way] of reached) {
    for (const { target, typeOnly } of importsOf(path, sources[path]!)) {
      // Only imports of types are passed over. One made later by `import()` is followed, because
      // the page still loads it when it gets there.
      if (typeOnly || reached.has(target)) continue;
      // What is forbidden is never put into `reached`, so each file that imports it is reported
      // with its own way.
      if (isBuiltin(target) || NOT_FOR_PAGES.includes(target)) ways.push(`${way} → ${target}`);
      else if (target in sources) reached.set(target, `${way} → ${target}`);
    }
  }
  return ways;
}

/**
 * Read once for all the tests below, which leave it unchanged.
 */
const product = readProductSources();

test('imports run one way, and never into what is there for tests', () => {
  // Shows that files were read at all, since the other checks would pass on none. The path stands
  // in an array so that its dot is not taken for a step into a nested object.
  expect(product).toHaveProperty(['packages/shared/files/disk.ts']);
  expect(importsAgainstTheArrows(product)).toEqual([]);
});

test('no file comes back to itself through its imports', () => {
  expect(circlesIn(product)).toEqual([]);
});

test('finds a circle, even one closed by a type, and takes two ways to one file for none', () => {
  // From `a` the walk goes to `b`, then `c`, and back to `b`, which is the circle. When `a` leads
  // to `c` and `d` again, both are finished and add nothing.
  const circles = circlesIn({
    'app/a.ts': "import './b.ts'; import './c.ts'; import './d.ts'",
    'app/b.ts': "import './c.ts'; import './d.ts'",
    'app/c.ts': "import type { B } from './b.ts'",
    'app/d.ts': '',
  });
  expect(circles).toEqual(['app/b.ts → app/c.ts → app/b.ts']);
});

test('records that no program reads yet lie together', () => {
  expect(unreadRecords(product)).toEqual([]);
  const readByItsLike = { 'packages/shared/service-records/a.ts': "import '../contracts/b.ts'" };
  expect(unreadRecords({ ...readByItsLike, 'packages/shared/contracts/b.ts': '' })).toHaveLength(1);
});

test('no page loads what needs Node, nor the checks of records', () => {
  expect(waysOutOfPages(product)).toEqual([]);
});

// The number counts offending imports, not files. In the last row the shell reaches the control
// room through the bridge, and the import in the comment does not count because the text is
// parsed.
test.each([
  ['packages/shared/a.ts', "import type { A } from '@tarrowind/core/engine/a.ts'", 1],
  ['packages/shared/a.ts', "type A = import('../../platform/a.ts').A", 1],
  ['packages/shared/a.ts', "import './testing/a.ts'", 1],
  ['packages/tarrowind-core/engine/a.ts', "await import('../context/a.ts')", 1],
  ['packages/tarrowind-core/engine/api/a.ts', "export { a } from '../account/a.ts'", 1],
  ['packages/tarrowind-core/context/a.ts', "export * from '../control-room/modules.ts'", 1],
  ['packages/tarrowind-core/integrations/a.ts', "import '../agent/a.ts'; import '../engine/a.ts'", 1],
  ['app/main.ts', "import '@tarrowind/stand-ins/service/a.ts'", 1],
  ['app/shell/tray/a.ts', "import '../life/start.ts'; import '../../windows/kit/a.ts'", 2],
  ['app/manager/frame/A.tsx', "import { B } from '../home/B.tsx'; export const A = () => <B />", 1],
  ['app/annex/a.ts', '', 1],
  ['app/shell/a.ts', "import '@tarrowind/core/control-room/modules.ts'; // import '../pages/a.ts'", 0],
])('in %s, `%s` breaks the arrows %i times', (path, text, breaks) => {
  expect(importsAgainstTheArrows({ [path]: text })).toHaveLength(breaks);
});

test('finds Node behind a page through other files, but not behind a type', () => {
  // `b.ts` leads back to the page, which is already reached, and on to `d.ts`: `import { type D }`
  // still loads that module. `c.ts` is imported by `import type` alone, so its `node:os` does not
  // matter.
  const ways = waysOutOfPages({
    'app/pages/a.tsx': "import '../windows/b.ts'; import type { C } from '../windows/c.ts'",
    'app/windows/b.ts': "import '../pages/a.tsx'; import { type D } from '@tarrowind/shared/d.ts'",
    'app/windows/c.ts': "import 'node:os'",
    'packages/shared/d.ts': "import 'node:fs'",
  });
  expect(ways).toEqual(['app/pages/a.tsx → app/windows/b.ts → packages/shared/d.ts → node:fs']);
});
