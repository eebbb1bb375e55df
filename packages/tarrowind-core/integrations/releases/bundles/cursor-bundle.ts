/** Refuses every Cursor bundle that is not exactly the plugin that the app expects. */
import { isDeepStrictEqual } from 'node:util';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { type PluginFiles, validateManagedRuntimeContract } from '../../runtime/launcher-contract.ts';
import { ARTIFACT_ALLOWLIST } from '../artifact-allowlist.ts';
import { jsonObjectIn, withExactKeys } from './bundle-content.ts';
import { allowedFiles, type IdeBundle, onlyServer, packageVersion } from './ide-bundle.ts';
import { checkingBundle } from './preparation-errors.ts';

/**
 * The backslash keeps the placeholder as literal text: it is compared with what the bundle says
 * and is not filled in here.
 */
const ROOT = `\${CURSOR_PLUGIN_ROOT}`;
/**
 * Three numbers without leading zeros, then an optional pre-release and build part: `1.0.0-rc.1+5`
 * matches, `01.0.0` and `1.0` do not.
 */
const VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(-[0-9A-Za-z.-]+)?(\+[0-9A-Za-z.-]+)?$/;
/**
 * Each entry works twice: its key is allowed in the manifest, and its path must stand there
 * exactly. A new entry therefore makes bundles without it fail.
 */
const COMPONENTS = {
  commands: './commands/',
  rules: './rules/',
  hooks: './hooks/hooks.json',
  mcpServers: './mcp.json',
};
/**
 * These keys are allowed, not required. Only the name, the version and the components have to be
 * present.
 */
const MANIFEST_KEYS = [
  ...['name', 'description', 'version', 'author', 'homepage', 'repository', 'license', 'keywords', 'logo'],
  ...['agents', 'skills', ...Object.keys(COMPONENTS)],
];

/**
 * `allowedFiles` throws plain failures and is wrapped here, while the manifest check wraps its
 * own. The version is worked out before the object exists, so a caller gets either a checked
 * bundle or an error.
 */
export function readCursorBundle(bundle: unknown): IdeBundle {
  const files = checkingBundle('cursor', () => allowedFiles('cursor', bundle));
  return { version: checkCursorPluginManifest(files), files };
}

/** Gives the plugin's version. */
export function checkCursorPluginManifest(pluginFiles: PluginFiles): string {
  // This runs outside `checkingBundle`, so whatever it throws reaches the caller as it is, without
  // the code for an invalid Cursor bundle.
  const files = validateManagedRuntimeContract(pluginFiles);
  return checkingBundle('cursor', () => {
    const version = manifestVersion(files);
    // `packageVersion` gives undefined for a module of another name or kind, and the manifest's
    // version is a string, so one comparison refuses both a foreign package and a version that
    // differs, such as 1.0.1 against 1.0.0.
    if (packageVersion(files, '@vextal/cursor-plugin-bundle') !== version) {
      throw new Failure(
        pluginFailures.releaseUntrusted,
        'package.json does not contain valid Vextal Cursor release metadata',
      );
    }
    checkServer(files, version);
    checkHooks(files);
    // A missing rule becomes an empty text and fails the first test. The opening line must end in
    // a bare line feed, and the setting needs a line of its own.
    const rule = files.get('rules/vextal.mdc')?.toString() ?? '';
    if (!rule.startsWith('---\n') || !/\nalwaysApply:\s*true\s*\n/.test(rule)) {
      throw new Failure(pluginFailures.releaseUntrusted, 'rules/vextal.mdc is not an always-applied Cursor rule');
    }
    if (!files.keys().some((path) => path.startsWith('commands/'))) {
      throw new Failure(pluginFailures.releaseUntrusted, 'Cursor bundle contains no Vextal commands');
    }
    return version;
  });
}

function manifestVersion(files: PluginFiles): string {
  const manifest = jsonObjectIn(files, '.cursor-plugin/plugin.json');
  const { name, version } = manifest;
  const hasKnownKeys = Object.keys(manifest).every((key) => MANIFEST_KEYS.includes(key));
  if (name !== 'vextal' || typeof version !== 'string' || !VERSION.test(version) || !hasKnownKeys) {
    throw new Failure(
      pluginFailures.releaseUntrusted,
      '.cursor-plugin/plugin.json is not the native Vextal Cursor manifest',
    );
  }
  // An absent key reads as undefined and fails like a wrong path. The texts must be identical, so
  // `./rules` without its last slash is refused.
  if (Object.entries(COMPONENTS).some(([key, path]) => manifest[key] !== path)) {
    throw new Failure(
      pluginFailures.releaseUntrusted,
      'Cursor manifest does not expose the required native components',
    );
  }
  return version;
}

function checkServer(files: PluginFiles, version: string): void {
  const server = onlyServer(files, 'mcp.json');
  // The workspace variable is optional, while the other two are required and nothing else may join
  // them. Taking it out first lets the exact key check hold for the rest; if present, it must be
  // the literal `${workspaceFolder}`.
  const { CURSOR_WORKSPACE_ROOT: workspace, ...env } = server.env;
  withExactKeys(env, ['VEXTAL_HOST', 'VEXTAL_AGENT_VERSION'], 'mcp.json Vextal environment');
  if (workspace !== undefined && workspace !== `\${workspaceFolder}`) {
    throw new Failure(pluginFailures.releaseUntrusted, 'mcp.json must resolve the current Cursor workspace');
  }
  const expected = {
    command: 'node',
    args: [`${ROOT}/dist/mcp-server.js`],
    env: { VEXTAL_HOST: 'cursor', VEXTAL_AGENT_VERSION: version },
  };
  // The `env` without the workspace variable replaces the server's own, or a bundle that sets it
  // would never equal `expected`.
  if (!isDeepStrictEqual({ ...server, env }, expected)) {
    throw new Failure(pluginFailures.releaseUntrusted, 'mcp.json does not use the bundled Vextal stdio server');
  }
}

function checkHooks(files: PluginFiles): void {
  const path = 'hooks/hooks.json';
  const { version, hooks } = withExactKeys(jsonObjectIn(files, path), ['version', 'hooks'], path);
  if (version !== 1 || !isRecord(hooks))
    throw new Failure(pluginFailures.releaseUntrusted, `${path} is not a Cursor hooks manifest`);
  const { hookEvents } = ARTIFACT_ALLOWLIST.cursor;
  withExactKeys(hooks, Object.keys(hookEvents), `${path} event map`);
  for (const [event, { script, timeout }] of Object.entries(hookEvents)) {
    const entries = hooks[event];
    // This only gives a clearer message when a lone entry has a wrong set of keys. Other shapes
    // fall through to the comparison below, which accepts nothing but the one expected command and
    // timeout.
    if (Array.isArray(entries) && entries.length === 1 && isRecord(entries[0])) {
      withExactKeys(entries[0], ['command', 'timeout'], `${path} ${event}`);
    }
    if (!isDeepStrictEqual(entries, [{ command: `node "${ROOT}/dist/hooks/${script}"`, timeout }])) {
      throw new Failure(pluginFailures.releaseUntrusted, `${path} is missing ${event}`);
    }
  }
}
