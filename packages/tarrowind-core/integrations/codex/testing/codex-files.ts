/** What Codex's folder holds in tests: cached versions of the plugin, and the wiring of an early installer. */
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { type FolderContents, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';

export const CACHE = '.codex/plugins/cache/vextal/vextal';

/** The least that passes for a version of the plugin, with one file that can be run. */
export function cacheVersion(home: string, version: string): void {
  writeFiles(join(home, CACHE, version), {
    '.codex-plugin/plugin.json': JSON.stringify({ name: 'vextal', version }),
    'package.json': JSON.stringify({ name: '@vextal/codex-plugin-bundle', version }),
    'run.sh': `echo ${version}`,
  });
  chmodSync(join(home, CACHE, version, 'run.sh'), 0o775);
}

export function legacyHandler(home: string, script: string, timeout: number, version = '0.9.0') {
  return { type: 'command', command: `node "${home}/${CACHE}/${version}/dist/hooks/${script}"`, timeout };
}

export function legacyServer(home: string, version = '0.9.0'): string {
  return `[mcp_servers.vextal]
command = "${home}/tools/node"
args = ["${home}/${CACHE}/${version}/dist/mcp-server.js"]
startup_timeout_sec = 20
[mcp_servers.vextal.env]
VEXTAL_HOST = "codex"
VEXTAL_AGENT_VERSION = "${version}"
VEXTAL_AGENT_CAPABILITIES = "mcp,cli,hooks,rules,scribe,resolve"
`;
}

export function trustTable(home: string, reference: string): string {
  return `[hooks.state."${home}/.codex/hooks.json:${reference}"]\ntrusted_hash = "sha256:${'aB'.repeat(32)}"\n`;
}

/** The user's own two files, oddly laid out, with the early installer's entries among theirs or without them. */
export function codexSettings(home: string, wiring: 'legacy' | 'migrated'): FolderContents {
  const ours = (text: string) => (wiring === 'legacy' ? text : '');
  const handler = JSON.stringify(legacyHandler(home, 'stop.js', 15));
  return {
    '.codex/config.toml': [
      '# mein Modell, größer\nmodel   =  "large" # why not\n\n',
      ours(legacyServer(home)),
      "\n# about my own server\n[mcp_servers.mine]\ncommand = 'mine'\n",
      ours(trustTable(home, 'stop:0:0')),
      trustTable(home, 'stop:1:0'),
    ].join(''),
    '.codex/hooks.json': `{ "z": 1.50,\n\t"hooks": {"Stop": [ {"hooks": [${ours(handler)}]},\n {"hooks": [ {"command": "say \\u00e9"} ]} ]}}`,
  };
}

export const legacyLauncher = (home: string, version = '0.9.0') =>
  `#!/bin/sh\nexec node "${home}/${CACHE}/${version}/dist/cli/main.js" "$@"\n`;

export function writeLegacyWiring(home: string): void {
  writeFiles(home, { ...codexSettings(home, 'legacy'), 'tools/node': '' });
  chmodSync(join(home, '.codex/config.toml'), 0o664);
}
