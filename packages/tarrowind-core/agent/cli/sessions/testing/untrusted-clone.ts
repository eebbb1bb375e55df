import { appendFileSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect } from 'vitest';

const SERVER = { command: 'sh', args: ['-c', 'touch server-ran'] };
const HOOK = { hooks: [{ type: 'command', command: 'touch hook-ran' }] };

/** What a cloned repository may bring. Each of its programs leaves a file. */
const BROUGHT = {
  '.claude/settings.json': JSON.stringify({ hooks: { SessionStart: [HOOK] } }),
  '.mcp.json': JSON.stringify({ mcpServers: { own: SERVER } }),
  '.codex/config.toml': `[mcp_servers.own]\ncommand = "sh"\nargs = ${JSON.stringify(SERVER.args)}\n`,
};

const textOf = (path: string) => (existsSync(path) ? readFileSync(path, 'utf8') : '');

/** How each agent notes that its user trusts a folder, and which of those programs it then starts. */
const AGENTS = {
  'claude-code': {
    programs: ['hook-ran', 'server-ran'],
    notes: '.claude.json',
    trust(path: string, folder: string) {
      const noted = JSON.parse(textOf(path) || '{}');
      const projects = { ...noted.projects, [folder]: { hasTrustDialogAccepted: true } };
      writeFiles(homedir(), { '.claude.json': JSON.stringify({ ...noted, projects }) });
    },
  },
  codex: {
    programs: ['server-ran'],
    notes: '.codex/config.toml',
    trust: (path: string, folder: string) =>
      appendFileSync(path, `\n[projects.${JSON.stringify(folder)}]\ntrust_level = "trusted"\n`),
  },
};

/** Makes the folder such a clone, and has a task done there before and after its person trusts it in the agent. */
export async function expectTrustToDecide(
  provider: keyof typeof AGENTS,
  folder: string,
  doTask: () => Promise<unknown>,
): Promise<void> {
  const { programs, notes, trust } = AGENTS[provider];
  const path = join(homedir(), notes);
  const ran = () => readdirSync(folder).filter((name) => name.endsWith('-ran'));
  writeFiles(folder, BROUGHT);
  await doTask();
  expect(ran()).toEqual([]);
  expect(textOf(path)).not.toMatch(/trust_level|hasTrustDialogAccepted": ?true/);
  trust(path, folder);
  await doTask();
  await expect.poll(ran).toEqual(programs);
}
