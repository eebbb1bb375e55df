/**
 * The texts of the user's command `vextal`, which starts the tool inside the installed plugin. A launcher is known for
 * ours by its exact text, so a change here makes strangers of those that are already installed.
 */
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { managedRuntimeLaunchers } from '../runtime/launcher-texts.ts';

// The file has no extension, so a package.json above it decides what kind of module it is: only import() works in both.
// It begins with "void" because the line before it, in the form for two languages, ends without a semicolon.
const OPENING = `void (async () => {
  const fs = await import('node:fs');
  const { basename, join } = await import('node:path');
  const { pathToFileURL } = await import('node:url');
  const home = (await import('node:os')).homedir();
  const status = (path) => fs.lstatSync(path, { throwIfNoEntry: false });
  const fail = (error) => {
    process.stderr.write('vextal: ' + (error instanceof Error ? error.message : error) + '\\n');
    process.exit(1);
  };`;

const CURSOR_BODY = `
  const dispatcher = join(home, '.cursor', 'plugins', 'local', 'vextal', 'dist', 'cli', 'main.js');
  if (!fs.lstatSync(dispatcher).isFile()) throw new Error('Unsafe Vextal native Cursor dispatcher: ' + dispatcher);
  await import(pathToFileURL(dispatcher).href).catch(fail);`;

const CACHE_ROOTS = {
  'claude-code': `join(home, '.claude', 'plugins', 'cache', 'vextal-ai', 'vextal')`,
  codex: `join(process.env.CODEX_HOME || join(home, '.codex'), 'plugins', 'cache', 'vextal', 'vextal')`,
};

const marketplaceBody = (hostId: keyof typeof CACHE_ROOTS) => String.raw`
  const cacheRoot = ${CACHE_ROOTS[hostId]};
  const managedRoot = join(home, '.config', 'vextal', 'native-marketplaces', '${hostId}');
  const pointer = join(managedRoot, 'active.json');
  const activeRelease = () => {
    if (!status(pointer).isFile()) throw new Error('Unsafe native release pointer');
    const directory = JSON.parse(fs.readFileSync(pointer, 'utf8'))?.directory;
    if (typeof directory !== 'string' || directory !== basename(directory) || !/^[0-9].*-[a-f0-9]{64}$/.test(directory)) {
      throw new Error('Invalid native release pointer');
    }
    const dispatcher = join(managedRoot, directory, 'vextal', 'dist', 'cli', 'main.js');
    if (!status(dispatcher)?.isFile()) throw new Error('Unsafe native dispatcher');
    return dispatcher;
  };
  const VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([0-9A-Za-z.-]+))?(?:\+[0-9A-Za-z.-]+)?$/;
  const compareIdentifiers = (a, b) => {
    if (a === undefined || b === undefined) return a === undefined ? -1 : 1;
    const [aIsNumber, bIsNumber] = [/^\d+$/.test(a), /^\d+$/.test(b)];
    if (aIsNumber !== bIsNumber) return aIsNumber ? -1 : 1;
    return aIsNumber ? a - b : a.localeCompare(b);
  };
  const compareVersions = (a, b) => {
    const byNumbers = a[1] - b[1] || a[2] - b[2] || a[3] - b[3];
    if (byNumbers || !a[4] || !b[4]) return byNumbers || !a[4] - !b[4];
    const [left, right] = [a[4].split('.'), b[4].split('.')];
    for (let at = 0; at < Math.max(left.length, right.length); at++) {
      const order = compareIdentifiers(left[at], right[at]);
      if (order) return order;
    }
    return 0;
  };
  const highestCached = () => {
    const dispatcherOf = (version) => join(cacheRoot, version[0], 'dist', 'cli', 'main.js');
    const highest = fs
      .readdirSync(cacheRoot, { withFileTypes: true })
      .map((entry) => entry.isDirectory() && VERSION.exec(entry.name))
      .filter((version) => version && status(dispatcherOf(version))?.isFile())
      .sort(compareVersions)
      .pop();
    if (!highest) throw new Error('No installed Vextal native plugin was found in ' + cacheRoot);
    return dispatcherOf(highest);
  };
  try {
    await import(pathToFileURL(status(pointer) ? activeRelease() : highestCached()).href);
  } catch (error) {
    fail(error);
  }`;

function nodePart(hostId: CodingCliId): string {
  return `${OPENING}${hostId === 'cursor' ? CURSOR_BODY : marketplaceBody(hostId)}\n})();\n`;
}

/** For the Node on the user's PATH. */
export function nativeCliLauncherScript(hostId: CodingCliId): string {
  return `#!/usr/bin/env node\n${nodePart(hostId)}`;
}

/** For the included runtime. To a shell its second line starts that on this very file; to Node it is a comment. */
export function runtimeCliLauncherScript(hostId: CodingCliId): string {
  const commands = managedRuntimeLaunchers.posix.trimEnd().split('\n').slice(1, -1);
  const shellPart = [...commands, 'exec "$root/$release/node" "$0" "$@"'].join('; ');
  return `#!/bin/sh\n':' //; ${shellPart}\n${nodePart(hostId)}`;
}

export function isOwnedCliLauncher(hostId: CodingCliId, text: string): boolean {
  return text === runtimeCliLauncherScript(hostId) || text === nativeCliLauncherScript(hostId);
}
