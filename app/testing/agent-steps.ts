/** What a user does on the agent screens, for the journeys and the pictures. It needs no test runner. */
import { join } from 'node:path';
import type { DesktopDriver } from '@tarrowind/platform/desktop/testing/desktop-driver.ts';
import type { Locator, Page } from 'playwright-core';
import { AgentPreviewSwitch } from '../shell/stores/agent-preview.ts';
import { press } from './user-steps.ts';

/** For before the app is launched in this home: it spares the restart. */
export async function enablePreview(home: string): Promise<void> {
  const configuration = process.platform === 'darwin' ? 'Library/Application Support' : '.config';
  await new AgentPreviewSwitch(join(home, configuration, 'Vextal Tarrowind')).write(true);
}

async function beginAgent(manager: Page): Promise<void> {
  await press(manager, 'Agents');
  await press(manager, 'Add agent');
}

/** Leads from the Agents screen to the task screen of a new agent that runs on this CLI. */
export async function addCliAgent(desktop: DesktopDriver, name: string, cli: 'Claude Code' | 'Codex'): Promise<void> {
  const manager = await desktop.page('manager.html');
  await beginAgent(manager);
  await manager.getByLabel('Agent name').fill(name);
  await manager.getByLabel('Run this agent with').selectOption('cli');
  await manager
    .getByRole('combobox', { name: /^Coding agent CLI/ })
    .selectOption(cli === 'Codex' ? 'codex' : 'claude-code');
  await press(manager, 'Save agent');
  await desktop.answer(`Use ${cli}`);
  await press(manager, `Open ${name} tasks`);
}

/**
 * The same for a new agent on a model of a provider, at one and two dollars a million tokens. The key comes from the
 * system's own dialog.
 */
export async function addModelAgent(desktop: DesktopDriver, name: string, model: string): Promise<void> {
  const manager = await desktop.page('manager.html');
  await beginAgent(manager);
  await manager.getByLabel('Agent name').fill(name);
  await manager.getByLabel('Run this agent with').selectOption('api');
  await press(manager, 'Set up direct API');
  await press(manager, 'Review connection');
  await desktop.answer('Connect model');
  await press(manager, 'Set API key securely');
  await manager.getByText('API key saved securely on this computer.').waitFor();
  await press(manager, 'Check connection');
  await manager.getByText(/^Connected\./).waitFor();
  await manager.getByRole('combobox', { name: 'Model', exact: true }).fill(model);
  await manager.getByLabel('Input price').fill('1');
  await manager.getByLabel('Output price').fill('2');
  await press(manager, 'Save model');
  await manager.getByText(/^Model saved\./).waitFor();
  await press(manager, 'Back to Vextal Agent');
  await press(manager, 'Save agent');
  await press(manager, `Open ${name} tasks`);
}

export function taskBox(manager: Page): Locator {
  return manager.getByRole('textbox', { name: /^(New task|Continue conversation)$/ });
}

/** Waits until the agent can take it. */
export async function sendTask(manager: Page, task: string): Promise<void> {
  await taskBox(manager).fill(task);
  await manager.getByRole('button', { name: /^(Start task|Send continuation)$/ }).click();
}

/** Waits until the conversation's last task stands so. */
export function taskIs(manager: Page, state: string): Promise<void> {
  return manager.getByRole('article').last().getByText(state, { exact: true }).waitFor();
}
