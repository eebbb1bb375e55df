/** `codex plugin …`, for marketplaces that are folders. */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { compareVersions } from '@tarrowind/core/integrations/versions.ts';
import { type AgentHome, readJson } from '../agent-home.ts';
import { noted } from '../kept-list.ts';
import type { Commands } from '../run-command.ts';
import { copyAfresh, indented, type PluginManager, partsOfId, without } from './plugin-manager.ts';

/**
 * Commands go by this record. `config.toml` is written alongside it, and is asked only whether a
 * plugin is turned off.
 */
interface Registry {
  /** Their folders, by name. */
  marketplaces: Record<string, string>;
  /** The installed ones, by id. Which version is installed, the cache alone says. */
  plugins: Record<string, true>;
  /** The version of each whose hooks the user has approved, by id. */
  approvedHooks: Record<string, string>;
}

interface Marketplace {
  name: string;
  plugins: { name: string; source: { path: string } }[];
}

const marketplaceIn = (folder: string) => readJson<Marketplace>(join(folder, '.agents', 'plugins', 'marketplace.json'));

/**
 * An installed plugin needs both an entry in the registry and a version folder in the cache, and
 * it shows up only while its marketplace is registered. `#marketplaces`, `#offered`, `#listed` and
 * `#enabled` each narrow or extend the one before, so an error in the first reaches sessions,
 * lists and hooks alike.
 */
export class CodexPlugins implements PluginManager {
  readonly #home: AgentHome;

  constructor(home: AgentHome) {
    this.#home = home;
  }

  commands(): Commands {
    return {
      'plugin list': () => indented({ installed: this.#listed(), available: [] }),
      'plugin add': ([id = '']) => this.#add(id),
      'plugin remove': ([id = '']) => this.#remove(id),
      'plugin marketplace list': () => indented({ marketplaces: this.#marketplaces() }),
      'plugin marketplace add': ([folder = '']) => this.#addMarketplace(resolve(folder)),
      'plugin marketplace remove': ([name = '']) => this.#removeMarketplace(name),
    };
  }

  /**
   * These are folders in the cache, so a change in the marketplace's folder has no effect until
   * the plugin is added again.
   */
  atWork(): string[] {
    return this.#enabled().map(({ folder }) => folder);
  }

  /**
   * Approval is tied to a version. An update needs no reset: the recorded version simply stops
   * matching.
   */
  readonly hookTrust = {
    approved: () => this.#enabled().flatMap(({ folder, trustStatus }) => (trustStatus === 'trusted' ? folder : [])),
    approveAll: () => {
      // The record is built anew from the enabled plugins, so an earlier approval of one that is
      // turned off now is not carried over.
      const approvedHooks = Object.fromEntries(this.#enabled().map(({ pluginId, version }) => [pluginId, version]));
      this.#home.change<Registry>({ approvedHooks });
      for (const [id, version] of Object.entries(approvedHooks))
        this.#setTable(`hooks.state."${id}"`, `trusted_hash = "${version}"\n`);
    },
  };

  /** As its app server lists them. */
  hooks(): object[] {
    return this.#enabled().flatMap(({ pluginId, folder, trustStatus }) => {
      const { hooks = {} } = readJson<{ hooks: object }>(join(folder, 'hooks', 'hooks.json'));
      // The plugin's file writes `SessionStart` where the list has `sessionStart`. There is one
      // entry per event, however many commands it has.
      const eventNames = Object.keys(hooks).map((event) => event.replace(/^./, (letter) => letter.toLowerCase()));
      return eventNames.map((eventName) => ({ eventName, pluginId, enabled: true, trustStatus }));
    });
  }

  #enabled() {
    const { approvedHooks } = this.#registry();
    return this.#listed().flatMap(({ enabled, pluginId, version }) => {
      const approved = approvedHooks[pluginId];
      // With 1.0.0 approved and 1.1.0 installed this is 'modified'; with nothing approved it is
      // 'untrusted'.
      const trustStatus = approved === version ? 'trusted' : approved ? 'modified' : 'untrusted';
      return enabled ? { pluginId, version, folder: join(this.#cache(pluginId), version), trustStatus } : [];
    });
  }

  /** One registered folder that is gone fails every list. */
  #marketplaces() {
    const registered = Object.entries(this.#registry().marketplaces);
    // Only the presence of a name is checked, not whether it is the registered one. Adding and
    // removing a marketplace don't pass through here, so one whose folder is gone can still be
    // removed.
    const gone = registered.filter(([, root]) => !marketplaceIn(root).name);
    if (gone.length > 0) {
      const problem = 'marketplace root does not contain a supported manifest';
      const problems = gone.map(([name, root]) => `\n- \`${name}\` at ${root}: ${problem}`);
      throw new Error(`failed to load marketplace(s):${problems.join('')}`);
    }
    return registered.map(([name, root]) => ({
      name,
      root,
      marketplaceSource: { sourceType: 'local', source: root },
    }));
  }

  /** What the registered marketplaces have, installed or not. */
  #offered() {
    // The id takes the name under which the marketplace is registered, so ids match the keys of
    // the registry.
    return this.#marketplaces().flatMap(({ name: marketplaceName, root, marketplaceSource }) =>
      (marketplaceIn(root).plugins ?? []).map(({ name, source }) => ({
        pluginId: `${name}@${marketplaceName}`,
        name,
        marketplaceName,
        source: { source: 'local', path: join(root, source.path) },
        marketplaceSource,
      })),
    );
  }

  #listed() {
    return this.#offered().flatMap((plugin) => {
      const cache = this.#cache(plugin.pluginId);
      // Takes the last version in the order of `compareVersions`. While `#add` replaces a version,
      // the old and the new folder can both be there. An empty cache folder gives undefined, and
      // the plugin is left out.
      const version = existsSync(noted(cache)) && readdirSync(cache).sort(compareVersions).at(-1);
      if (!version || !this.#registry().plugins[plugin.pluginId]) return [];
      return { ...plugin, version, installed: true, enabled: !this.#isTurnedOff(plugin.pluginId) };
    });
  }

  /** As the user does it, in their own settings. */
  #isTurnedOff(id: string): boolean {
    const path = this.#home.path('config.toml');
    // Matches the exact text, so `enabled = false` has to be the line right below the table's
    // header.
    return existsSync(noted(path)) && readFileSync(path, 'utf8').includes(`[plugins."${id}"]\nenabled = false\n`);
  }

  #addMarketplace(folder: string): string {
    const { name } = marketplaceIn(folder);
    if (!name) throw new Error('marketplace root does not contain a supported manifest');
    const { marketplaces } = this.#registry();
    // Adding the same folder again succeeds without a change, while another folder under a taken
    // name is an error.
    if (marketplaces[name] === folder) return `Marketplace \`${name}\` is already added from ${folder}.`;
    if (marketplaces[name]) {
      throw new Error(
        `marketplace '${name}' is already added from a different source; remove it before adding this source`,
      );
    }
    this.#home.change<Registry>({ marketplaces: { ...marketplaces, [name]: folder } });
    // `JSON.stringify` adds the quotes and doubles backslashes, as a basic string in TOML needs:
    // `C:\m` becomes `"C:\\m"`.
    this.#setTable(`marketplaces.${name}`, `source_type = "local"\nsource = ${JSON.stringify(folder)}\n`);
    return `Added marketplace \`${name}\` from ${folder}.`;
  }

  #removeMarketplace(name: string): string {
    const { marketplaces } = this.#registry();
    if (!marketplaces[name]) throw new Error(`marketplace \`${name}\` is not configured or installed`);
    // Installed plugins keep their entries and cached copies. They only vanish from the lists,
    // which start from the registered marketplaces.
    this.#home.change<Registry>({ marketplaces: without(marketplaces, name) });
    this.#setTable(`marketplaces.${name}`);
    return `Removed marketplace \`${name}\`.`;
  }

  /** Every other cached version goes, though tasks may still run from it. */
  #add(id: string): string {
    const { name, marketplace } = partsOfId(id);
    const source = this.#offered().find(({ pluginId }) => pluginId === id)?.source.path;
    if (!source) throw new Error(`plugin \`${name}\` was not found in marketplace \`${marketplace}\``);
    // A plugin without a version is cached under `local`.
    const { version = 'local' } = readJson<{ version: string }>(join(source, '.codex-plugin', 'plugin.json'));
    const cache = this.#cache(id);
    // Taken when only other versions are cached, say 1.0.0 while 1.1.0 is offered. The new folder
    // is copied in before the old ones go. A first install takes the other branch.
    if (existsSync(cache) && !existsSync(join(cache, version))) {
      // Read before the copy, or the new version would be among those removed.
      const others = readdirSync(cache);
      copyAfresh(source, join(cache, version));
      for (const other of others) rmSync(join(cache, other), { recursive: true });
    } else {
      // The same version again: the plugin's whole cache is a new folder afterwards.
      copyAfresh(source, join(`${cache}.new`, version));
      // The finished copy waits beside the cache, because a folder can't be renamed onto one that
      // has content. `force` covers the first install, which has nothing to remove.
      rmSync(cache, { recursive: true, force: true });
      renameSync(`${cache}.new`, cache);
    }
    this.#home.change<Registry>({ plugins: { ...this.#registry().plugins, [id]: true } });
    // Replaces the whole table, so adding a plugin again also turns it back on.
    this.#setTable(`plugins."${id}"`, 'enabled = true\n');
    return `Added plugin \`${name}\` from marketplace \`${marketplace}\`.`;
  }

  /**
   * A plugin that is not installed is removed without complaint. Its approval stays recorded, so
   * the same version added again is trusted at once.
   */
  #remove(id: string): string {
    const { name, marketplace } = partsOfId(id);
    // Comes before the removal, since without a plugin name the cache path would be the
    // marketplace's whole folder.
    if (!name || !marketplace) throw new Error('a plugin is named as <plugin>@<marketplace>');
    rmSync(this.#cache(id), { recursive: true, force: true });
    this.#home.change<Registry>({ plugins: without(this.#registry().plugins, id) });
    this.#setTable(`plugins."${id}"`);
    return indented({ pluginId: id, name, marketplaceName: marketplace });
  }

  /** Codex keeps its registry in the user's `config.toml`, which so changes under the app's hands. No body: it goes. */
  #setTable(name: string, body?: string): void {
    const path = this.#home.path('config.toml');
    const text = existsSync(path) ? readFileSync(path, 'utf8') : '';
    // Matches the header at the start of the text or of a line, and the `key = value` lines right
    // below it; a blank line or another header ends the table. The first group holds the line
    // break before the header, so that a replacement can put it back.
    const table = new RegExp(`(^|\\n)\\[${RegExp.escape(name)}\\]\\n(\\w+ = .*\\n)*`);
    const written = (before: string) => (body === undefined ? '' : `${before}[${name}]\n${body}`);
    // A new table is set off by a blank line, except in an empty file. Removing it takes that
    // blank line too, so `a = 1` is left as it was before. The replacement is a function, so a `$`
    // in the body stays literal.
    const changed = table.test(text)
      ? text.replace(table, (_, before) => written(before))
      : text + written(text && '\n');
    // Removing a table that isn't there neither touches the file nor creates it.
    if (changed !== text) writeFileSync(path, changed);
  }

  /**
   * Holds one folder per version, unlike the registry, which has no versions.
   */
  #cache(id: string): string {
    const { name, marketplace } = partsOfId(id);
    return this.#home.path('plugins', 'cache', marketplace, name);
  }

  #registry(): Registry {
    return { marketplaces: {}, plugins: {}, approvedHooks: {}, ...this.#home.settings<Registry>() };
  }
}
