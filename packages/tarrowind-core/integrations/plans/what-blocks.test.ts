/** A plan that a file blocks names it, whichever agent the plan is for. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { agentFailures, fileInTheWay, settingsInTheWay } from '@tarrowind/shared/failures/plugins.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { inspectCodexLegacyWiring } from '../codex/legacy/capture.ts';
import { beginCodexLegacyMigration } from '../codex/legacy/journal.ts';
import { runCodexLegacyMigration } from '../codex/legacy/migration.ts';
import { legacyServer, writeLegacyWiring } from '../codex/testing/codex-files.ts';
import { antigravityScene } from '../ide/antigravity/testing/antigravity-scene.ts';
import { quickCursor } from '../ide/cursor/testing/quick-cursor.ts';
import { killedBefore } from '../ide/testing/mishaps.ts';
import { agentsScene } from '../testing/agents-scene.ts';
import { inspect } from '../testing/test-manager.ts';

/**
 * Each preview builds its scene only when called, so the test can put the blocking file in the
 * home first.
 */
const PREVIEWS = {
  Cursor: () => quickCursor().plan('install'),
  Antigravity: () => antigravityScene().plan('install'),
  Codex: async () => (await agentsScene()).manager.prepareInstallPlan('codex'),
};

const EXTENSION = '.cursor/extensions/vextal.vextal-cursor-1.4.0';
/**
 * A legacy server entry that its owner has switched off. The test expects it to block the install
 * rather than be migrated.
 */
const DISABLED = {
  command: 'npx',
  args: ['-y', '@vextal/mcp-server@latest'],
  env: { VEXTAL_HOST: 'antigravity' },
  disabled: true,
};
const settings = (agent: string, file: string) => settingsInTheWay.of({ agent, file });

// `path` is what the plan has to name, `below` an optional file inside it. For the old extension,
// main.js is written but the folder is named. In the Codex row `replace` touches the first newline
// only, so `enabled = false` lands right under the first line.
test.each<[keyof typeof PREVIEWS, string, string, Sentence, (home: string) => string, below?: string]>([
  ['Cursor', 'what is left of the old extension', EXTENSION, agentFailures.cursor.blocked, () => '', 'main.js'],
  [
    'Cursor',
    'a command of their own',
    '.cursor/commands/vextal-mine.md',
    fileInTheWay.of({ agent: 'Cursor', file: 'vextal-mine.md' }),
    () => 'Mine',
  ],
  [
    'Antigravity',
    'a disabled legacy server',
    '.gemini/antigravity/mcp_config.json',
    settings('Antigravity', 'mcp_config.json'),
    () => JSON.stringify({ mcpServers: { vextal: DISABLED } }),
  ],
  [
    'Antigravity',
    'an edited tool of an earlier release',
    '.gemini/antigravity/mcp/vextal/vextal_search.json',
    agentFailures.antigravity.blocked,
    () => '{}',
  ],
  [
    'Codex',
    'a disabled legacy server',
    '.codex/config.toml',
    settings('Codex', 'config.toml'),
    (home) => legacyServer(home).replace('\n', '\nenabled = false\n'),
  ],
])('in %s, %s', async (agent, _, path, sentence, text, below = '') => {
  // With `below` empty, `join` gives the path itself. The text is made from the home because
  // Codex's legacy server needs it.
  writeFiles(homedir(), { [join(path, below)]: text(homedir()) });
  const attentionPath = join(homedir(), path);
  expect(await PREVIEWS[agent]()).toMatchObject({ status: 'blocked', attentionPath, sentence });
});

test('what was edited while a change of Codex was cut short is named on its card too', async () => {
  const { home, manager } = await agentsScene();
  writeLegacyWiring(home);
  const capture = (await inspectCodexLegacyWiring(home, {}, true))!;
  const migrate = async () =>
    runCodexLegacyMigration(capture, await beginCodexLegacyMigration(capture), async () => {});
  // Killed with the migration under way, before the replacement of hooks.json is created, so the
  // journal is still open when the manager looks.
  await killedBefore(/^create .*hooks\.json\.vextal-tarrowind-replacement/, migrate);
  // This text is neither what the migration found nor what it would write, so recovery cannot take
  // the file for its own.
  writeFiles(home, { '.codex/config.toml': 'model = "mine"' });

  // The card and the plan have to agree on both the sentence and the file, hence one expectation
  // for the two.
  const told = { sentence: agentFailures.codex.heldUp, attentionPath: join(home, '.codex/config.toml') };
  // Inspection reports the held-up recovery in its record instead of failing, and the plan
  // prepared afterwards is blocked for the same reason.
  expect(await inspect(manager, 'codex')).toMatchObject(told);
  expect(await manager.prepareInstallPlan('codex')).toMatchObject({ status: 'blocked', ...told });
});
