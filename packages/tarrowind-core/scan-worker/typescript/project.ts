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
/** What is larger was generated. One such file can take two hundred times its size here and in the compiler. */
const MAX_FILE_BYTES = 8 * 1024 * 1024;
const MAX_BUILD_MS = 25_000;
/** Settings, and what the language itself declares, such as promises and lists: calls are followed through them. */
const ALWAYS_READ = /\.json$|\/lib\.[\w.]+\.d\.ts$/;

export interface TsProject extends Disposable {
  api: API;
  program: Program;
  /** The absolute paths of its files, without libraries and declarations. */
  sourceFiles: string[];
}

export function isLibraryFile(path: string): boolean {
  return isInPackage(path) || path.endsWith('.d.ts');
}

function isInPackage(path: string): boolean {
  return path.includes('/node_modules/');
}

/** The native compiler, in a process of its own that ends with ours. It never runs what a tsconfig names. */
export class Compiler implements Disposable {
  readonly #api: API;
  readonly #tree: FolderTree;
  /** The packages of a workspace refer to each other. */
  readonly #configs = new Map<string, ReturnType<API['parseConfigFile']>>();
  #textBytes = 0;
  #leavesOut: (path: string) => boolean = () => false;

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
    const config = this.#configs.get(tsconfig) ?? this.#api.parseConfigFile(tsconfig);
    this.#configs.set(tsconfig, config);
    const { fileNames, options, projectReferences = [] } = config;
    if (fileNames.length > 0 || projectReferences.length === 0) return [{ fileNames, options }];
    return projectReferences.flatMap(({ path }) =>
      this.projectsOf(path.endsWith('.json') ? path : join(path, 'tsconfig.json'), seen),
    );
  }

  /**
   * With all that the files import; or else without packages, or without any other file. Undefined when the files alone
   * are too much, or take too long.
   */
  buildTsProject(fileNames: readonly string[], options: CompilerOptions): TsProject | undefined {
    const ownBytes = fileNames.reduce((sum, path) => sum + (sizeToRead(path) ?? 0), 0);
    if (ownBytes > MAX_TEXT_BYTES) return undefined;
    const start = performance.now();
    const named = new Set(fileNames);
    for (const leavesOut of [() => false, isInPackage, (path: string) => !named.has(path)]) {
      this.#leavesOut = leavesOut;
      this.#textBytes = 0;
      const program = this.#api.createProgram(fileNames, options);
      const isSlow = performance.now() - start > MAX_BUILD_MS;
      if (this.#textBytes <= MAX_TEXT_BYTES && !isSlow) {
        const sourceFiles = program.getSourceFileNames().filter((file) => !isLibraryFile(file));
        return { api: this.#api, program, sourceFiles, [Symbol.dispose]: () => disposeQuietly(program) };
      }
      program.dispose();
      if (isSlow) break;
    }
    return undefined;
  }

  [Symbol.dispose](): void {
    this.#api.close();
  }

  #mayRead(path: string): boolean {
    const size = sizeToRead(path);
    if (size === undefined || ALWAYS_READ.test(path)) return size !== undefined;
    if (this.#leavesOut(path)) return false;
    this.#textBytes += size;
    return this.#textBytes <= MAX_TEXT_BYTES;
  }
}

/** Fails where the compiler has ended, which would hide why. */
function disposeQuietly(program: Program): void {
  try {
    program.dispose();
  } catch {}
}

/** An import may name a pipe or a file of gigabytes, which the compiler would read like any other. */
function sizeToRead(path: string): number | undefined {
  const size = readableStatus(path)?.size;
  return size !== undefined && size <= MAX_FILE_BYTES ? size : undefined;
}
