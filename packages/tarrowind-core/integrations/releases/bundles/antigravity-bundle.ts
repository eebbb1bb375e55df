/** Refuses every Antigravity bundle that is not exactly the plugin that the app expects. */
import { isDeepStrictEqual } from 'node:util';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { type PluginFiles, validateManagedRuntimeContract } from '../../runtime/launcher-contract.ts';
import { jsonObjectIn, type Members, objectOr, withExactKeys } from './bundle-content.ts';
import { allowedFiles, type IdeBundle, onlyServer, packageVersion } from './ide-bundle.ts';
import { checkingBundle } from './preparation-errors.ts';

const hook = (name: string, timeout: number) => ({
  type: 'command',
  command: `node "./dist/hooks/${name}.js"`,
  timeout,
});
/**
 * Tool events wrap their hooks in an entry with a matcher, whereas the other events list the hooks
 * directly. `checkEntryKeys` has to follow both shapes.
 */
const forEveryTool = (name: string, timeout: number) => ({ matcher: '*', hooks: [hook(name, timeout)] });

/** The entries of each event. A bundle may leave out all but the first. */
const HOOKS: Record<string, Members[]> = {
  PreInvocation: [hook('session-start', 15), hook('user-prompt-submit', 15)],
  PreToolUse: [forEveryTool('pre-tool-use', 5)],
  PostToolUse: [forEveryTool('post-tool-use', 10)],
  Stop: [hook('stop', 20)],
};

/**
 * Reduces the bundle to the allowed files first, so that the manifest, server and hook checks see
 * only what would be laid out.
 */
export function readAntigravityBundle(bundle: unknown): IdeBundle {
  const files = checkingBundle('antigravity', () => allowedFiles('antigravity', bundle));
  return { version: checkAntigravityPluginManifest(files), files };
}

/** Gives the plugin's version. */
export function checkAntigravityPluginManifest(pluginFiles: PluginFiles): string {
  const files = validateManagedRuntimeContract(pluginFiles);
  return checkingBundle('antigravity', () => {
    const manifest = jsonObjectIn(files, 'plugin.json');
    // `$schema` and `description` may be absent, but any key beyond these three is refused, as is
    // any name other than `vextal`.
    const hasKnownKeys = Object.keys(manifest).every((key) => ['$schema', 'name', 'description'].includes(key));
    if (manifest.name !== 'vextal' || !hasKnownKeys)
      throw new Failure(pluginFailures.releaseUntrusted, 'plugin.json is not the Vextal Antigravity manifest');
    const version = packageVersion(files, '@vextal/antigravity-plugin-bundle');
    if (version === undefined)
      throw new Failure(pluginFailures.releaseUntrusted, 'package.json does not contain valid Vextal release metadata');
    checkServer(files);
    checkHooks(files);
    return version;
  });
}

function checkServer(files: PluginFiles): void {
  const { command, args, env } = onlyServer(files, 'mcp_config.json');
  withExactKeys(env, ['VEXTAL_HOST'], 'mcp_config.json Vextal environment');
  if (command !== 'node' || env.VEXTAL_HOST !== 'antigravity' || !startsBundledServer(args)) {
    throw new Failure(pluginFailures.releaseUntrusted, 'mcp_config.json does not use the bundled Vextal server');
  }
}

/**
 * Two forms pass: the server's path as the only argument, spelled exactly so, or `-e` followed by
 * a script that mentions mcp-server.js. An empty list or a third argument is refused.
 */
function startsBundledServer(args: unknown): boolean {
  if (!Array.isArray(args)) return false;
  if (args.length === 1) return args[0] === './dist/mcp-server.js';
  return args.length === 2 && args[0] === '-e' && typeof args[1] === 'string' && args[1].includes('mcp-server.js');
}

function checkHooks(files: PluginFiles): void {
  const { vextal } = withExactKeys(jsonObjectIn(files, 'hooks.json'), ['vextal'], 'hooks.json');
  const events = objectOr(vextal, 'hooks.json vextal namespace must be an object');
  // All four events have to be there and no others; only the entries within an event can be
  // optional.
  withExactKeys(events, Object.keys(HOOKS), 'hooks.json vextal namespace');
  for (const [event, allowed] of Object.entries(HOOKS)) {
    const entries = events[event];
    // The bundle's own number of entries decides how many are expected, but never fewer than one.
    // PreInvocation may thus have one or two; with three the slice still gives two, and with none
    // it gives one, so both are refused below.
    const expected = allowed.slice(0, Array.isArray(entries) ? Math.max(entries.length, 1) : 1);
    // Has to run before the full comparison, which would refuse a wrong field too, but without
    // saying which entry has it.
    checkEntryKeys(entries, expected, event);
    if (!isDeepStrictEqual(entries, expected))
      throw new Failure(pluginFailures.releaseUntrusted, `hooks.json is missing the exact ${event} hook`);
  }
}

/** A field too many or too few has a refusal of its own, which tells an event's first entry from those after and in it. */
function checkEntryKeys(entries: unknown, expected: Members[], place: string): void {
  // A wrong type or length is passed over here and left to the comparison in `checkHooks`.
  if (!Array.isArray(entries) || entries.length !== expected.length) return;
  for (const [index, model] of expected.entries()) {
    const entry: unknown = entries[index];
    if (!isRecord(entry)) return;
    // For PreInvocation the first entry is called "PreInvocation" and the second "PreInvocation
    // hook".
    withExactKeys(entry, Object.keys(model), `hooks.json ${place}${index > 0 ? ' hook' : ''}`);
    // Goes one level down, into the hooks of a matcher entry, and ends there because those models
    // have no `hooks` themselves.
    if (Array.isArray(model.hooks)) checkEntryKeys(entry.hooks, model.hooks, `${place} hook`);
  }
}
