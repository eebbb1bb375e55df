/** The folders in which the app lays a plugin out itself, and the names that stand beside the plugin there. */
import { lstat, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { resolveHomeDirectory } from '../files/home-paths.ts';

export interface ManagedPluginPaths {
  /** With the home's links resolved. It need not exist, unless it was asked for with `create`. */
  parent: string;
  destination: string;
  backup: string;
  journal: string;
}

const CURSOR_ROOT = ['.cursor', 'plugins', 'local'];
const ANTIGRAVITY_ROOT = ['.gemini', 'config', 'plugins'];

/** Cursor's plugin as journals name it. */
export const CURSOR_PLUGIN_RELATIVE_HOME = '.cursor/plugins/local/vextal';

export const managedCursorPaths = (home: string, create: boolean) => managedPaths('Cursor', home, CURSOR_ROOT, create);
export const managedAntigravityPaths = (home: string, create: boolean) =>
  managedPaths('Antigravity', home, ANTIGRAVITY_ROOT, create);

/** The plugin's folder as plans name it: below the home as configured, with no link resolved. */
export const managedCursorPluginPath = (home: string) => join(home, ...CURSOR_ROOT, 'vextal');
export const managedAntigravityPluginPath = (home: string) => join(home, ...ANTIGRAVITY_ROOT, 'vextal');

async function managedPaths(host: string, home: string, root: string[], create: boolean): Promise<ManagedPluginPaths> {
  const realHome = await realpath(home);
  if (!(await lstat(realHome)).isDirectory()) throw new Error(`${host} home is not a regular directory`);
  const parent = await resolveHomeDirectory(realHome, root, create, `${host} managed plugin`);
  return {
    parent,
    destination: join(parent, 'vextal'),
    backup: join(parent, '.vextal.tarrowind-backup'),
    journal: join(parent, '.vextal.tarrowind-swap.json'),
  };
}
