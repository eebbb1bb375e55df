import { dirname } from 'node:path';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { serverFS } from 'typescript/fs';
import { API, type Program } from 'typescript/sync';
import { readableStatus } from '../folders/folder-tree.ts';

const PLAIN_OPTIONS = { allowJs: true, checkJs: false, noEmit: true, skipLibCheck: true };

export interface TsProject {
  api: API;
  program: Program;
  /** The absolute paths of its files, without libraries and declarations. */
  sourceFiles: string[];
  buildMs: number;
}

export function isLibraryFile(path: string): boolean {
  return path.includes('/node_modules/') || path.endsWith('.d.ts');
}

/** The native compiler, in a process of its own that ends with ours. It never runs what a tsconfig names. */
export class Compiler {
  readonly #api: API;
  /** By tsconfig; the one without lies under "". */
  readonly #projects = new Map<string, TsProject>();

  constructor(root: string) {
    this.#api = new API({
      cwd: root,
      fs: {
        // An import may name a pipe or a file of gigabytes, which the compiler would read like any other.
        readFile: (path) => (readableStatus(path) ? serverFS.useOS : undefined),
        directoryExists: serverFS.useOS,
        fileExists: serverFS.useOS,
        getAccessibleEntries: serverFS.useOS,
        realpath: serverFS.useOS,
        stat: serverFS.useOS,
        writeFile: serverFS.error,
        removeFile: serverFS.error,
      },
    });
  }

  /**
   * The project of a tsconfig, or else of the listed files. Files in the folders `without` are part of it only where
   * others import them. Components come in the order of their folders, so a project is kept for as long as they lie
   * below its tsconfig.
   */
  buildTsProject(tsconfig: string | undefined, listed: readonly string[], without: readonly string[]): TsProject {
    for (const [earlier, { program }] of this.#projects) {
      if (earlier && tsconfig && isSameOrInside(tsconfig, dirname(earlier))) continue;
      program.dispose();
      this.#projects.delete(earlier);
    }
    const project = this.#projects.get(tsconfig ?? '') ?? this.#build(tsconfig, listed, without);
    this.#projects.set(tsconfig ?? '', project);
    return project;
  }

  close(): void {
    this.#api.close();
  }

  #build(tsconfig: string | undefined, listed: readonly string[], without: readonly string[]): TsProject {
    const start = performance.now();
    const api = this.#api;
    const config = tsconfig ? api.parseConfigFile(tsconfig) : undefined;
    const named = config?.fileNames.filter((file) => !without.some((folder) => isSameOrInside(file, folder)));
    const program = api.createProgram(named ?? listed, config?.options ?? PLAIN_OPTIONS);
    const sourceFiles = program.getSourceFileNames().filter((file) => !isLibraryFile(file));
    return { api, program, sourceFiles, buildMs: performance.now() - start };
  }
}
