/** What the agents' plugin managers have in common. */
import { cpSync, rmSync } from 'node:fs';
import type { Commands } from '../run-command.ts';

export interface PluginManager {
  commands(): Commands;
  /** The folders from which a session runs the plugins that are installed and enabled. */
  atWork(): string[];
  /** Codex runs a plugin's hooks only once its user has approved them, and after each update anew. */
  hookTrust?: HookTrust;
}

export interface HookTrust {
  /** Of the plugins at work, the folders of those whose hooks may run. */
  approved(): string[];
  approveAll(): void;
}

/** A plugin's id is "<name>@<marketplace>". */
export function partsOfId(id = ''): { name: string; marketplace: string } {
  const [name = '', marketplace = ''] = id.split('@');
  return { name, marketplace };
}

export function copyAfresh(from: string, to: string): void {
  rmSync(to, { recursive: true, force: true });
  cpSync(from, to, { recursive: true });
}

export function without<Value>(record: Record<string, Value> | undefined, key: string): Record<string, Value> {
  return Object.fromEntries(Object.entries(record ?? {}).filter(([other]) => other !== key));
}

export const indented = (value: unknown) => JSON.stringify(value, null, 2);
