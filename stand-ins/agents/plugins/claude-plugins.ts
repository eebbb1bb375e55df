/** `claude plugin …` in the user's scope, for marketplaces that are folders. */
import { existsSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import { type AgentHome, readJson, writeJson } from '../agent-home.ts';
import type { Commands } from '../run-command.ts';
import { copyAfresh, indented, type PluginManager, partsOfId, without } from './plugin-manager.ts';

/**
 * The home's `settings()` and `change()` hold this, while the user's `settings.json` is read and
 * written by its path.
 */
interface Registry {
  /** Their folders, by name. */
  marketplaces: Record<string, string>;
  /** Their recorded versions, by id. */
  plugins: Record<string, string>;
}

/** What is ours in the user's `settings.json`. */
interface UserSettings {
  /**
   * By plugin id, such as "vextal@vextal-ai". An id without an entry counts as disabled.
   */
  enabledPlugins: Record<string, boolean>;
  extraKnownMarketplaces: Record<string, unknown>;
}

/**
 * Readers still check `owner` and `plugins` for being absent, since a manifest is whatever the
 * folder holds.
 */
interface Marketplace {
  name: string;
  owner: { name?: string };
  plugins: { name: string; source: string }[];
}

/**
 * It is only appended to `plugin list` and has no entry in the registry, so enabling or
 * uninstalling it by id fails as not installed.
 */
const BUILT_IN = { id: 'cc-plugin-verbs@builtin', version: 'unknown', scope: 'user', enabled: true };

const marketplaceIn = (folder: string) => readJson<Marketplace>(join(folder, '.claude-plugin', 'marketplace.json'));
const versionIn = (folder: string) =>
  readJson<{ version: string }>(join(folder, '.claude-plugin', 'plugin.json')).version;

/**
 * Three places are kept in step here: the registry with folders and versions, the user's
 * `settings.json` with what is declared and enabled, and the cache with a copy per version.
 * Methods check that a plugin is installed or offered before they change any of them, so a wrong
 * id leaves all three as they were.
 */
export class ClaudePlugins implements PluginManager {
  readonly #home: AgentHome;

  constructor(home: AgentHome) {
    this.#home = home;
  }

  /**
   * A missing argument becomes an empty string, which the lookups turn down with their own
   * message. For `marketplace add` it resolves to the current folder instead. The id has to come
   * first, as `--keep-data` is looked for only after it.
   */
  commands(): Commands {
    return {
      'plugin list': () => indented([...this.#listed(), BUILT_IN]),
      'plugin install': ([id = '']) => this.#install(id),
      'plugin update': ([id = '']) => this.#update(id),
      'plugin uninstall': ([id = '', ...options]) => this.#uninstall(id, options.includes('--keep-data')),
      'plugin enable': ([id = '']) => this.#setEnabled(id, true),
      'plugin disable': ([id = '']) => this.#setEnabled(id, false),
      'plugin marketplace list': () => indented(this.#listedMarketplaces()),
      'plugin marketplace add': ([folder = '']) => this.#addMarketplace(resolve(folder)),
      'plugin marketplace remove': ([name = '']) => this.#removeMarketplace(name),
    };
  }

  /** A plugin runs from its marketplace's folder, and not from its copy in the cache. */
  atWork(): string[] {
    // `flatMap` drops the empty array, so a plugin that is disabled, or that its marketplace no
    // longer lists, adds no folder.
    return this.#listed().flatMap(({ enabled, readFromFolder }) => (enabled && readFromFolder) || []);
  }

  /**
   * Starts from the recorded versions and adds what settings and marketplace say now. `version` is
   * thus the installed one and `folderVersion` the one on offer, and they differ until an update.
   */
  #listed() {
    return Object.entries(this.#registry().plugins).map(([id, version]) => {
      const readFromFolder = this.#sourceOf(id);
      const enabled = this.#settings().enabledPlugins?.[id] === true;
      // Without a source this stays undefined, and spreading undefined adds no keys.
      const source = readFromFolder && {
        folderVersion: versionIn(readFromFolder),
        mcpServers: readJson<{ mcpServers: unknown }>(join(readFromFolder, '.mcp.json')).mcpServers,
      };
      // A folder whose path is not absolute on this system counts as not found, as `C:\m` does on
      // Linux, even though the registry has it.
      const isKnown = this.#listedMarketplaces().some(({ name }) => name === partsOfId(id).marketplace);
      const errorDetails = isKnown ? undefined : [{ type: 'marketplace-not-found' }];
      const installPath = this.#cached(id, version);
      return { id, version, scope: 'user', enabled, installPath, readFromFolder, errorDetails, ...source };
    });
  }

  /** One by a path of Windows is ignored on any other system. */
  #listedMarketplaces() {
    const { marketplaces } = this.#registry();
    return Object.entries(marketplaces).flatMap(([name, path]) =>
      isAbsolute(path) ? { name, source: 'directory', path, installLocation: path } : [],
    );
  }

  /** A name that is taken is pointed to the new folder. */
  #addMarketplace(path: string): string {
    const { name, owner } = marketplaceIn(path);
    if (!name || !owner?.name) throw new Error(`Failed to add marketplace: ${path} has no valid manifest`);
    // The settings are read before the registry is changed: if `settings.json` can't be parsed,
    // this throws and the marketplace is not half added.
    const declared = { ...this.#settings().extraKnownMarketplaces, [name]: { source: { source: 'directory', path } } };
    this.#home.change<Registry>({ marketplaces: { ...this.#registry().marketplaces, [name]: path } });
    this.#changeSettings({ extraKnownMarketplaces: declared });
    return `✔ Successfully added marketplace: ${name} (declared in user settings)`;
  }

  #removeMarketplace(name: string): string {
    const declared = this.#settings().extraKnownMarketplaces;
    // The user's settings decide here, so a marketplace that is only in the registry can't be
    // removed.
    if (!declared?.[name]) {
      throw new Error(`Failed to remove marketplace: Marketplace '${name}' is not declared in user settings.`);
    }
    this.#changeSettings({ extraKnownMarketplaces: without(declared, name) });
    // Where the user's settings are also the project's, as in the home folder, those seem to declare it still: it stays.
    if (join(realpathSync('.'), '.claude') !== realpathSync(this.#home.folder)) {
      // Each uninstall rewrites `plugins` but leaves `marketplaces` alone, so this one reading
      // serves both the loop and the change after it. The plugins' data goes too, as `keepData` is
      // false.
      const { marketplaces, plugins } = this.#registry();
      for (const id of Object.keys(plugins)) if (partsOfId(id).marketplace === name) this.#uninstall(id, false);
      this.#home.change<Registry>({ marketplaces: without(marketplaces, name) });
    }
    return `✔ Successfully removed marketplace: ${name} (from user settings)`;
  }

  /** What is installed keeps its recorded version, whatever the marketplace has now. */
  #install(id: string): string {
    // Has to be asked before `#record`, which writes the very entry that is tested.
    const wasInstalled = Boolean(this.#registry().plugins[id]);
    if (!wasInstalled) this.#record(id);
    // Comes after `#record`, because it throws for an id without a recorded version. Installing
    // again therefore also turns a disabled plugin back on.
    this.#setEnabled(id, true);
    return wasInstalled
      ? `✔ Plugin "${id}" is already installed (scope: user)`
      : `✔ Successfully installed plugin: ${id} (scope: user)`;
  }

  /**
   * Any difference counts as an update, a lower version too: with 1.2.0 installed and 1.1.0 in the
   * folder, 1.1.0 is recorded. The old copy is marked only once the new one is in place.
   */
  #update(id: string): string {
    const before = this.#installedVersion(id);
    if (versionIn(this.#requireSource(id)) === before) return `✔ ${id} is already at the latest version (${before}).`;
    const after = this.#record(id);
    this.#orphan(id, before);
    return `✔ Plugin "${id}" updated from ${before} to ${after} for scope user. Restart to apply changes.`;
  }

  #uninstall(id: string, keepData: boolean): string {
    // Needs the recorded version to find the copy, so it runs before the entry is dropped. It also
    // stops the uninstall of a plugin that is not installed.
    this.#orphan(id, this.#installedVersion(id));
    this.#home.change<Registry>({ plugins: without(this.#registry().plugins, id) });
    this.#changeSettings({ enabledPlugins: without(this.#settings().enabledPlugins, id) });
    // The data folder has a dash for the at sign: "vextal@vextal-ai" keeps its data in
    // `vextal-vextal-ai`.
    if (!keepData) rmSync(this.#home.path('plugins', 'data', id.replace('@', '-')), { recursive: true, force: true });
    return `✔ Successfully uninstalled plugin: ${id} (scope: user)`;
  }

  #setEnabled(id: string, enabled: boolean): string {
    // Called only for its error when the plugin is not installed.
    this.#installedVersion(id);
    this.#changeSettings({ enabledPlugins: { ...this.#settings().enabledPlugins, [id]: enabled } });
    return `✔ Successfully ${enabled ? 'enabled' : 'disabled'} plugin: ${id}`;
  }

  /** Copies the marketplace's plugin to the cache, and notes and answers its version. */
  #record(id: string): string {
    const source = this.#requireSource(id);
    const version = versionIn(source) ?? 'unknown';
    // The target is emptied first, so a version that comes back loses the `.orphaned_at` mark of
    // its earlier copy.
    copyAfresh(source, this.#cached(id, version));
    this.#home.change<Registry>({ plugins: { ...this.#registry().plugins, [id]: version } });
    return version;
  }

  /** A copy that is no longer needed stays, marked, for the sessions that still run. */
  #orphan(id: string, version: string): void {
    const folder = this.#cached(id, version);
    // The copy may already be gone from the cache, and writing the mark would then fail.
    if (existsSync(folder)) writeFileSync(join(folder, '.orphaned_at'), String(Date.now()));
  }

  #installedVersion(id: string): string {
    const version = this.#registry().plugins[id];
    if (!version) throw new Error(`Plugin "${id}" not found in installed plugins`);
    return version;
  }

  /**
   * Goes from the id's marketplace to its folder, then to the manifest's entry, whose `source` is
   * relative to that folder: `./p` in `/m` gives `/m/p`. Undefined where either step finds
   * nothing.
   */
  #sourceOf(id: string): string | undefined {
    const { name, marketplace } = partsOfId(id);
    const folder = this.#registry().marketplaces[marketplace];
    const listed = folder && marketplaceIn(folder).plugins?.find((plugin) => plugin.name === name);
    return listed ? join(folder, listed.source) : undefined;
  }

  #requireSource(id: string): string {
    const source = this.#sourceOf(id);
    const { name, marketplace } = partsOfId(id);
    if (!source) throw new Error(`Plugin "${name}" not found in marketplace "${marketplace}".`);
    return source;
  }

  /**
   * The version is part of the path, so an old and a new copy can lie side by side.
   */
  #cached(id: string, version: string): string {
    const { name, marketplace } = partsOfId(id);
    return this.#home.path('plugins', 'cache', marketplace, name, version);
  }

  #registry(): Registry {
    // The empty records come first, so a home that has saved nothing yet still gives something to
    // look up and spread.
    return { marketplaces: {}, plugins: {}, ...this.#home.settings<Registry>() };
  }

  /**
   * Any key may be absent, hence `Partial`. Whatever makes `readJson` throw is reported as bad
   * syntax.
   */
  #settings(): Partial<UserSettings> {
    const path = this.#home.path('settings.json');
    try {
      return readJson(path);
    } catch {
      throw new Error(`Invalid JSON syntax in settings file at ${path}`);
    }
  }

  /** Where the file is a link, what it leads to is written. */
  #changeSettings(change: Partial<UserSettings>): void {
    const path = this.#home.path('settings.json');
    // The merge is shallow: other top-level keys survive, but a key in `change` is replaced whole.
    // Callers therefore pass the full record, not just the entry they alter.
    writeJson(existsSync(path) ? realpathSync(path) : path, { ...this.#settings(), ...change });
  }
}
