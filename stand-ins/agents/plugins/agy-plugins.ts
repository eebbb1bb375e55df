/** `agy plugin …`. It changes files through the app's door, so that a crash test can let it die in the midst of a copy. */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { rename } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { writeNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { type AgentHome, readJson } from '../agent-home.ts';
import { noted } from '../kept-list.ts';
import type { Commands } from '../run-command.ts';

export interface AgySettings {
  /** The names of the plugins that it has installed. Their versions only their folders say. */
  plugins: string[];
  /** Plays one from before 1.0.2: its plugins lie in its own folder, and it lists them as JSON. */
  isOlder: boolean;
  /** An install leaves out the file of this path, and claims success. */
  leavesOut: string;
  /** An install stops before each file for as long as there is something at this absolute path. */
  waitsWhile: string;
}

export class AgyPlugins {
  readonly #home: AgentHome;

  constructor(home: AgentHome) {
    this.#home = home;
  }

  commands(): Commands {
    return {
      'plugin list': () => this.#list(),
      'plugin install': ([folder = '']) => this.#install(folder),
      'plugin uninstall': ([name = '']) => this.#uninstall(name),
    };
  }

  #list(): string {
    const names = this.#recorded().filter((name) => existsSync(noted(this.#folder(name))));
    if (this.#home.settings<AgySettings>().isOlder) {
      const versionOf = (name: string) =>
        readJson<{ version: string }>(join(this.#folder(name), 'package.json')).version;
      const listed = names.map((name) => ({ name, version: versionOf(name), installed: true, enabled: true }));
      return JSON.stringify(listed);
    }
    if (names.length === 0) return 'No plugins installed.';
    // It tells no version of a plugin that it has from a folder.
    const entryOf = (name: string) => [`- ${name} (enabled)`, '    Source:     local', '    Components: 1 skill'];
    return ['Installed plugins:', ...names.flatMap(entryOf)].join('\n');
  }

  #folder(name: string): string {
    const { isOlder } = this.#home.settings<AgySettings>();
    return isOlder ? this.#home.path('plugins', name) : this.#home.path('..', 'config', 'plugins', name);
  }

  async #install(source: string): Promise<string> {
    const { name } = readJson<{ name: string }>(join(source, 'plugin.json'));
    if (!name) throw new Error(`${source} is not a plugin`);
    const { leavesOut, waitsWhile } = this.#home.settings<AgySettings>();
    const folder = this.#folder(name);
    await removeTree(folder);
    for (const entry of readdirSync(source, { recursive: true, withFileTypes: true })) {
      const way = relative(source, join(entry.parentPath, entry.name));
      if (!entry.isFile() || way === leavesOut) continue;
      await ensureFolder(dirname(join(folder, way)));
      while (waitsWhile && existsSync(waitsWhile)) await new Promise((resume) => setTimeout(resume, 20));
      await writeNewFile(join(folder, way), readFileSync(join(source, way)));
    }
    this.#home.change<AgySettings>({ plugins: [...new Set([...this.#recorded(), name])] });
    return `Installed ${name}.`;
  }

  async #uninstall(name: string): Promise<string> {
    if (!this.#recorded().includes(name)) throw new Error(`plugin ${name} is not installed`);
    const leaving = this.#home.path(`${name}.tmp`);
    await removeTree(leaving);
    await rename(this.#folder(name), leaving);
    await removeTree(leaving);
    this.#home.change<AgySettings>({ plugins: this.#recorded().filter((other) => other !== name) });
    return `Uninstalled ${name}.`;
  }

  #recorded(): string[] {
    return this.#home.settings<AgySettings>().plugins ?? [];
  }
}
