/** Which program a CLI's tasks run: one that the user chose, else one that is found. And if none, why. */
import { homedir } from 'node:os';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { findDesktopApp } from '../../../integrations/hosts/desktop-apps.ts';
import { nodeManagerBinDirs } from '../../../integrations/hosts/node-managers.ts';
import { findClaude, findCodex, findCursorAgent, LOGIN_DIRECTORIES } from '../discovery/find-programs.ts';
import type { LocationChecker } from './check-location.ts';
import { CLI_NAMES } from './cli-names.ts';
import { readCliLocations } from './saved-locations.ts';
import { missingMessages } from './texts.ts';

export interface FinderOptions {
  /** The user's home folder unless given. */
  discoveryHome?: string;
  /** The location chosen for a coding agent on the Connections screen. */
  selectedExecutable?: (provider: CodingCliId) => Promise<string | undefined>;
  /** The usual file unless given; null for none. */
  taskCliLocationsFile?: string | null;
}

/**
 * A saved choice keeps its screen beside it because missingMessage words its answer by where the
 * location was chosen.
 */
interface SavedCliLocation {
  location: string;
  /** The screen on which it was chosen. */
  source: 'agents' | 'connections';
}

/**
 * Holds no results between calls: each call reads the saved locations again, so a choice changed
 * in the meantime counts from the next call on.
 */
export class ProgramFinder {
  readonly #options: FinderOptions;
  readonly #checker: LocationChecker;
  readonly #platform: NodeJS.Platform;

  constructor(options: FinderOptions, checker: LocationChecker, platform: NodeJS.Platform) {
    this.#options = options;
    this.#checker = checker;
    this.#platform = platform;
  }

  /**
   * Tries the saved locations in the order in which #savedLocations gives them, then falls back on
   * discovery. Undefined means that neither gave a program, and missingMessage can then say why.
   */
  async executable(provider: CodingCliId): Promise<string | undefined> {
    for (const { location } of await this.#savedLocations(provider)) {
      // The check answers with a reason when a location is unfit, so an empty answer means that it
      // can be used.
      if (!(await this.#checker.checkLocation(provider, location))) return location;
    }
    return (await this.#discover(provider)) ?? undefined;
  }

  async missingMessage(provider: CodingCliId): Promise<string> {
    const names = CLI_NAMES[provider];
    // Only the first entry decides the message. A failed read counts as nothing saved here, so
    // that the user still gets an answer, whereas executable lets the same failure through.
    const [saved] = await this.#savedLocations(provider).catch(() => []);
    if (saved?.source === 'agents') {
      return missingMessages.badChoice(names, await this.#checker.checkLocation(provider, saved.location));
    }
    if (saved) return missingMessages.badConnection(names);
    const home = this.#options.discoveryHome ?? homedir();
    const hasApp = this.#platform === 'darwin' && (await findDesktopApp(provider, home));
    return hasApp ? missingMessages.onlyDesktopApp(names) : missingMessages.notInstalled(names);
  }

  /**
   * The Agents choice comes first and so wins over the Connections one. Chosen "/a" and connected
   * "/b" give two entries; "/a" for both gives one, with the source 'agents', so it is not checked
   * twice.
   */
  async #savedLocations(provider: CodingCliId): Promise<SavedCliLocation[]> {
    const { taskCliLocationsFile: file, selectedExecutable } = this.#options;
    // Null skips the file, while undefined makes readCliLocations use its default path.
    const chosen = file === null ? undefined : (await readCliLocations(file))[provider];
    const connected = await selectedExecutable?.(provider);
    const saved: SavedCliLocation[] = chosen ? [{ location: chosen, source: 'agents' }] : [];
    if (connected && connected !== chosen) saved.push({ location: connected, source: 'connections' });
    return saved;
  }

  async #discover(provider: CodingCliId): Promise<string | null> {
    const { discoveryHome } = this.#options;
    const where = { home: discoveryHome ?? homedir(), platform: this.#platform };
    if (provider === 'cursor') return findCursorAgent(where);
    // With a home given, the search gets an empty environment, so that this process's own
    // variables play no part in it.
    const managers = await nodeManagerBinDirs(where.home, discoveryHome ? {} : process.env, where.platform);
    const find = { codex: findCodex, 'claude-code': findClaude }[provider];
    return find({ ...where, loginDirectories: [...LOGIN_DIRECTORIES, ...managers] });
  }
}
