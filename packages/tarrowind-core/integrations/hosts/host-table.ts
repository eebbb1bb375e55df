/** The four coding agents: where each one's program may be, and how it is asked about its plugins. */
import { join, win32 } from 'node:path';
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';

export interface IntegrationHostDefinition {
  hostId: IntegrationHostId;
  displayName: string;
  /** Command names and paths, tried in this order. */
  executableCandidates: readonly string[];
  /**
   * A place counts as the agent's program only when it answers these arguments with success; the
   * version shown is read from that same answer, out of both output streams.
   */
  versionArgs: readonly string[];
  inventoryArgs: readonly string[];
  /**
   * Set for Claude Code and Codex only, like the three fields below; Cursor and Antigravity leave
   * all four undefined.
   */
  marketplaceArgs?: readonly string[];
  marketplaceName?: string;
  canonicalMarketplaceSource?: string;
  legacyMarketplaceSources?: readonly string[];
  /** The batch file that npm makes on Windows, and the programs below its folder that it may stand for. */
  windowsNpmShim?: { shimName: string; entries: readonly { segments: readonly string[]; native: boolean }[] };
  /** On Windows the program opens a window, unless it is made to run this script beside it. */
  windowsElectronCliSegments?: readonly string[];
  /**
   * Set for Antigravity only. The first path that exists is taken, file or folder, so the order
   * decides when both the application and its IDE are installed.
   */
  applicationCandidates?: readonly string[];
}

/**
 * Keyed by the whole id type, so an agent added there does not compile until it has an entry here.
 */
export type HostTable = Readonly<Record<IntegrationHostId, IntegrationHostDefinition>>;

/** Where each keeps its settings and plugins, below the home. A variable may lead Claude Code and Codex elsewhere. */
export const agentFolders = {
  'claude-code': '.claude',
  codex: '.codex',
  cursor: '.cursor',
  antigravity: '.gemini',
} as const satisfies Record<IntegrationHostId, string>;

/** The IDE, an application of its own since 2.0, loads the same plugins. */
const ANTIGRAVITY_APPS = ['Antigravity', 'Antigravity IDE'];

export const minimumNodeMajor: Readonly<Record<IntegrationHostId, number>> = {
  'claude-code': 18,
  codex: 20,
  cursor: 20,
  antigravity: 20,
};

/**
 * Programs are sought below `discoveryHome`, while the legacy marketplace folder lies below
 * `home`, where the agent's own settings are. With `home` `/tmp/t` and `discoveryHome` `/home/u`
 * on Linux, `claude` is tried at `/home/u/.local/bin/claude`, but its legacy source is
 * `/tmp/t/.vextal/claude/marketplace`. Given `antigravityApplications` replace the usual places
 * entirely; an empty list means that none are tried.
 */
export function integrationHostDefinitions(
  platform: NodeJS.Platform,
  home: string,
  antigravityApplications?: readonly string[],
  discoveryHome = home,
): HostTable {
  const places = placesOn(platform, discoveryHome);
  const versionArgs = ['--version'];
  // Claude Code and Codex take the same subcommands, so both spread this. Antigravity's list is
  // asked for without `--json`, and Cursor lists extensions instead.
  const pluginManager = {
    versionArgs,
    inventoryArgs: ['plugin', 'list', '--json'],
    marketplaceArgs: ['plugin', 'marketplace', 'list', '--json'],
  };
  return {
    'claude-code': {
      hostId: 'claude-code',
      displayName: codingAgentNames['claude-code'],
      executableCandidates: places.claude,
      ...pluginManager,
      marketplaceName: 'vextal-ai',
      canonicalMarketplaceSource: 'vextal-ai/vextal-claude-plugin',
      legacyMarketplaceSources: [join(home, '.vextal', 'claude', 'marketplace')],
      windowsNpmShim: npmShim('claude', ['@anthropic-ai', 'claude-code'], ['cli.js']),
    },
    codex: {
      hostId: 'codex',
      displayName: codingAgentNames.codex,
      executableCandidates: places.codex,
      ...pluginManager,
      marketplaceName: 'vextal',
      canonicalMarketplaceSource: 'vextal-ai/vextal-codex-plugin',
      legacyMarketplaceSources: ['vextal-ai/vextal-claude-plugin'],
      windowsNpmShim: npmShim('codex', ['@openai', 'codex'], ['bin', 'codex.js']),
    },
    cursor: {
      hostId: 'cursor',
      displayName: codingAgentNames.cursor,
      executableCandidates: places.cursor,
      versionArgs,
      inventoryArgs: ['--list-extensions', '--show-versions'],
      windowsElectronCliSegments: ['resources', 'app', 'out', 'cli.js'],
    },
    antigravity: {
      hostId: 'antigravity',
      displayName: codingAgentNames.antigravity,
      executableCandidates: places.agy,
      versionArgs,
      inventoryArgs: ['plugin', 'list'],
      applicationCandidates: antigravityApplications ?? places.antigravityApplication,
    },
  };
}

function npmShim(command: string, packageName: string[], script: string[]) {
  const folder = ['node_modules', ...packageName];
  return {
    shimName: `${command}.cmd`,
    entries: [
      { segments: [...folder, 'bin', `${command}.exe`], native: true },
      { segments: [...folder, ...script], native: false },
    ],
  };
}

/**
 * Keyed by command, not by host id: `claude` serves `claude-code` and `agy` serves `antigravity`.
 * Each platform has to fill every key.
 */
type Places = Record<'claude' | 'codex' | 'cursor' | 'agy' | 'antigravityApplication', string[]>;

function placesOn(platform: NodeJS.Platform, home: string): Places {
  if (platform === 'win32') return placesOnWindows(home);
  // Whatever is neither Windows nor macOS gets the Linux-style folders.
  return platform === 'darwin' ? placesOnMac(home) : placesOnUnix(home);
}

function placesOnWindows(home: string): Places {
  // The bare name comes first, so a program on the search path wins over the one in `.local\bin`.
  // npm's `.cmd` files are not listed, since they are tried separately, after all of these.
  const command = (name: string) => [`${name}.exe`, join(home, '.local', 'bin', `${name}.exe`)];
  const local = join(home, 'AppData', 'Local');
  // Cursor has full paths only, to the application itself, which is then run through its `cli.js`.
  // `win32.join` gives backslashes whatever system the code runs on.
  return {
    claude: command('claude'),
    codex: command('codex'),
    cursor: [
      join(local, 'Programs', 'cursor', 'Cursor.exe'),
      win32.join('C:\\', 'Program Files', 'Cursor', 'Cursor.exe'),
    ],
    agy: command('agy'),
    antigravityApplication: ANTIGRAVITY_APPS.flatMap((name) => [
      join(local, 'Programs', name, `${name}.exe`),
      join(local, name, `${name}.exe`),
    ]),
  };
}

function placesOnMac(home: string): Places {
  // An app started from the Finder usually gets a short search path without Homebrew's folder, so
  // the bare name alone could miss these.
  const folders = [join(home, '.local', 'bin'), '/usr/local/bin', '/opt/homebrew/bin'];
  const inFolders = (name: string) => folders.map((folder) => join(folder, name));
  const inApplications = (path: string) => [`/Applications/${path}`, join(home, 'Applications', path)];
  // `flatMap` tries each bundle path in both Applications folders before going on to the next. The
  // three become six, and with the bare name and three folders Codex has ten candidates.
  const bundledCodex = [
    'ChatGPT.app/Contents/Resources/codex-cli/bin/codex',
    'ChatGPT.app/Contents/Resources/codex',
    'Codex.app/Contents/Resources/codex',
  ];
  return {
    claude: ['claude', ...inFolders('claude')],
    codex: ['codex', ...bundledCodex.flatMap(inApplications), ...inFolders('codex')],
    cursor: ['cursor', ...inApplications('Cursor.app/Contents/Resources/app/bin/cursor')],
    agy: ['agy', ...inFolders('agy')],
    antigravityApplication: ANTIGRAVITY_APPS.flatMap((name) => inApplications(`${name}.app`)),
  };
}

function placesOnUnix(home: string): Places {
  const folders = [
    ...['.local/bin', '.local/share/pnpm', '.npm-global/bin', '.volta/bin', '.bun/bin'].map((way) => join(home, way)),
    '/usr/local/bin',
    '/usr/bin',
    '/snap/bin',
  ];
  // The bare name must stay first: the search joins the first candidate to the folders of Node
  // managers, and an undetected agent is shown by it. With the eight folders, each command has
  // nine candidates.
  const command = (name: string) => [name, ...folders.map((folder) => join(folder, name))];
  return {
    claude: command('claude'),
    codex: command('codex'),
    cursor: command('cursor'),
    agy: command('agy'),
    antigravityApplication: [
      '/usr/bin/antigravity',
      '/opt/Antigravity/antigravity',
      '/opt/antigravity/antigravity',
      '/usr/bin/antigravity-ide',
      '/opt/Antigravity IDE/antigravity-ide',
      '/opt/antigravity-ide/antigravity-ide',
    ],
  };
}
