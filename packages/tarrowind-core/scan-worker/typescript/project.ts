import { join } from 'node:path';
import { posixRelative } from '@tarrowind/shared/files/paths.ts';
import { serverFS } from 'typescript/fs';
import { API, type CompilerOptions, type Program } from 'typescript/sync';
import { type FolderTree, readableStatus } from '../folders/folder-tree.ts';

/** For scripts without a tsconfig. */
export const PLAIN_OPTIONS = { allowJs: true, checkJs: false, noEmit: true, skipLibCheck: true };

/** What a program is made from: the files that one tsconfig names, as absolute paths, and its options. */
export interface ProjectFiles {
  fileNames: readonly string[];
  options: CompilerOptions;
}

/**
 * The compiler takes some 20 bytes for each that it reads, and as much again for the types of intricate code. No app that
 * people still edit has as much text; the declarations of a large library may.
 */
const MAX_TEXT_BYTES = 40 * 1024 * 1024;
const MAX_BUILD_MS = 25_000;

export interface TsProject extends Disposable {
  api: API;
  program: Program;
  /** The absolute paths of its files, without libraries and declarations. */
  sourceFiles: string[];
}

export function isLibraryFile(path: string): boolean {
  return path.includes('/node_modules/') || path.endsWith('.d.ts');
}

/** The native compiler, in a process of its own that ends with ours. It never runs what a tsconfig names. */
export class Compiler implements Disposable {
  readonly #api: API;
  readonly #tree: FolderTree;
  #textBytes = 0;
  #readsLibraries = true;

  constructor(tree: FolderTree) {
    this.#tree = tree;
    // The compiler is written in Go, which else lets its garbage grow as large as all that is in use.
    process.env.GOMEMLIMIT ??= '1GiB';
    this.#api = new API({
      cwd: tree.root,
      fs: {
        readFile: (path) => (this.#mayRead(path) ? serverFS.useOS : undefined),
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

  /** The project of a tsconfig; or those that it refers to, where it names no file itself. */
  projectsOf(tsconfig: string, seen = new Set<string>()): ProjectFiles[] {
    // A reference may lead in a circle, to nothing or out of the scanned folder.
    if (seen.has(tsconfig) || !this.#tree.isFile(posixRelative(this.#tree.root, tsconfig))) return [];
    seen.add(tsconfig);
    const { fileNames, options, projectReferences = [] } = this.#api.parseConfigFile(tsconfig);
    if (fileNames.length > 0 || projectReferences.length === 0) return [{ fileNames, options }];
    return projectReferences.flatMap(({ path }) =>
      this.projectsOf(path.endsWith('.json') ? path : join(path, 'tsconfig.json'), seen),
    );
  }

  /**
   * With all that the files import. Undefined when that is too much or takes too long, even without the declarations of
   * libraries.
   */
  buildTsProject(fileNames: readonly string[], options: CompilerOptions): TsProject | undefined {
    const start = performance.now();
    for (const readsLibraries of [true, false]) {
      this.#readsLibraries = readsLibraries;
      this.#textBytes = 0;
      const program = this.#api.createProgram(fileNames, options);
      const isSlow = performance.now() - start > MAX_BUILD_MS;
      if (this.#textBytes <= MAX_TEXT_BYTES && !isSlow) {
        const sourceFiles = program.getSourceFileNames().filter((file) => !isLibraryFile(file));
        return { api: this.#api, program, sourceFiles, [Symbol.dispose]: () => program.dispose() };
      }
      program.dispose();
      if (isSlow) break;
    }
    return undefined;
  }

  [Symbol.dispose](): void {
    this.#api.close();
  }

  /** An import may name a pipe or a file of gigabytes, which the compiler would read like any other. */
  #mayRead(path: string): boolean {
    const status = readableStatus(path);
    if (!status || (!this.#readsLibraries && path.includes('/node_modules/') && !path.endsWith('.json'))) return false;
    this.#textBytes += status.size;
    return this.#textBytes <= MAX_TEXT_BYTES;
  }
}
