/** Whether a scan finds what is there: a figure of one that finds nothing would be worth nothing. */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { FolderTree } from '@tarrowind/core/scan-worker/folders/folder-tree.ts';
import type { Scan } from '@tarrowind/core/scan-worker/records.ts';
import { runScan } from '@tarrowind/core/scan-worker/scan.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import type { SmallRepository } from './corpus.ts';

/** Fails unless a scan of the repository tells its facts and no others. */
export async function checkFacts({ name, files, facts }: SmallRepository): Promise<void> {
  // A new folder for each call keeps the files of one repository out of the scan of another.
  const folder = mkdtempSync(join(homedir(), 'small-'));
  writeFiles(folder, files);
  const found = factsOf(await runScan(new FolderTree(folder), 'small', false));
  // Both lists are sorted, so the order of a scan does not matter, but a fact told twice or left
  // out fails. The name is compared with itself only so that it stands in the message of a
  // failure.
  assert.deepEqual({ name, facts: found.sort() }, { name, facts: facts.toSorted() });
}

/**
 * Flattens a scan into plain sentences, one for each fact, so that a repository can list its own
 * as strings. A function without a route loses the ending ` at …`, an import that resolved to no
 * file is left out, and a component without facts adds nothing beyond its own line.
 */
function factsOf({ manifest, componentFacts, sqlSchema }: Scan): string[] {
  return [
    ...manifest.components.map(({ slug }) => `component ${slug}`),
    ...manifest.functions.map(
      ({ kind, name, component_slug, route_path }) =>
        `${kind} ${name} of ${component_slug}${route_path === undefined ? '' : ` at ${route_path}`}`,
    ),
    ...sqlSchema.edges.map(({ evidence }) => `${evidence.kind} ${evidence.name}`),
    ...componentFacts.flatMap(({ facts }) => [
      ...(facts?.imports ?? [])
        .filter(({ resolvedFile }) => resolvedFile)
        .map(({ importerFile, resolvedFile }) => `${importerFile} imports ${resolvedFile}`),
      ...(facts?.calls ?? []).map((call) => `${call.callerName} calls ${call.calleeName} in ${call.calleeFile}`),
      ...(facts?.tableRefs ?? []).map((ref) => `${ref.callerName} ${ref.access}s ${ref.table}`),
    ]),
  ];
}
