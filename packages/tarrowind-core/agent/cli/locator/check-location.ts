/** Proves that a file which the user chose is the CLI's own program. */
import { access, constants, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { cliInsideAppBundle } from '../../../integrations/hosts/desktop-apps.ts';
import { isInsideAppBundle } from '../discovery/find-programs.ts';
import { withCliEnvironment } from '../environment.ts';
import { commandOutput } from '../probes/command-output.ts';
import type { SpawnProcess } from '../sessions/contract.ts';
import { CLI_NAMES } from './cli-names.ts';

/**
 * With the `m` flag a match may begin at any line, so a greeting before `codex-cli 0.177.4` does
 * no harm, while `notcodex 1.0` fails at `^`.
 */
const CODEX_VERSION = /^codex(-cli)?[ \t]+v?\d+\.\d+/im;
const VERSION_LIMITS = { timeoutMs: 5000, maxBytes: 1024 * 1024 };
const VERSION_CHARS = 4096;

/** A chosen ChatGPT or Codex application stands for the program inside it. */
export async function cliChoicePath(provider: CodingCliId, path: string): Promise<string> {
  return provider === 'codex' ? cliInsideAppBundle(provider, path) : path;
}

/** Nothing when the path is the CLI's program, else the sentence that says why not. Remembers nothing. */
export function checkCliLocation(provider: CodingCliId, path: string): Promise<string | undefined> {
  // A new checker starts with an empty set, so each call for Codex runs the version test again.
  return new LocationChecker(withCliEnvironment(), process.platform).checkLocation(provider, path);
}

/**
 * Checks run from cheap to costly: the path's form, its file name, the file on disk, and for Codex
 * alone a run of the program. The first that fails gives the sentence, and `undefined` means
 * accepted.
 */
export class LocationChecker {
  readonly #spawnProcess: SpawnProcess;
  readonly #platform: NodeJS.Platform;
  /** Real paths that have passed the version test, which is the slow part. */
  readonly #confirmedCodex = new Set<string>();

  constructor(spawnProcess: SpawnProcess, platform: NodeJS.Platform) {
    this.#spawnProcess = spawnProcess;
    this.#platform = platform;
  }

  async checkLocation(provider: CodingCliId, path: string): Promise<string | undefined> {
    const { program, displayName, desktopApp } = CLI_NAMES[provider];
    // The `win32` test takes both `/a/codex` and `C:\b\codex.exe` as full paths, whatever the
    // platform.
    if (!win32.isAbsolute(path)) return 'The saved location is not a full path.';
    const onWindows = this.#platform === 'win32';
    const name = (onWindows ? win32 : posix).basename(path);
    // On Windows `codex.exe` counts as `codex`. Elsewhere the name must match exactly, capitals
    // included.
    if ((onWindows ? name.replace(/\.(exe|cmd)$/i, '') : name) !== program) {
      return `“${name}” is not the ${program} command-line program that ${displayName} tasks run.`;
    }
    let real: string;
    try {
      real = await realpath(path);
      // The real path is tested, so a link elsewhere that leads into an app bundle is refused as
      // well.
      if (provider !== 'codex' && isInsideAppBundle(real)) {
        return `That ${program} is the copy inside the ${desktopApp} desktop app, which Vextal does not run.`;
      }
      if (!(await stat(real)).isFile()) return `The chosen ${program} is not a program file.`;
      await access(real, constants.X_OK);
    } catch {
      return `The chosen ${program} program is missing or cannot be run.`;
    }
    // Results are kept by real path, so two links to one program share a single version test.
    return provider === 'codex' && !this.#confirmedCodex.has(real) ? this.#confirmCodex(path, real) : undefined;
  }

  async #confirmCodex(executable: string, real: string): Promise<string | undefined> {
    const program = { executable, cwd: homedir(), spawnProcess: this.#spawnProcess };
    const output = await commandOutput(['--version'], { ...program, ...VERSION_LIMITS });
    // Having no output at all ends here too, since `undefined` is not 0.
    if (output?.status !== 0) {
      return 'The chosen file did not answer a version check, so it could not be confirmed as the Codex CLI.';
    }
    if (!CODEX_VERSION.test(output.lines.join('\n').slice(0, VERSION_CHARS))) {
      return 'The chosen file is not the Codex CLI: its version check did not report Codex.';
    }
    // Only success is remembered. A program that failed is run again at the next check.
    this.#confirmedCodex.add(real);
    return undefined;
  }
}
