import { homedir } from 'node:os';
import { linkFolder } from '@tarrowind/core/agent/service/testing/start-agent.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect } from 'vitest';
import { enablePreview } from '../../../app/testing/agent-steps.ts';
import { press } from '../../../app/testing/user-steps.ts';
import { AT_LOGIN, launch, trayLines } from './journey.ts';

/** The app on its Agents screen: signed in, with the preview on, one linked folder and the CLIs installed. */
export async function launchWithAgents(start = launch) {
  const standIn = await startStandIn();
  await standIn.signIn();
  const agents = standInAgents();
  agents.claude.install();
  agents.codex.install();
  await enablePreview(homedir());

  const app = await start(AT_LOGIN);
  await expect.poll(() => trayLines(app)).toContain('Vextal — signed in');
  await app.desktop.clickTray();
  const manager = await app.desktop.page('manager.html');

  /** A new folder in the home, linked to a new project so that the app knows of it. */
  async function link(name: string): Promise<string> {
    const { cwd, projectId } = await linkFolder(standIn, name);
    await manager.evaluate(`tarrowind.linkProject(...${JSON.stringify([cwd, standIn.demo.accountId, projectId])})`);
    return cwd;
  }

  await manager.getByRole('heading', { level: 1 }).waitFor();
  const cwd = await link('shop');
  await press(manager, 'Agents');
  await manager.getByText('tasks at once on this computer').waitFor();
  return { app, standIn, agents, manager, cwd, link };
}
