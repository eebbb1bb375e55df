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
      'plugin list': () => JSON.stringify(this.#listed()),
      'plugin install': ([folder = '']) => this.#install(folder),
      'plugin uninstall': ([name = '']) => this.#uninstall(name),
    };
  }

  #listed() {
    return this.#recorded().flatMap((name) => {
      const folder = this.#home.path('plugins', name);
      if (!existsSync(noted(folder))) return [];
      const { version } = readJson<{ version: string }>(join(folder, 'package.json'));
      return { name, version, installed: true, enabled: true };
    });
  }

  async #install(source: string): Promise<string> {
    const { name } = readJson<{ name: string }>(join(source, 'plugin.json'));
    if (!name) throw new Error(`${source} is not a plugin`);
    const { leavesOut, waitsWhile } = this.#home.settings<AgySettings>();
    const folder = this.#home.path('plugins', name);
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
    await rename(this.#home.path('plugins', name), leaving);
    await removeTree(leaving);
    this.#home.change<AgySettings>({ plugins: this.#recorded().filter((other) => other !== name) });
    return `Uninstalled ${name}.`;
  }

  #recorded(): string[] {
    return this.#home.settings<AgySettings>().plugins ?? [];
  }
}
