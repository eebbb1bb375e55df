/**
 * `npm run hook -- "a prompt"`: what a coding agent would read in this folder, asked of the app that `npm start` runs.
 * Once the app has installed its plugin in a stand-in agent, that agent is given the prompt.
 */
import { spawnSync } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { tarrowindSocketPath } from '@tarrowind/shared/control-socket/socket-path.ts';
import { AgentHome } from '@tarrowind/stand-ins/agents/agent-home.ts';
import { ClaudePlugins } from '@tarrowind/stand-ins/agents/plugins/claude-plugins.ts';
import { CodexPlugins } from '@tarrowind/stand-ins/agents/plugins/codex-plugins.ts';
import { AGENT_SCRIPT } from '@tarrowind/stand-ins/agents/search-path.ts';
import { environmentWithHome } from './trial/home-environment.ts';
import { SOCKET_NOTE, trialPath } from './trial/trial-folder.ts';

process.env.VEXTAL_TARROWIND_SOCKET ||= await readFile(SOCKET_NOTE, 'utf8').catch(() => '');
const home = trialPath('home');
const env = environmentWithHome(process.env, home);
const runsInTrialHome = tarrowindSocketPath(env) === process.env.VEXTAL_TARROWIND_SOCKET;
const prompt = process.argv.slice(2).join(' ').trim();
const agent = runsInTrialHome && prompt && agentWithPlugin();

if (agent) {
  console.error(`Through the plugin in the stand-in ${agent}:\n`);
  const args = [AGENT_SCRIPT, agent, 'stand-in-session', prompt];
  process.exitCode =
    spawnSync(process.execPath, args, { env, cwd: process.env.INIT_CWD, stdio: 'inherit' }).status ?? 1;
} else {
  await import('@tarrowind/stand-ins/agents/markdown-hook.ts');
}

function agentWithPlugin(): string | undefined {
  if (new ClaudePlugins(new AgentHome(join(home, '.claude'))).atWork().length > 0) return 'claude';
  return new CodexPlugins(new AgentHome(join(home, '.codex'))).atWork().length > 0 ? 'codex' : undefined;
}
