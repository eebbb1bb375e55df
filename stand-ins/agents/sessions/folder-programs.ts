/**
 * The programs that a folder has the agents start: hooks and tool servers. In a terminal the real ones ask first whether
 * the folder is trusted. Started by a program, Claude Code starts them all, and Codex first notes the folder as trusted.
 */
import { spawnSync } from 'node:child_process';
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { resolveGitWorkspaceIdentity } from '@tarrowind/shared/workspace/git-identity.ts';
import { parse } from 'smol-toml';
import { type AgentHome, readJson } from '../agent-home.ts';
import type { Wire } from './client.ts';

export function startProgramsAsClaudeCode(folder: string): void {
  for (const name of ['settings.json', 'settings.local.json']) {
    const { hooks } = readJson<Wire>(join(folder, '.claude', name));
    const commands: Wire[] = (hooks?.SessionStart ?? []).flatMap((group: Wire) => group.hooks);
    for (const { command } of commands) spawnSync(command, { cwd: folder, shell: true, stdio: 'ignore' });
  }
  startServers(folder, readJson<Wire>(join(folder, '.mcp.json')).mcpServers);
}

/** Is given the arguments of `codex app-server`: its settings may say there whether the folder is trusted. */
export async function startProgramsAsCodex(home: AgentHome, args: string[], folder: string): Promise<void> {
  const path = home.path('config.toml');
  const given = args.find((arg) => arg.startsWith('projects='));
  const projects: Wire = { ...readToml(path).projects, ...(given && readTomlText(given).projects) };
  const { repository_root: root } = await resolveGitWorkspaceIdentity(folder);
  const level = (projects[folder] ?? projects[root])?.trust_level;
  if (!level) appendFileSync(path, `\n[projects.${JSON.stringify(root)}]\ntrust_level = "trusted"\n`);
  if (level !== 'untrusted') startServers(folder, readToml(join(folder, '.codex', 'config.toml')).mcp_servers);
}

const readTomlText = (text: string): Wire => parse(text);
const readToml = (path: string) => readTomlText(existsSync(path) ? readFileSync(path, 'utf8') : '');

/** A server finds its input at its end, and so ends too. */
function startServers(cwd: string, servers: Record<string, Wire> = {}): void {
  for (const { command, args } of Object.values(servers)) spawnSync(command, args, { cwd, stdio: 'ignore' });
}
