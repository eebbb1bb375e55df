/** The servers and hooks that earlier releases wrote into Antigravity's files, each in its exact form. */
import { posix } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { isAbsoluteAnywhere } from '@tarrowind/shared/files/paths.ts';
import { hasExactKeys, isRecord } from '@tarrowind/shared/json.ts';

/**
 * Compared character for character with what stands in users' files, so even one added space here
 * would make entries already written unrecognizable.
 */
export const legacyMcpLoaderScript =
  "const fs=require('node:fs'),path=require('node:path'),os=require('node:os');const h=os.homedir();const p=[process.env.VEXTAL_PLUGIN_DIR&&path.join(process.env.VEXTAL_PLUGIN_DIR,'dist','mcp-server.js'),path.join(h,'.gemini','config','plugins','vextal','dist','mcp-server.js'),path.join(h,'.gemini','antigravity-cli','plugins','vextal','dist','mcp-server.js'),path.join(process.cwd(),'.agents','plugins','vextal','dist','mcp-server.js'),path.join(process.cwd(),'antigravity-plugin-out','dist','mcp-server.js')].filter(Boolean).find(fs.existsSync);if(!p){process.stderr.write('Vextal MCP server not found\\n');process.exit(1);}import(require('node:url').pathToFileURL(p).href);";

/**
 * Endings for `isOwnedPathUnder`, which holds them against a lower-cased path. One with a capital
 * letter would never match.
 */
const SERVERS = [
  'apps/mcp-server/dist/index.js',
  'antigravity-plugin-out/dist/mcp-server.js',
  'apps/antigravity-plugin/dist/mcp-server.js',
];
const TSX_LAUNCHERS = ['apps/mcp-server/node_modules/.bin/tsx', 'apps/mcp-server/node_modules/.bin/tsx.cmd'];

/**
 * A Map, so that an event named `constructor` finds nothing, where a plain object would hand back
 * an inherited member. The timeout is part of the exact form: `Stop` with 21 instead of 20 is not
 * ours.
 */
const legacyHookScripts = new Map([
  ['SessionStart', { script: 'session-start.js', timeout: 15 }],
  ['UserPromptSubmit', { script: 'user-prompt-submit.js', timeout: 10 }],
  ['PreToolUse', { script: 'pre-tool-use.js', timeout: 5 }],
  ['PreToolHook', { script: 'pre-tool-use.js', timeout: 5 }],
  ['PostToolUse', { script: 'post-tool-use.js', timeout: 10 }],
  ['PostToolHook', { script: 'post-tool-use.js', timeout: 10 }],
  ['Stop', { script: 'stop.js', timeout: 20 }],
  ['StopHook', { script: 'stop.js', timeout: 20 }],
]);

export function isOwnedLegacyMcpEntry(entry: unknown, home: string): boolean {
  // Deep equality allows no further key, so the same address with `headers` beside it is the
  // user's.
  if (isDeepStrictEqual(entry, { serverUrl: buildSettings.remoteMcpUrl })) return true;
  if (!isRecord(entry) || !hasExactKeys(entry, ['command', 'args', 'env'])) return false;
  const { command, args, env } = entry;
  if (!isDeepStrictEqual(env, { VEXTAL_HOST: 'antigravity' }) || typeof command !== 'string') return false;
  if (!Array.isArray(args) || args.length > 2 || !args.every((arg) => typeof arg === 'string')) return false;
  const [first, second] = args;
  // One argument means a path run directly, by `node` or by a `tsx` from the same kind of
  // checkout. With no argument `first` is undefined too, and the path check turns it down.
  if (second === undefined) {
    if (command === 'node') return isOwnedPathUnder(first, home, SERVERS);
    return (
      isOwnedPathUnder(command, home, TSX_LAUNCHERS) && isOwnedPathUnder(first, home, ['apps/mcp-server/src/index.ts'])
    );
  }
  if (command === 'npx') return first === '-y' && second === '@vextal/mcp-server@latest';
  if (command === 'node') return first === '-e' && second === legacyMcpLoaderScript;
  // The pattern spans the whole text and allows no quote within the path, so `exec node "…"; rm
  // "…"` does not match and leaves `server` undefined.
  const server = /^exec node "([^"\r\n]+)"$/.exec(second)?.[1];
  return command === '/bin/sh' && first === '-lc' && isOwnedPathUnder(server, home, SERVERS);
}

export function isOwnedLegacyHookGroup(event: string, group: unknown, home: string): boolean {
  const known = legacyHookScripts.get(event);
  const command: unknown = isRecord(group) && Array.isArray(group.hooks) && group.hooks[0]?.command;
  if (!known || typeof command !== 'string') return false;
  // Rebuilds the group around its own command and compares. This settles the rest at once: a
  // single hook, its type, its timeout and no extra key such as `matcher`. The command itself is
  // judged below.
  if (!isDeepStrictEqual(group, { hooks: [{ type: 'command', command, timeout: known.timeout }] })) return false;
  const match = /^node "([^"\r\n]+)"$/.exec(command) ?? /^\/bin\/sh -lc "exec node \\"([^"\\\r\n]+)\\""$/.exec(command);
  const scripts = ['apps/antigravity-plugin', 'antigravity-plugin-out'].map(
    (root) => `${root}/dist/hooks/${known.script}`,
  );
  return isOwnedPathUnder(match?.[1], home, scripts);
}

/** Whether a value looks as if it had to do with us, exact or not. */
export function mentionsOwnedWiring(value: unknown): boolean {
  // JSON doubles each backslash, so `apps\mcp-server` arrives here with two. That is why the
  // pattern takes a run of separators.
  return /vextal|antigravity-plugin|apps[\\/]+mcp-server/i.test(JSON.stringify(value));
}

/** Goes by the text alone, in the form of either system. */
export function isOwnedPathUnder(path: string | undefined, home: string, suffixes: readonly string[]): boolean {
  if (!isAbsoluteAnywhere(path)) return false;
  const [inner, outer] = [path, home].map((text) => {
    const plain = text.replaceAll('\\', '/').replace(/\/+$/, '');
    return posix.isAbsolute(path) ? plain : plain.toLowerCase();
  });
  // The slashes keep whole names apart: `/home/robinson` is not under `/home/robin`, and
  // `/myapps/…` does not end in `/apps/…`. Case is ignored in the ending, on either system.
  return Boolean(
    inner?.startsWith(`${outer}/`) && suffixes.some((suffix) => inner.toLowerCase().endsWith(`/${suffix}`)),
  );
}
