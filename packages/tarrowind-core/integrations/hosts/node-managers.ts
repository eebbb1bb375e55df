/** Where version managers of Node put what npm installs. An app started from the desktop has none of it on `PATH`. */
import { readdir } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';

const MAX_VERSIONS = 40;
/**
 * Four digits at most keep each part below 10,000, which `rank` depends on.
 */
const VERSION_NAME = /^v?\d{1,4}\.\d{1,4}\.\d{1,4}$/;

/**
 * Node's file functions throw on a path with a NUL, so such a path is refused here.
 */
export function isSearchableFolder(path: string | undefined): path is string {
  return path !== undefined && isAbsolute(path) && !path.includes('\0');
}

/** The `bin` folders in search order, whether or not they exist. */
export async function nodeManagerBinDirs(
  home: string,
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): Promise<string[]> {
  // A relative home would make each fallback below relative too.
  if (platform === 'win32' || !isSearchableFolder(home)) return [];
  const root = (override: string | undefined, usual: string) =>
    isSearchableFolder(override) ? override : join(home, usual);
  const usualFnmRoots = ['.local/share/fnm', 'Library/Application Support/fnm', '.fnm'].map((name) => join(home, name));
  const folders = await Promise.all([
    join(root(env.VOLTA_HOME, '.volta'), 'bin'),
    ...[env.FNM_DIR, ...usualFnmRoots]
      .filter(isSearchableFolder)
      .flatMap((fnm) => [
        join(fnm, 'aliases/default/bin'),
        newestFirst(join(fnm, 'node-versions'), 'installation/bin'),
      ]),
    newestFirst(join(root(env.NVM_DIR, '.nvm'), 'versions/node'), 'bin'),
    newestFirst(join(root(env.ASDF_DATA_DIR, '.asdf'), 'installs/nodejs'), 'bin'),
    newestFirst(join(root(env.MISE_DATA_DIR, '.local/share/mise'), 'installs/node'), 'bin'),
    join(root(env.N_PREFIX, 'n'), 'bin'),
  ]);
  // A Set keeps the first place of a repeated path, so an `FNM_DIR` equal to a usual root is
  // searched early and once.
  return [...new Set(folders.flat())];
}

async function newestFirst(folder: string, inside: string): Promise<string[]> {
  // A manager that is not installed has no such folder, and simply adds nothing.
  const names = await readdir(folder).catch(() => []);
  return names
    .filter((name) => VERSION_NAME.test(name))
    .sort((a, b) => rank(b) - rank(a))
    .slice(0, MAX_VERSIONS)
    .map((name) => join(folder, name, inside));
}

/**
 * Reads the three parts as digits to the base 10,000: `v20.11.1` gives 2,000,110,001 and `20.9.0`
 * gives 2,000,090,000, so 11 ranks above 9, which a comparison as text would reverse.
 */
function rank(version: string): number {
  return version
    .replace('v', '')
    .split('.')
    .reduce((sum, part) => sum * 10_000 + Number(part), 0);
}
