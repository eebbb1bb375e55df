/*
 * Lets a test describe a folder as a map of paths to texts, scan it, and compare the result as
 * short strings. The folder is really written to disk, so that a scan reads it as it would any
 * other; scanFiles does it all in one step, while folderWith serves tests that must change the
 * files or know the root first.
 */
import { type FolderContents, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { FolderTree } from '../folders/folder-tree.ts';
import type { CodeFacts, Scan } from '../records.ts';
import { runScan } from '../scan.ts';

export function folderWith(files: FolderContents): string {
  const root = temporaryFolder();
  writeFiles(root, files);
  return root;
}

export function treeOf(files: FolderContents): FolderTree {
  return new FolderTree(folderWith(files));
}

export function scanFiles(files: FolderContents, { polyglot = false } = {}): Promise<Scan> {
  return runScan(treeOf(files), 'shop', polyglot);
}

/**
 * All files get the same text. Padding turns 7 into 0007, so the order of names is that of numbers
 * up to 9999.
 */
export function manyFiles(count: number, pathOf: (number: string) => string, text = ''): FolderContents {
  return Object.fromEntries(
    Array.from({ length: count }, (_, index) => [pathOf(String(index).padStart(4, '0')), text]),
  );
}

/** The facts of a scan's first component, a short line each. */
export function factLines({ componentFacts }: Scan): Record<keyof CodeFacts, string[]> {
  // Throws where the first component has no facts, as when it is partial or empty.
  const { calls, imports, tableRefs, busRefs } = componentFacts[0]!.facts!;
  return {
    calls: calls.map(
      (call) => `${call.callerFile}:${call.line} ${call.callerName} → ${call.calleeFile} ${call.calleeName}`,
    ),
    imports: imports.map(
      (entry) => `${entry.importerFile} ${entry.specifier} → ${entry.external ? 'external' : entry.resolvedFile}`,
    ),
    tableRefs: tableRefs.map(
      (ref) => `${ref.callerName} ${ref.access}${ref.accessKnown ? '' : '?'} ${ref.via} ${ref.table}`,
    ),
    busRefs: busRefs.map((ref) => `${ref.callerName} ${ref.direction} ${ref.topic}`),
  };
}
