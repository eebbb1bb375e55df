/** The extensions of Cursor: a folder each in `.cursor/extensions`, and a list of them beside the folders. */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { type AgentHome, writeJson } from '../agent-home.ts';
import type { Commands } from '../run-command.ts';

/**
 * `relativeLocation` is the folder's name below `extensions`, and the one that an uninstall
 * deletes by.
 */
interface RegisteredExtension {
  identifier: { id: string };
  version: string;
  relativeLocation: string;
  location: { path: string };
}

export interface CursorSettings {
  /** Once an extension is uninstalled, Cursor has this version of it, as if its settings sync had brought it back. */
  versionAfterUninstall: string;
}

/**
 * The list alone decides what is installed, so each change to a folder goes with a rewrite of the
 * list.
 */
export class CursorExtensions {
  readonly #home: AgentHome;

  constructor(home: AgentHome) {
    this.#home = home;
  }

  commands(): Commands {
    return {
      '--list-extensions --show-versions': () =>
        this.#registered()
          .map(({ identifier, version }) => `${identifier.id}@${version}`)
          .join('\n'),
      '--uninstall-extension': ([id = '']) => this.#uninstall(id),
    };
  }

  /** Registers an extension and writes its `package.json`. */
  install(id: string, version: string): void {
    // "acme.tool" gives the publisher `acme` and the name `tool`; with version 1.0.0 its folder is
    // `acme.tool-1.0.0`.
    const [publisher, name] = id.split('.');
    const relativeLocation = `${id}-${version}`;
    const path = this.#home.path('extensions', relativeLocation);
    writeJson(`${path}/package.json`, { name, publisher, version });
    // Appends without looking for the same id, so two versions of it can be registered together.
    this.#register([...this.#registered(), { identifier: { id }, version, relativeLocation, location: { path } }]);
  }

  #uninstall(id: string): string {
    const registered = this.#registered();
    // Ids are compared without regard to case.
    const found = registered.find(({ identifier }) => identifier.id.toLowerCase() === id.toLowerCase());
    if (!found) throw new Error(`Extension '${id}' is not installed.`);
    rmSync(this.#home.path('extensions', found.relativeLocation), { recursive: true, force: true });
    // Compares the entry itself and not its id, so another version of the same extension stays
    // registered.
    this.#register(registered.filter((other) => other !== found));
    const { versionAfterUninstall } = this.#home.settings<CursorSettings>();
    // Has to follow the rewrite of the list, because `install` reads it again and appends to it.
    if (versionAfterUninstall) this.install(id, versionAfterUninstall);
    return `Extension '${id}' was successfully uninstalled!`;
  }

  #registered(): RegisteredExtension[] {
    const path = this.#home.path('extensions', 'extensions.json');
    // Before the first install there is no list, which counts as empty.
    return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : [];
  }

  #register(extensions: RegisteredExtension[]): void {
    writeJson(this.#home.path('extensions', 'extensions.json'), extensions);
  }
}
