/*
 * Limits what is loaded before the app runs. `loadedAtStart` follows static imports from an entry
 * and gives each file with the way that led to it. The tests pick out the files that should not be
 * there and expect none, so a failure prints the whole chain of imports. Some first look for a
 * file known to be loaded, because a walk that found nothing would pass as well.
 */
import { isBuiltin } from 'node:module';
import { expect, test } from 'vitest';
import { importsOf, readProductSources, type Sources } from './testing/sources.ts';

const ENTRY = 'app/main.ts';

/** Building a record's checks costs time and memory, so whoever needs one loads it at its first use. */
const RECORDS = /^packages\/shared\/(contracts|documents|service-records)\//;
/** It lies among the records and builds no checks. */
const PLAIN_HELPER = /\/documents\/skill-frontmatter\.ts$/;

/** Each file that is loaded before the app runs, with a way by which it is. */
function loadedAtStart(sources: Sources, first = ENTRY): Map<string, string> {
  const loaded = new Map([[first, first]]);
  // The loop also reaches the entries that it adds to the map. Each file is added once, so it ends
  // even where imports form a circle.
  for (const [path, way] of loaded) {
    for (const { target, typeOnly, lazy } of importsOf(path, sources[path]!)) {
      // Imports of types are gone at run time, and `import()` loads only when it is reached, so
      // neither belongs to the start.
      if (typeOnly || lazy) continue;
      // Packages and modules of Node are not among the sources and stay out of the result.
      if (target in sources && !loaded.has(target)) loaded.set(target, `${way} → ${target}`);
    }
  }
  return loaded;
}

function waysToRecords(loaded: Map<string, string>): string[] {
  return [...loaded].filter(([path]) => RECORDS.test(path) && !PLAIN_HELPER.test(path)).map(([, way]) => way);
}

test("the app's start loads nobody else's package", () => {
  const sources = readProductSources();
  // Goes through the imports of the loaded files once more, since `loadedAtStart` leaves packages
  // out. What is neither ours nor built into Node is somebody else's.
  const packages = [...loadedAtStart(sources)].flatMap(([path, way]) =>
    importsOf(path, sources[path]!)
      .filter(({ target, typeOnly, lazy }) => !typeOnly && !lazy && !(target in sources) && !isBuiltin(target))
      .map(({ target }) => `${way} → ${target}`),
  );
  expect(packages).toEqual([]);
});

test("the app's start loads none of the records shared with the service", () => {
  const loaded = loadedAtStart(readProductSources());
  expect([...loaded.keys()]).toContain('packages/tarrowind-core/control-room/modules.ts');
  expect(waysToRecords(loaded)).toEqual([]);
});

test("the app's start loads nothing that checks for, downloads or installs an update", () => {
  // Under these folders only paths that begin with `manifest-error` are let through.
  const heavy = /^(platform\/updater|app\/shell\/updates\/(stable|beta))\/(?!manifest-error)/;
  const loaded = loadedAtStart(readProductSources());
  expect([...loaded.keys()]).toContain('app/shell/updates/controller.ts');
  expect([...loaded].filter(([path]) => heavy.test(path)).map(([, way]) => way)).toEqual([]);
});

test("the app's start loads of the local agent only names: of its requests, and of a folder", () => {
  // The part after `(?!` lists what may be loaded: `agent/service/socket.ts` passes, and another
  // file beside it is reported.
  const agent =
    /tarrowind-core\/agent\/(?!(service\/(services|requests\/request-names|socket)|coding\/worktrees-folder)\.ts)/;
  const loaded = [...loadedAtStart(readProductSources())];
  expect(loaded.filter(([path]) => agent.test(path)).map(([, way]) => way)).toEqual([]);
});

test("the app's start loads of phone access only its settings and its timer", () => {
  const phoneAccess = /devices\/phone-access\/(?!(settings|remote-control)\.ts)/;
  const loaded = [...loadedAtStart(readProductSources())];
  expect(loaded.filter(([path]) => phoneAccess.test(path)).map(([, way]) => way)).toEqual([]);
});

test("the app's start loads of paired devices only their folders and the names of their requests", () => {
  // Phone access has its own test above, so it is left out here. The last two names may lie in a
  // folder at any depth below `devices`.
  const paired = /core\/devices\/(?!phone-access\/|(services|paired-devices|.*\/(remembered-roots|request-names))\.ts)/;
  const loaded = [...loadedAtStart(readProductSources())];
  expect(loaded.filter(([path]) => paired.test(path)).map(([, way]) => way)).toEqual([]);
});

test("the tray's inspections of the agents load no schemas until there is something to recover", () => {
  const sources = readProductSources();
  // The walk starts at the drivers instead of the app's entry, so it covers what loading them
  // brings along.
  const loaded = loadedAtStart(sources, 'packages/tarrowind-core/integrations/drivers.ts');
  // `lazy` is not looked at, so an `import('zod')` in one of these files would be reported too.
  const usesZod = (path: string) =>
    importsOf(path, sources[path]!).some(({ target, typeOnly }) => target === 'zod' && !typeOnly);
  expect([...loaded].filter(([path]) => usesZod(path)).map(([, way]) => way)).toEqual([]);
});

test('finds a record behind other files, but not behind a type or a later import', () => {
  // `b.ts` is named twice, once for a type and once in a later `import()`, and neither loads it.
  // `a.ts` is loaded because a re-export loads its module.
  const loaded = loadedAtStart({
    [ENTRY]: "import './run.ts'",
    'app/run.ts': `export * from '@tarrowind/shared/contracts/a.ts';
      import type { B } from '@tarrowind/shared/contracts/b.ts';
      const later = () => import('@tarrowind/shared/contracts/b.ts');`,
    'packages/shared/contracts/a.ts': '',
    'packages/shared/contracts/b.ts': '',
  });
  expect(waysToRecords(loaded)).toEqual(['app/main.ts → app/run.ts → packages/shared/contracts/a.ts']);
});
