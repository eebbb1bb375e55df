/*
 * Takes the manager window of a launched app through whole agent tasks: a start that fails and is
 * retried, an answer read while it grows and then stopped, commands that wait for approval, and a
 * model that mends a project. Each test launches an app of its own, adds an agent on the desktop,
 * sends the task from the manager and waits for the state shown there. What the page alone cannot
 * prove is looked up in the JSON between page and app, in the project's files or in the app's log.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { git } from '@tarrowind/core/agent/coding/testing/repository.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { FILES_TO_FIX } from '@tarrowind/stand-ins/models/plays/fixes-a-file.ts';
import { leadToModels, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { addCliAgent, addModelAgent, sendTask, taskBox, taskIs } from '../../app/testing/agent-steps.ts';
import { press } from '../../app/testing/user-steps.ts';
import { launchWithAgents } from './testing/agent-day.ts';
import { launchWithRuntime, strayFailures } from './testing/journey.ts';

/** Gives the way to all that the page sends to the app and gets from it from now on. Both ways it travels as JSON. */
async function overhear(page: Page) {
  // The array lives in the page, so texts from before this call are missing and a reload would
  // lose the rest. The handle keeps it reachable, and each jsonValue() copies what it holds at
  // that moment.
  const heard = await page.evaluateHandle(() => {
    const { parse, stringify } = JSON;
    const texts: string[] = [];
    // push() returns the new length, so one less is the index of the text just added: the first
    // push gives 1 and reads texts[0]. The text comes back unchanged, and the page notices
    // nothing.
    const keep = (text: string) => texts[texts.push(text) - 1]!;
    JSON.parse = (text) => parse(keep(text));
    JSON.stringify = (value) => keep(stringify(value));
    return texts;
  });
  return {
    all: () => heard.jsonValue(),
    // JSON.stringify(undefined) yields undefined, which is kept too, hence the `?.`. The parsing
    // here runs in the test's process and adds nothing to the page's list.
    requests: async (member: string) =>
      (await heard.jsonValue())
        .filter((text) => text?.includes(`"nativeAgent.${member}"`))
        .map((text) => JSON.parse(text).values[0]),
  };
}

test('a start that the service lets fail is retried as the same task', async () => {
  const { app, standIn, manager, cwd } = await launchWithAgents();
  await addCliAgent(app.desktop, 'Ann', 'Codex');
  const { requests } = await overhear(manager);
  await taskBox(manager).fill('say: Here I am.');
  // From the fault on, every path of the service answers 503, so the draft has to be stored
  // before.
  await manager.getByText(/^Draft saved/).waitFor();

  await standIn.fault({ path: '/*', status: 503 });
  await press(manager, 'Start task');
  await taskIs(manager, 'Start unconfirmed');
  expect(await taskBox(manager).inputValue()).toBe('say: Here I am.');
  await standIn.clearFaults();
  await press(manager, 'Retry start');
  await taskIs(manager, 'Completed');
  await manager.getByRole('article').getByText('Here I am.', { exact: true }).waitFor();

  // The whole requests are compared, clientRequestId included: a retry under a fresh id would be a
  // second task. Had the retry sent nothing, `second` would be undefined and fail here.
  const [first, second] = await requests('startLocalAgent');
  expect(second).toEqual(first);
  const stored = await manager.evaluate(
    `tarrowind.nativeAgent.localHistory(${JSON.stringify({ cwd, agentId: first.agentId })})`,
  );
  // toMatchObject also compares the length of arrays, so the history must hold exactly one task.
  expect(stored).toMatchObject({ tasks: [{ runId: first.clientRequestId, state: 'completed' }] });
  expect(await manager.getByRole('article').count()).toBe(1);
  expect(await manager.getByRole('button', { name: 'View result' }).count()).toBe(1);
  expect(strayFailures(app)).toEqual([]);
});

test('an answer is read in peace while it grows, and its markup stays text; once stopped, its agent is redirected', async () => {
  const { app, manager } = await launchWithAgents();
  await addCliAgent(app.desktop, 'Ann', 'Codex');
  const markup = '<script>document.title = "taken"</script> [the docs](https://docs.example/page)';
  const more = Array.from({ length: 200 }, (_, number) => `wait: 0.6\nsay: More ${number}.`);
  await sendTask(manager, [`say: Lighthouse ${markup}`, 'ramble: 6000', ...more].join('\n'));
  const conversation = manager.getByRole('region', { name: 'Conversation' });
  const answer = conversation.locator('.answer');
  const top = () => conversation.evaluate((box) => box.scrollTop);
  // The test has not scrolled yet, so this position shows that the view follows the growing
  // answer. It also leaves a distance that the wheel can undo.
  await expect.poll(top).toBeGreaterThan(300);

  // Wheel events go to whatever lies under the pointer, so it must be over the conversation first.
  await conversation.hover();
  await manager.mouse.wheel(0, -100_000);
  await expect.poll(top).toBe(0);
  await answer.dblclick({ position: { x: 20, y: 10 } });
  const reading = async () => [await manager.evaluate(() => String(getSelection()).trim()), await top()];
  expect(await reading()).toEqual(['Lighthouse', 0]);
  // The text has to change three times before the second reading. Without that, selection and
  // position might be compared while nothing had been added.
  for (let poll = 0; poll < 3; poll++) {
    const before = await answer.textContent();
    await expect.poll(() => answer.textContent()).not.toBe(before);
  }
  expect(await reading()).toEqual(['Lighthouse', 0]);

  await press(manager, 'Stop task');
  await taskIs(manager, 'Stopped');
  // The selector matches only when aria-busy is gone altogether, so the text is read after the
  // answer has ended.
  await answer.and(manager.locator(':not([aria-busy])')).waitFor();
  expect(await answer.textContent()).toMatch(/<script>document.title = "taken"<\/script> the docs/);
  expect([await answer.locator('script, a').count(), await manager.title()]).toEqual([
    0,
    expect.not.stringMatching(/taken/),
  ]);

  await press(manager, 'Continue conversation');
  await sendTask(manager, 'say: Back on the plan.');
  await taskIs(manager, 'Completed');
  expect(await manager.getByRole('article').count()).toBe(2);
});

test('an approval takes no letter from the typing, and decides whether the file is written', async () => {
  const { app, manager, cwd } = await launchWithAgents();
  await addCliAgent(app.desktop, 'Ann', 'Claude Code');
  await sendTask(manager, 'wait: 2\nrun: echo a > declined.txt\nrun: echo b > approved.txt');
  await expect.poll(() => taskBox(manager).inputValue()).toBe('');

  const approval = manager.getByRole('region', { name: 'Action needs approval' });
  let typed = '';
  await taskBox(manager).focus();
  // The sum stays 0 until an approval shows, then grows by one each round: 1, 2, 3. So at least
  // two full rounds are typed with the approval on screen, where a stolen focus or letter would
  // show.
  for (let wordsAfter = 0; wordsAfter < 3; wordsAfter += await approval.count()) {
    await manager.keyboard.type('and then ', { delay: 20 });
    typed += 'and then ';
  }
  expect(await taskBox(manager).inputValue()).toBe(typed);

  await approval.filter({ hasText: 'declined.txt' }).getByRole('button', { name: 'Decline' }).click();
  await approval.filter({ hasText: 'approved.txt' }).waitFor();
  // The second command is still waiting for its answer, so it must not have written yet.
  expect(existsSync(join(cwd, 'approved.txt'))).toBe(false);
  await press(manager, 'Approve once');
  await taskIs(manager, 'Completed');
  expect([existsSync(join(cwd, 'declined.txt')), readFileSync(join(cwd, 'approved.txt'), 'utf8')]).toEqual([
    false,
    'b\n',
  ]);
  expect(await taskBox(manager).inputValue()).toBe(typed);
});

// Only on Linux is the key dialog a program that is looked for on the path.
test.runIf(process.platform === 'linux')('a model mends a file step by step, and no window sees its key', async () => {
  const key = 'key-of-the-harbor-4711';
  const programs = temporaryFolder();
  writeFileSync(join(programs, 'zenity'), `#!/bin/sh\necho ${key}\n`, { mode: 0o755 });
  // The path is searched from the front, so this script is found before an installed zenity. It
  // prints the key to its output, as the real dialog does with what is entered.
  vi.stubEnv('PATH', `${programs}${delimiter}${process.env.PATH}`);
  const models = await startModels({ key });
  const { app, manager, cwd } = await launchWithAgents(async (...args) => {
    await leadToModels({ providers: models });
    return launchWithRuntime(...args);
  });
  writeFiles(cwd, FILES_TO_FIX);
  git(cwd, 'init');
  git(cwd, 'add', ...Object.keys(FILES_TO_FIX));
  git(cwd, 'commit', '-m', 'Begin');
  const heard = await overhear(manager);

  await addModelAgent(app.desktop, 'Mender', 'fixes-a-file');

  await sendTask(manager, 'Make the test pass.');
  const approval = manager.getByRole('region', { name: 'Action needs approval' });
  // Each round waits for the approval that fits its own pattern, so the array must keep the order
  // in which the model asks. The `s` flag lets the dots run across line breaks.
  for (const step of [/Create /, /Edit sum.js.*a \+ b/s, /Run this Node command.*--test/s]) {
    await approval.filter({ hasText: step }).getByRole('button', { name: 'Approve once' }).click();
  }
  await taskIs(manager, 'Completed');
  const card = manager.getByRole('article');
  expect(await card.innerText()).toMatch(/Fixed; the test passes\..*Files this task saved · 1.*Command results · 1\n/s);
  const folder = await card
    .getByText(/^Separate coding folder: /)
    .locator('code')
    .first()
    .textContent();
  // The first sum comes from the separate folder that the card names, the second from the project
  // itself, which must still hold the unmended file.
  const sums = [folder ?? '', cwd].map((place) => readFileSync(join(place, 'sum.js'), 'utf8'));
  expect(sums).toEqual([expect.stringContaining('a + b'), FILES_TO_FIX['sum.js']]);

  const messages = (await heard.all()).join('\n');
  // Listening began before the agent was added, and this line proves that the key's setup was
  // heard. Without it, the absence of the key below could merely mean that nothing was recorded.
  expect(messages).toMatch(/nativeAgent\.setupKey.*"configured":true/s);
  expect(messages + app.log()).not.toContain(key);
});
