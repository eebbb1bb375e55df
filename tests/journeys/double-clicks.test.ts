/*
 * Checks that the second half of a double click does not press the button that has just replaced
 * the first one. Three such pairs are tried in the manager window: retrying an unconfirmed start,
 * resuming a task that failed, and scanning again. The model's answer is held back, and the scan
 * slowed down, so that the work still runs when the second click comes.
 */
import type { Reply } from '@tarrowind/stand-ins/models/reply.ts';
import { startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { sendTask, taskIs } from '../../app/testing/agent-steps.ts';
import { press } from '../../app/testing/user-steps.ts';
import { launchWithAgents } from './testing/agent-day.ts';
import { strayFailures } from './testing/journey.ts';

/** Half a second goes by before its first word, in which a stop would come through. */
const ANSWER: Reply = { text: [500, 'Here I am.'] };

/** The second click comes when the first has put another button under the pointer. */
async function doubleClick(page: Page, name: string, successor: string): Promise<void> {
  await press(page, name);
  // Hovering waits until the successor is there and moves onto it, wherever it has come up, so the
  // second click cannot miss it.
  await page.getByRole('button', { name: successor, exact: true }).hover();
  // A click count of 2 tells the page that this press is the second of a pair and not a new single
  // click.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
}

test('a double click that starts a task or a scan does not end it', async () => {
  const { app, standIn, manager } = await launchWithAgents();
  let reply = Promise.withResolvers<Reply>();
  // The function reads the variable whenever it is called, so a new promise put there holds back
  // the next answer.
  const { url } = await startModels({ plays: { waits: () => reply.promise } });
  await press(manager, 'Add agent');
  await manager.getByLabel('Agent name').fill('Ben');
  await manager.getByLabel('Run this agent with').selectOption('local');
  await press(manager, 'Set up local model');
  await manager.getByLabel('Server address').fill(`${url}/v1`);
  await manager.getByLabel(/^Allow HTTP on/).check();
  await press(manager, 'Review connection');
  await app.desktop.answer('Connect model');
  await manager.getByText('Connection approved on this computer.').waitFor();
  await manager.getByRole('combobox', { name: 'Model', exact: true }).fill('waits');
  await press(manager, 'Save model');
  await manager.getByText(/^Model saved\./).waitFor();
  await press(manager, 'Back to Vextal Agent');
  await press(manager, 'Save agent');
  await press(manager, 'Open Ben tasks');

  // With the whole service failing, the start gets no confirmation, which is what brings up Retry
  // start.
  await standIn.fault({ path: '/*', status: 503 });
  await sendTask(manager, 'Where are you?');
  await taskIs(manager, 'Start unconfirmed');
  await standIn.clearFaults();
  await doubleClick(manager, 'Retry start', 'Stop task');
  // Released any earlier, the answer could complete the task before Stop task had been hovered and
  // clicked.
  reply.resolve(ANSWER);
  await taskIs(manager, 'Completed');

  await press(manager, 'New task');
  // The promise is replaced and settled before the task is sent, so this turn fails at once.
  reply = Promise.withResolvers();
  reply.resolve({ fault: { status: 503 } });
  await sendTask(manager, 'And now?');
  await taskIs(manager, 'Needs attention');
  // The settled promise would hand the resumed task the same 503 again.
  reply = Promise.withResolvers();
  await doubleClick(manager, 'Resume task', 'Stop task');
  reply.resolve(ANSWER);
  await taskIs(manager, 'Completed');

  await press(manager, 'Open navigation');
  await press(manager, 'Projects');
  await manager.getByRole('button', { name: /Personal workspace/ }).click();
  await press(manager, 'Add as local source');
  await manager.getByRole('alertdialog').getByRole('button', { name: 'Add source' }).click();
  await press(manager, 'Scan now');
  await manager.getByRole('alertdialog').getByRole('button', { name: 'Scan now' }).click();
  await manager.getByText('Scan complete.').waitFor();
  // The first scan ran without delay; three seconds on the scanner's POST requests now leave time
  // to reach Cancel.
  await standIn.fault({ method: 'POST', path: '/api/scanner/*', delayMs: 3000 });
  await doubleClick(manager, 'Scan now', 'Cancel');
  await manager.getByText('Scan complete.').waitFor();
  expect(strayFailures(app)).toEqual([]);
});
