import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { noted } from './kept-list.ts';

/** What a stand-in agent keeps between its runs, in the configuration folder of the real one. */
export class AgentHome {
  readonly folder: string;

  constructor(folder: string) {
    this.folder = folder;
  }

  /** The folder that a variable names, or else the one of this name in the home folder. */
  static at(name: string, variable?: string): AgentHome {
    return new AgentHome((variable && process.env[variable]) || join(homedir(), name));
  }

  path(...names: string[]): string {
    return join(this.folder, ...names);
  }

  /** The agent's registry. Each of its parts names the members that it keeps there. */
  settings<Kept>(): Partial<Kept> {
    return readJson(this.path('stand-in.json'));
  }

  change<Kept>(change: Partial<Kept>): void {
    writeJson(this.path('stand-in.json'), { ...this.settings(), ...change });
  }

  /** Adds a line to the log that tests read. */
  note(event: string, detail?: unknown): void {
    mkdirSync(this.folder, { recursive: true });
    appendFileSync(this.path('stand-in.log'), `${JSON.stringify({ event, detail, pid: process.pid })}\n`);
  }
}

/** A missing file reads as an empty object; one that is no JSON fails. */
export function readJson<Contents>(path: string): Partial<Contents> {
  return existsSync(noted(path)) ? JSON.parse(readFileSync(path, 'utf8')) : {};
}

export function writeJson(path: string, value: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(`${path}.${process.pid}`, `${JSON.stringify(value, null, 2)}\n`);
  renameSync(`${path}.${process.pid}`, path);
}
