import { describe, expect, test } from 'vitest';
import { expectFocusOn } from '../../../windows/testing/open-page.ts';
import { approvalOf, lines, openTask, openTasks, summaryOf } from '../testing/open-tasks.ts';
import { builder, idOf, reader, statusOf } from '../testing/records.ts';
import { workspaceHost } from '../testing/workspace-host.ts';

/** Saved tasks from number 101 on, each of which continues the next. */
function withHistory(count: number) {
  const world = workspaceHost();
  // The first task is the newest: a count of 3 gives 101, 102 and 103, where 101 continues 102 and
  // 102 continues 103.
  const tasks = Array.from({ length: count }, (_, place) => summaryOf(101 + place));
  for (const [place, { runId, label = '' }] of tasks.entries()) {
    // The last task has no next one, so this is undefined, the spread below adds nothing, and the
    // chain ends there.
    const earlier = tasks[place + 1] && { continueFromRunId: tasks[place + 1]!.runId };
    world.statuses.set(runId, statusOf(runId, { localTask: { ...statusOf(runId).localTask!, label, ...earlier } }));
  }
  world.host.localHistory = ({ beforeRunId, limit = 0 }) => {
    // Without a cursor findIndex gives -1, so the page starts at 0. After task 130, at place 29,
    // it starts at 30.
    const from = tasks.findIndex(({ runId }) => runId === beforeRunId) + 1;
    const page = tasks.slice(from, from + limit);
    // With 70 tasks and a limit of 30 the cursors are the ids of 130 and 160, then null, because
    // 60 + 30 is past the count.
    return { tasks: page, nextCursor: from + limit < count ? page.at(-1)!.runId : null };
  };
  return world;
}

describe('the task list', () => {
  test('loads thirty at a time, and keeps them when a page fails', async () => {
    const { host, rows, button, alerts } = await openTasks(withHistory(70));
    await expect.poll(() => rows.count()).toBe(30);
    const { localHistory } = host;
    // The exact match on the alert below proves that these words do not reach the user.
    host.localHistory = () => Promise.reject(new Error('raw words of the host'));
    await button('Load older tasks').click();
    await expect.poll(alerts).toEqual(['Saved task history is unavailable. Try again.']);
    host.localHistory = localHistory!;
    // The failed read left the cursor and the rows alone, so the next press asks for the same
    // page: 30 rows become 60, then 70.
    for (const count of [60, 70]) {
      await button('Load older tasks').click();
      await expect.poll(() => rows.count()).toBe(count);
    }
    // A page that arrives clears the error, and the null cursor of the last page takes the button
    // away.
    expect([await alerts(), await button('Load older tasks').count()]).toEqual([[], 0]);
  });

  test('comes by itself once it can be read again, and is then asked for no more', async () => {
    const world = withHistory(1);
    const { localHistory } = world.host;
    world.host.localHistory = () => Promise.reject(new Error('raw words of the host'));
    const { host, rows, alerts, tick, callsOf } = await openTasks(world);
    await expect.poll(alerts).toEqual(['Saved task history is unavailable. Try again.']);
    host.localHistory = localHistory!;
    // No button is pressed here. While no first page is stored, completing the opening asks for it
    // again.
    await tick();
    await rows.waitFor();
    expect(await alerts()).toEqual([]);
    // Compared with a count taken now, since the earlier reads do not matter, just that no further
    // one follows.
    const asked = callsOf('nativeAgent.localHistory').length;
    await tick();
    expect(callsOf('nativeAgent.localHistory')).toHaveLength(asked);
  });

  test('belongs to the opened agent, even while the last one’s page is still to come', async () => {
    const world = workspaceHost();
    // Holds back the first agent's page until the second agent's rows are on screen.
    const late = Promise.withResolvers<void>();
    world.host.localHistory = async ({ agentId }) => {
      if (agentId === builder.id) await late.promise;
      return { tasks: [summaryOf(agentId === builder.id ? 101 : 102)], nextCursor: null };
    };
    const shown = await openTasks(world);
    await shown.openTasks(reader);
    await shown.rows.waitFor();
    late.resolve();
    // The late answer must have been dealt with before the titles are read, or the check could
    // pass too early.
    await shown.settled();
    expect(await shown.rows.locator('strong').allTextContents()).toEqual(['Task 102']);
  });

  test('lists a task once, and no search hides one that runs or needs attention', async () => {
    const world = withHistory(4);
    const recentTasks = [summaryOf(102, { state: 'limited' }), summaryOf(103, { state: 'needs_attention' })];
    world.agents.set(builder.id, { ...builder, activeTasks: [summaryOf(104, { state: 'running' })], recentTasks });
    // Opening the agent also reads the status of its active tasks, so this record has to agree
    // with the summary that says 104 is running.
    world.statuses.get(idOf(104))!.state = 'running';
    const { page, rows } = await openTasks(world);
    const titles = () => rows.locator('strong').allTextContents();
    // A task keeps the place where it is first met: the active 104, the recent 102 and 103, then
    // 101, which just the saved history has.
    await expect.poll(titles).toEqual(['Task 104', 'Task 102', 'Task 103', 'Task 101']);
    // The search is trimmed and ignores case. 102 matches by its state's label, 104 and 103 stay
    // because of their states, and 101 drops out.
    await page.getByLabel('Search tasks').fill(' LIMIT ');
    expect(await titles()).toEqual(['Task 104', 'Task 102', 'Task 103']);
  });

  test('is one stop of the keyboard, and as a drawer hands the focus to the conversation', async () => {
    const size = { width: 800, height: 600 };
    const { page, button, rows, conversation, card } = await openTasks(withHistory(3), { size });
    await button('Tasks').press('Enter');
    await rows.first().waitFor();
    // Typed without focusing a field first, so it also shows that opening the drawer puts the
    // keyboard into the search.
    await page.keyboard.type('nothing');
    await page.getByText('No matching loaded tasks. Clear the search or load older tasks.').waitFor();
    await page.getByLabel('Search tasks').clear();
    // One Tab goes from the search to the list, End to its last row, and Enter opens that row,
    // Task 103.
    for (const key of ['Tab', 'End', 'Enter']) await page.keyboard.press(key);
    await expectFocusOn(conversation);
    await expect.poll(() => card.getAttribute('aria-label')).toBe('Task 103');
    expect(await rows.count()).toBe(0);
  });
});

describe('the conversation', () => {
  test('shows a task under at most nineteen earlier turns, and opens at its end', async () => {
    const { rows, card, callsOf, distanceToEnd, conversation } = await openTasks(withHistory(25));
    const turns = () => card.evaluateAll((cards) => cards.map(({ ariaLabel }) => ariaLabel));
    // Labels from the oldest turn to the newest: down(120, 101) gives the twenty from Task 120 to
    // Task 101.
    const down = (from: number, to: number) => Array.from({ length: from - to + 1 }, (_, at) => `Task ${from - at}`);
    await rows.first().click();
    // Task 101 and nineteen earlier turns reach back to 120, so 121 to 125 are left out.
    await expect.poll(turns).toEqual(down(120, 101));
    await expect.poll(distanceToEnd).toBe(0);
    expect(callsOf('nativeAgent.status')).toHaveLength(20);

    // Leaves the end first, so that being there after the next opening is the work of that
    // opening.
    await conversation.press('Home');
    await expect.poll(() => conversation.evaluate((box) => box.scrollTop)).toBe(0);
    // The tenth row is Task 110. Its chain ends at 125, which makes sixteen turns, below the
    // limit.
    await rows.nth(9).click();
    await expect.poll(turns).toEqual(down(125, 110));
    await expect.poll(distanceToEnd).toBe(0);
  });

  test('begins with the first turn that the host still has', async () => {
    const world = withHistory(3);
    // Taken before the method is replaced, since the replacement passes the other tasks on to it.
    const status = world.host.status!;
    const gone = new Error('No such task. [NATIVE_RUN_UNAVAILABLE]');
    world.host.status = (runId, cwd) => (runId === idOf(103) ? Promise.reject(gone) : status(runId, cwd));
    const { rows, card, tick, callsOf } = await openTasks(world);
    await rows.first().click();
    await expect.poll(() => card.count()).toBe(2);
    await tick();
    // One read each for 101, 102 and the refused 103. The tick must not ask for the lost turn
    // again.
    expect(callsOf('nativeAgent.status')).toHaveLength(3);
  });

  test('opening another task ends a continuation, and keeps its draft', async () => {
    const { rows, button, taskBox } = await openTasks(withHistory(2));
    await rows.first().click();
    await button('Continue conversation').click();
    await taskBox.fill('And then');
    // Selecting the very task that is being continued leaves the continuation in place. Selecting
    // the other one below ends it.
    await rows.first().click();
    await button('Send continuation').waitFor();
    await rows.last().click();
    await button('Start task').waitFor();
    expect(await taskBox.inputValue()).toBe('And then');
  });

  test('follows a growing answer only while the reader is at its end', async () => {
    const grown = (count: number) => ({ state: 'running', text: lines(count) }) as const;
    const { poll, card, conversation, distanceToEnd, page } = await openTask(grown(80));
    const top = () => conversation.evaluate((box) => box.scrollTop);
    await poll(grown(160));
    await expect.poll(distanceToEnd).toBe(0);

    await conversation.press('Home');
    await expect.poll(top).toBe(0);
    await poll(grown(240));
    await card.getByText('Line 239').waitFor();
    // Taking a picture makes the page draw, so a wrong scroll would have happened before the
    // position is read.
    await page.screenshot();
    expect(await top()).toBe(0);

    await conversation.press('End');
    await expect.poll(distanceToEnd).toBe(0);
    await poll(grown(320));
    await expect.poll(distanceToEnd).toBe(0);
  });

  test('brings an approval into view without the keyboard, and goes back to the end after it', async () => {
    const running = { state: 'running', text: lines(120) } as const;
    const { poll, page, taskBox, button, distanceToEnd } = await openTask(running);
    const block = page.getByRole('region', { name: 'Action needs approval' });
    await taskBox.focus();
    await poll({ ...running, approval: approvalOf('a') });
    // The same approval with a longer answer above it: the block has to stay in view while the
    // text grows.
    await poll({ ...running, text: lines(160), approval: approvalOf('a') });
    // An observer reports once as soon as it starts to observe, which settles the promise. A ratio
    // of 1 means that the whole block is visible.
    const seenShare = () =>
      block.evaluate(
        (place) =>
          new Promise((tell) => new IntersectionObserver(([seen]) => tell(seen?.intersectionRatio)).observe(place)),
      );
    await expect.poll(seenShare).toBe(1);
    await expectFocusOn(taskBox);
    await button('Review action').click();
    await expectFocusOn(block);

    await poll(running);
    await expect.poll(distanceToEnd).toBe(0);

    // In a magnified window the whole screen scrolls, but not the field away from under the typing.
    await page.setViewportSize({ width: 640, height: 446 });
    await taskBox.focus();
    await poll({ ...running, approval: approvalOf('b') });
    await button('Approve once').waitFor();
    const bottom = () => taskBox.evaluate((box) => box.getBoundingClientRect().bottom);
    // The window is 446 high, so the field still rests on its lower edge. Zero digits allow a
    // difference of less than half a pixel.
    expect(await bottom()).toBeCloseTo(446, 0);
  });
});
