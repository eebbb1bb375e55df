/*
 * Drives the task screen of an agent in a test page, on top of the simulated workspace host.
 * `openTasks` goes from the roster to one agent's tasks and adds locators and helpers to what
 * `openAgents` gave; `openTask` first stores a status and a selected run, then opens the same
 * screen. The world's `statuses` map is the shared state: a test writes to it, then lets the
 * page's clock run so that the poll picks the change up.
 */
import type { ListedAgent, LocalTaskSummary } from '@tarrowind/shared/agent/views/agents.ts';
import type { RunStatus, SavedFileView, WaitingApproval } from '@tarrowind/shared/agent/views/run-status.ts';
import type { PageOptions } from '../../../windows/testing/show-page.ts';
import { builder, idOf, statusOf } from './records.ts';
import { openAgents, workspaceHost } from './workspace-host.ts';

export const TASK = idOf(100);

export const lines = (count: number) => Array.from({ length: count }, (_, line) => `Line ${line}`).join('\n');

export function approvalOf(id: string): WaitingApproval {
  // The action holds markup, so a page that parsed it as HTML would show other text than one that
  // shows it as written.
  return { id, turnId: `turn-${id}`, tool: 'shell', summary: 'Run a command', detail: null, action: `rm <b>${id}</b>` };
}

export function savedFile(number: number, changes: Partial<SavedFileView> = {}): SavedFileView {
  // Padded to sixteen digits: number 7 becomes `file-0000000000000007`.
  const name = `file-${String(number).padStart(16, '0')}`;
  return {
    name,
    path: `src/${number}.ts`,
    bytes: 1,
    sha256: 'a',
    mediaType: 'text/plain',
    operation: 'edit',
    ...changes,
  };
}

export function summaryOf(number: number, changes: Partial<LocalTaskSummary> = {}): LocalTaskSummary {
  return { runId: idOf(number), state: 'completed', label: `Task ${number}`, ...changes };
}

/** The task screen of an agent. */
export async function openTasks(world = workspaceHost(), options: PageOptions = {}, agent: ListedAgent = builder) {
  const shown = await openAgents(world, options);
  const { page, taskBox } = shown;
  await shown.openTasks(agent);
  const conversation = page.getByRole('region', { name: 'Conversation' });
  const card = conversation.getByRole('article');
  return {
    ...shown,
    conversation,
    card,
    rows: page.getByRole('region', { name: 'Task history' }).getByRole('listitem'),
    // The last card is looked up at each call, so after a tick this tells of whichever card is
    // last by then.
    header: () => card.last().locator('header').getByRole('status').textContent(),
    /** Lets one tick of the poll come and go. */
    async tick() {
      await shown.pass(1_800);
      // `pass` has settled once already; settling again leaves room for requests that only
      // followed from the first answers.
      await shown.settled();
    },
    /** In pixels. */
    distanceToEnd: () =>
      conversation.evaluate((box) => Math.round(box.scrollHeight - box.scrollTop - box.clientHeight)),
    async submit(text: string) {
      await taskBox.fill(text);
      await taskBox.press('Control+Enter');
    },
  };
}

/** The same with one task selected, whose status the test changes as it goes. */
export async function openTask(first: Partial<RunStatus>, options: PageOptions = {}, world = workspaceHost()) {
  // Status and selection are stored before the page opens, so that its first reading already finds
  // them.
  world.statuses.set(TASK, statusOf(TASK, first));
  world.storeView(builder, { selectedRunId: TASK });
  const shown = await openTasks(world, options);
  await shown.page.getByRole('article', { name: 'Tidy the checkout' }).last().waitFor();
  // Builds on the defaults of `statusOf`, not on the change before: after `{ text: 'A' }`, a
  // change to `{ state: 'running' }` brings the text back to `Done.`.
  const change = (changes: Partial<RunStatus>) => world.statuses.set(TASK, statusOf(TASK, changes));
  return {
    ...shown,
    change,
    async poll(changes: Partial<RunStatus>) {
      change(changes);
      await shown.tick();
    },
  };
}
