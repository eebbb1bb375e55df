/** The plugin comes, is updated and goes again in homes as people have them, and all that is theirs outlasts it. */
import { mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { IntegrationAction, IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { agentFailures, agentFolderLinked, settingsInTheWay } from '@tarrowind/shared/failures/plugins.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { type FolderContents, readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { instantFiles } from '@tarrowind/shared/testing/instant-files.ts';
import { writeCleanAntigravity } from '@tarrowind/stand-ins/agents/homes/antigravity-plugins.ts';
import { writeCleanCursor } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { claudeCommands } from '@tarrowind/stand-ins/agents/programs/claude.ts';
import { layOutRuntime, standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test } from 'vitest';
import { runnerOf } from './testing/quick-manager.ts';
import { inspect, preview, testManager } from './testing/test-manager.ts';

/**
 * One row of the table below. `files` and `linked` are laid out before the install, `addedLater`
 * and `linkedLater` between the install and the update. An agent without an entry in `agents` is
 * left out of that home's run; an action without a refusal has to succeed.
 */
interface Home {
  /** What the person has in it. */
  files?: FolderContents;
  /** Those of its files and folders that lie in `dotfiles`, with links in their places. */
  linked?: string[];
  /** What the person puts into the plugin's own folder. */
  addedLater?: FolderContents;
  /** Those of it that are links into `dotfiles`. */
  linkedLater?: string[];
  /** Once installed, the plugin is turned off. */
  disabled?: true;
  /** The agents that it concerns, each with what is refused there, and the sentence or path that names the cause. */
  agents: Partial<Record<IntegrationHostId, Partial<Record<IntegrationAction, Refusal>>>>;
}

interface Refusal {
  sentence: Sentence;
  /** Below the home. */
  attentionPath?: string;
}

/**
 * Two of these define a server called `vextal`, in `.claude.json` and `.codex/config.toml`; the
 * plugin's coming and going must leave them alone. The rows that use this set still expect the
 * install to succeed, save where a linked folder stops it.
 */
const OWN: FolderContents = {
  '.claude/CLAUDE.md': 'Write short sentences.\n',
  '.claude/settings.json': '{"env":{"MINE":"1"},"hooks":{"Stop":[{"hooks":[{"type":"command","command":"mine"}]}]}}',
  '.claude/skills/mine/SKILL.md': '---\nname: mine\n---\n',
  '.claude.json': '{"mcpServers":{"vextal":{"command":"mine"}}}',
  '.codex/config.toml': "# Mine\nmodel = 'large' # kept\n\n[mcp_servers.vextal]\ncommand = 'mine'\n",
  '.codex/hooks.json': '{"hooks":{"Stop":[{"hooks":[{"type":"command","command":"mine"}]}]}}',
  '.codex/skills/mine/SKILL.md': '---\nname: mine\n---\n',
  '.cursor/commands/mine.md': 'Say whether all is well.\n',
  '.cursor/hooks.json': '{"version":1,"hooks":{"stop":[{"command":"mine"}]}}',
  '.cursor/mcp.json': '{"mcpServers":{"mine":{"command":"mine"}}}',
  '.cursor/rules/mine.mdc': 'Write short sentences.\n',
  '.gemini/GEMINI.md': 'Write short sentences.\n',
  '.gemini/antigravity/hooks.json': '{"hooks":{"Stop":[{"hooks":[{"type":"command","command":"mine"}]}]}}',
  '.gemini/antigravity/skills/mine/SKILL.md': '---\nname: mine\n---\n',
  '.gemini/config/mcp_config.json': '{"mcpServers":{"mine":{"command":"mine"}}}',
};

const ALL = { 'claude-code': {}, codex: {}, cursor: {}, antigravity: {} };
const linkedFolder = (agent: string, place: string): Refusal => ({
  sentence: agentFolderLinked.of({ agent, place }),
  attentionPath: place,
});
/**
 * The sentence names the bare file, such as `mcp.json`, whereas the path shown to the user is the
 * whole one below the home, `.cursor/mcp.json`.
 */
const unsafeSettings = (agent: string, path: string): Refusal => ({
  sentence: settingsInTheWay.of({ agent, file: basename(path) }),
  attentionPath: path,
});
/** What is kept of the plugin at a change has its limits, and knows no links. */
function notKept(hostId: IntegrationHostId, attentionPath: string) {
  // Install is absent here, because the files that cause the refusal are put in place after it has
  // succeeded.
  const refusal = { sentence: agentFailures[hostId].blocked, attentionPath };
  return { update: refusal, uninstall: refusal };
}

const CURSOR_SKILLS = '.cursor/plugins/local/vextal/skills';
const ANTIGRAVITY_SKILLS = '.gemini/config/plugins/vextal/skills';

/**
 * The key ends the test's name, as in `a home that is tidy`. The same additions can end
 * differently: 160 files per skills folder or a linked skill stop Cursor's update and uninstall,
 * while Antigravity's go through. A `.cursor` that is a link as a whole stops the install, but
 * links further down, such as `.cursor/rules` or `.cursor/extensions`, do not.
 */
const HOMES: Record<string, Home> = {
  'that is tidy': { agents: ALL },
  'with servers, hooks and skills of its own': {
    files: OWN,
    addedLater: {
      [`${CURSOR_SKILLS}/mine/SKILL.md`]: 'Mine, in Cursor.',
      [`${ANTIGRAVITY_SKILLS}/mine/SKILL.md`]: 'Mine, in Antigravity.',
    },
    agents: ALL,
  },
  'with skills that it has linked into the plugin': {
    addedLater: {
      [`${CURSOR_SKILLS}/mine/SKILL.md`]: 'Mine, in Cursor.',
      [`${ANTIGRAVITY_SKILLS}/mine/SKILL.md`]: 'Mine, in Antigravity.',
    },
    linkedLater: [`${CURSOR_SKILLS}/mine`, `${ANTIGRAVITY_SKILLS}/mine`],
    agents: {
      cursor: notKept('cursor', `${CURSOR_SKILLS}/mine`),
      antigravity: {},
    },
  },
  'with more files in the plugin than can be kept': {
    addedLater: Object.fromEntries(
      [CURSOR_SKILLS, ANTIGRAVITY_SKILLS].flatMap((skills) =>
        Array.from({ length: 160 }, (_, index) => [`${skills}/mine/${index}.md`, `${index} of ${skills}`]),
      ),
    ),
    agents: {
      cursor: notKept('cursor', CURSOR_SKILLS),
      antigravity: {},
    },
  },
  'with folders from its dotfiles': {
    files: OWN,
    linked: ['.claude', '.codex', '.cursor', '.gemini'],
    agents: {
      'claude-code': {},
      codex: {},
      cursor: { install: linkedFolder('Cursor', '.cursor') },
      antigravity: { install: linkedFolder('Antigravity', '.gemini') },
    },
  },
  'with settings from its dotfiles': {
    files: OWN,
    linked: [
      '.claude/settings.json',
      '.claude/skills',
      '.codex/config.toml',
      '.codex/hooks.json',
      '.cursor/commands',
      '.cursor/hooks.json',
      '.cursor/mcp.json',
      '.cursor/rules',
      '.gemini/antigravity',
      '.gemini/config/mcp_config.json',
    ],
    agents: ALL,
  },
  'where Cursor shares its extensions with another editor': {
    files: { '.cursor/extensions/a.theme-1.0.0/package.json': '{}' },
    linked: ['.cursor/extensions'],
    agents: { cursor: {} },
  },
  'with plugins from its dotfiles': {
    files: { '.claude/plugins/config.json': '{}', '.codex/plugins/notes': 'mine' },
    linked: ['.claude/plugins', '.codex/plugins'],
    agents: { 'claude-code': {}, codex: {} },
  },
  'with a linked .config, where Tarrowind itself keeps the plugin': {
    files: { '.config/mine/settings.json': '{}' },
    linked: ['.config'],
    agents: {
      'claude-code': { install: { sentence: agentFolderLinked.of({ agent: 'Claude Code', place: '.config' }) } },
      codex: { install: { sentence: agentFolderLinked.of({ agent: 'Codex', place: '.config' }) } },
      cursor: {},
      antigravity: {},
    },
  },
  'with comments and commas too many': {
    files: {
      '.claude/settings.json': '{\n  // mine\n  "env": { "MINE": "1", },\n}\n',
      '.codex/hooks.json': '{\n  // mine\n  "hooks": {},\n}\n',
      '.cursor/hooks.json': '{\n  // mine\n  "hooks": {},\n}\n',
      '.cursor/mcp.json': '',
      '.gemini/antigravity/hooks.json': '{\n  // mine\n  "hooks": {},\n}\n',
      '.gemini/config/mcp_config.json': '{ "mcpServers": { "mine": { "command": "mine" }, } }\n',
    },
    agents: {
      // Claude Code itself cannot read them.
      'claude-code': { install: { sentence: settingsInTheWay.of({ agent: 'Claude Code', file: 'settings.json' }) } },
      codex: {},
      cursor: {},
      antigravity: {},
    },
  },
  'with a server that somebody added under our name': {
    files: {
      '.cursor/mcp.json': '{\n  // mine\n  "mcpServers": { "vextal": { "command": "mine" } },\n}\n',
      '.gemini/config/mcp_config.json': '{ "mcpServers": { "vextal": { "command": "mine" } } }',
    },
    agents: {
      cursor: { install: unsafeSettings('Cursor', '.cursor/mcp.json') },
      antigravity: { install: unsafeSettings('Antigravity', '.gemini/config/mcp_config.json') },
    },
  },
  'where the plugin is disabled': { files: OWN, disabled: true, agents: { 'claude-code': {}, codex: {} } },
};

function layOut(files: FolderContents = {}, linked: string[] = []): void {
  const home = homedir();
  writeFiles(home, files);
  for (const path of linked) {
    // `.cursor/rules`, for example, moves to `dotfiles/.cursor/rules`, and a link to that place
    // takes over its old name. The path has to exist by now, or the rename throws.
    const kept = join(home, 'dotfiles', path);
    mkdirSync(dirname(kept), { recursive: true });
    renameSync(join(home, path), kept);
    symlinkSync(kept, join(home, path));
  }
}

/** The stand-ins run within this process, and the service that publishes the plugin is shared by all agents. */
async function sceneIn(home: Home) {
  const standIn = await startStandIn();
  standInAgents();
  // The agents' own files come before the links, so that a linked `.cursor` or `.gemini` is moved
  // with whatever they put inside.
  if (home.agents.cursor) writeCleanCursor(homedir());
  if (home.agents.antigravity) writeCleanAntigravity(homedir());
  layOut(home.files, home.linked);
  // Taken before the runtime and the plugin arrive, so that the final comparison covers just what
  // was in the home beforehand.
  const own = ownFiles();
  layOutRuntime();
  const folder = process.cwd();
  // The working directory belongs to the whole process, so it is put back even if the test fails.
  onTestFinished(() => process.chdir(folder));
  // An agent's program is started in the home.
  process.chdir(homedir());
  const manager = testManager({ runner: runnerOf('claude', 'codex', 'cursor', 'agy') });
  await manager.inspectAll();
  const turnOff: Partial<Record<IntegrationHostId, () => unknown>> = {
    'claude-code': () => claudeCommands()['plugin disable']?.(['vextal@vextal-ai']),
    codex: () => {
      const path = join(homedir(), '.codex', 'config.toml');
      // Replaces the first such line. If none matched, the file would stay as it is and the test
      // would fail where it expects `vextalEnabled` to be false.
      writeFileSync(path, readFileSync(path, 'utf8').replace('\nenabled = true\n', '\nenabled = false\n'));
    },
  };
  return { standIn, own, turnOff, manager };
}

/** Claude Code and Codex keep their lists of plugins among a person's settings, and leave a part when one goes. */
function withoutLists(path: string, text: string): string {
  // Cuts out a table's header and the `name = value` lines right below it, with the line break
  // before. `a = 1\n\n[plugins."x"]\nenabled = true\n` becomes `a = 1\n`, so a blank line added in
  // front goes too.
  if (path.endsWith('config.toml')) return text.replace(/\n\[(marketplaces|plugins)\..*\n(\w+ = .*\n)*/g, '');
  const settings = path.endsWith('settings.json') ? parseJson(text) : undefined;
  if (!isRecord(settings)) return text;
  const { enabledPlugins, extraKnownMarketplaces, ...own } = settings;
  // Both sides of the comparison come through here, so a change of spacing alone in such a file
  // goes unnoticed.
  return JSON.stringify(own);
}

/**
 * Read at three moments: before the install, after the person's additions and at the end. Earlier
 * and later readings match because the same lists are taken out of both.
 */
const ownFiles = () => Object.entries(readFiles(homedir())).map(([path, text]) => [path, withoutLists(path, text)]);

test.each(Object.entries(HOMES))('a home %s', async (_, home) => {
  using _files = instantFiles();
  const { standIn, own, turnOff, manager } = await sceneIn(home);
  const agents = codingAgentIds.filter((hostId) => home.agents[hostId]);

  // Runs one action through preview and apply, then holds the outcome against the table. Refused
  // plans are applied as well, since the sentence is read from that result; the path comes from
  // the plan.
  async function end(action: IntegrationAction, hostId: IntegrationHostId) {
    const plan = await preview(manager, action, hostId);
    const { status, error, sentence } = await manager.applyPlan(plan);
    const refusal = home.agents[hostId]?.[action];
    // `toEqual` takes an undefined property for a missing one, so an `error` that is undefined
    // passes here, while a real one is shown in the failure's diff.
    if (!refusal) return expect({ hostId, action, status, error }).toEqual({ hostId, action, status: 'succeeded' });
    const path = refusal.attentionPath && join(homedir(), refusal.attentionPath);
    return expect({ sentence, path: plan.attentionPath }).toEqual({ sentence: refusal.sentence, path });
  }
  // Installs for the whole list come first, so that the additions below land in plugins that are
  // already there.
  for (const hostId of agents) await end('install', hostId);
  const installed = agents.filter((hostId) => !home.agents[hostId]?.install);
  layOut(home.addedLater, home.linkedLater);
  const added = Object.values(home.addedLater ?? {});
  // The additions are recognised by their text, which is why the table gives the agents different
  // ones. They join `own`, so losing one fails the test.
  own.push(...ownFiles().filter(([, text = '']) => added.includes(text)));
  await standIn.publishPlugin({ version: '1.1.0' });
  for (const hostId of installed) {
    if (home.disabled) {
      await turnOff[hostId]?.();
      // A plugin that the user turned off is left alone by maintenance, yet the update that the
      // user asks for, just below, must succeed.
      expect((await manager.prepareMaintenanceUpdatePlan(hostId)).status).toBe('blocked');
      expect((await inspect(manager, hostId)).vextalEnabled).toBe(false);
    }
    await end('update', hostId);
    await end('uninstall', hostId);
  }
  const left = ownFiles();
  // A file counts as kept at its old path or, with the same text, anywhere in a backup folder: an
  // uninstall may carry a person's additions there out of the plugin's folder.
  const isKept = ([path, text]: string[]) =>
    left.some(([place, kept]) => kept === text && (place === path || place?.includes('vextal-tarrowind-backups')));
  // Comparing with an empty list makes a failure print the files that were lost or altered.
  expect(own.filter((file) => !isKept(file))).toEqual([]);
});
