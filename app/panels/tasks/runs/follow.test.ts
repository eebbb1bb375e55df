/*
 * Drives one open task against a scripted host and checks what the page shows and which host calls
 * it makes. A test opens the task in a given state, swaps host methods for ones that refuse or
 * stay pending, moves the state on, and then reads the page or the recorded calls. Promises held
 * back with `Promise.withResolvers` fix the order in which answers arrive, which is what the tests
 * about late answers depend on. Waiting for the page to settle before counting calls matters,
 * since a call still under way would be counted in the wrong step.
 */
import type { CliUsageView, RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { nativeCodeMessages } from '@tarrowind/shared/failures/tasks.ts';
import type { Locator } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { normalMode } from '../../../manager/testing/records.ts';
import { expectFocusOn } from '../../../windows/testing/open-page.ts';
import { SHOP } from '../../testing/records.ts';
import { approvalOf, lines, openTask, TASK } from '../testing/open-tasks.ts';
import { builder, idOf, statusOf } from '../testing/records.ts';

const running = { state: 'running' } as const;
/**
 * `recovery.state` has to be `available` for the task to offer `Resume task`; the test with
 * `review_required` shows the same task state without that button.
 */
const interrupted = { state: 'needs_attention', recovery: { state: 'available', reason: 'interrupted' } } as const;
/**
 * The message carries no code in brackets, so the page falls back on its own sentence for the
 * failed action.
 */
const refuse = () => Promise.reject(new Error('raw words of the host'));

describe('the poll', () => {
  test('asks for the unfinished tasks and the agents, and for nothing while nobody looks', async () => {
    const { calls, tick, poll, show, page, settled } = await openTask(running);
    // Settles first, so that calls begun earlier are not counted, then empties the shared `calls`
    // array in place and returns what a single tick adds to it.
    async function askedAtATick() {
      await settled();
      calls.length = 0;
      await tick();
      return calls.map(({ member }) => member).filter((member) => member.startsWith('nativeAgent.'));
    }
    // Shadows `document.hidden` with a property of its own. It must be configurable, or the second
    // call could not redefine it. The closing `0` makes the expression yield a number and not the
    // document.
    const hide = (value: boolean) =>
      page.evaluate(`Object.defineProperty(document, 'hidden', { value: ${value}, configurable: true }), 0`);
    await tick();
    expect(await askedAtATick()).toEqual(['nativeAgent.status', 'nativeAgent.localAgents']);
    await hide(true);
    expect(await askedAtATick()).toEqual([]);
    await hide(false);
    // A completed task drops out of `followed`, so the tick still reads the roster but no status.
    await poll({ state: 'completed' });
    expect(await askedAtATick()).toEqual(['nativeAgent.localAgents']);
    await show('dashboard');
    expect(await askedAtATick()).toEqual([]);
  });

  test('goes on while Private mode has closed the folder, until it has ended every task', async () => {
    const { host, agents, answers, page, signal, button, tick, poll, header, callsOf } = await openTask(running);
    // The roster goes on listing the task as running to the end of this test, even after the task
    // itself was reported as aborted.
    agents.set(builder.id, { ...builder, activeTasks: [{ runId: TASK, ...running }] });
    await tick();
    answers.getPrivateMode = () => ({ ...normalMode, until: 'infinity', level: 'private' });
    // From here `ready` no longer keeps the poll going. Only the live task in `followed` does, and
    // that is how the abort below can still be learned.
    host.readiness = () => ({ state: 'private-mode', message: 'It is private.' });
    await signal('focus');
    await expect.poll(() => page.innerText('main')).toContain('It is private.');
    await poll({ state: 'aborted', error: nativeCodeMessages.NATIVE_PRIVATE_MODE });
    expect(await header()).toMatch(/^Stopped/);
    // With the folder closed and no live task left, neither half of the poll's condition holds, so
    // a further tick must add no status call.
    const { length } = callsOf('nativeAgent.status');
    await tick();
    expect(callsOf('nativeAgent.status')).toHaveLength(length);
    await button('← Agents').click();
    // The host's roster answer still says running, yet the agent's entry must follow what was
    // learned of the task.
    expect(await page.getByRole('listitem', { name: 'Builder' }).innerText()).not.toMatch(/working|running/i);
  });

  test('reads a task that has ended again until its usage is reported', async () => {
    const ended = (reporting: CliUsageView['reporting']) => {
      // Holds just the usage fields this test needs; the cast through `unknown` gets it past the
      // type check.
      const cliUsage = { reportedModels: ['small'], inputTokens: null, durationMs: 1, reporting };
      return { state: 'completed', cliUsage: cliUsage as unknown as CliUsageView } as const;
    };
    const { page, change, pass, callsOf } = await openTask(ended('unconfirmed'));
    await page.getByText(/Vextal report unconfirmed$/).waitFor();
    // The task has ended, so the quick poll leaves it alone. Only the 60-second poll, which runs
    // while reporting is `unconfirmed`, can pick up this change.
    change(ended('confirmed'));
    await pass(60_000);
    await page.getByText(/Reported to Vextal$/).waitFor();
    // Once the usage is confirmed the slow poll has no reason to go on, so another minute must
    // leave this count as it is.
    const { length } = callsOf('nativeAgent.status');
    await pass(60_000);
    expect(callsOf('nativeAgent.status')).toHaveLength(length);
  });

  test('never takes an answer away, and says when it is out of touch', async () => {
    const asking = { ...running, approval: approvalOf('a') };
    const { host, poll, tick, card, page, button } = await openTask({ ...asking, text: 'So far' });
    // An empty text in a later status does not wipe the earlier one: `take` keeps `So far`, which
    // is checked further down while the host is out of reach.
    await poll({ ...asking, text: '' });
    const { status } = host;
    host.status = refuse;
    await tick();
    const line = page.getByText(/^Connection unavailable\. .* Last updated/);
    await line.waitFor();
    expect(await card.innerText()).toContain('So far');
    // While the status is unconfirmed the question stays readable but cannot be answered.
    expect(await button('Approve once').isDisabled()).toBe(true);

    // The next successful read sets `connectionMessage` to undefined, which removes the line and
    // frees the button again.
    host.status = status!;
    await tick();
    await line.waitFor({ state: 'detached' });
    expect(await button('Approve once').isDisabled()).toBe(false);
  });
});

describe('an approval', () => {
  test('is shown as text, answered once, and leaves the next one to be decided on its own', async () => {
    const { host, page, poll, header, rows, button, conversation, callsOf } = await openTask(running);
    await poll({ ...running, approval: approvalOf('a') });
    expect(await header()).toMatch(/^Waiting for approval/);
    expect(await rows.innerText()).toContain('Needs approval');
    const block = page.getByRole('region', { name: 'Action needs approval' });
    // The tags must come out as characters. Had the command been parsed as markup, the text
    // content would be `rm a`.
    expect(await block.locator('pre').textContent()).toBe('rm <b>a</b>');

    // The first decision fails and must leave the question open, so that the other button can
    // still be used.
    host.answerApproval = refuse;
    await button('Decline').click();
    await block.getByText('Couldn’t confirm this decision. Refresh the task before trying again.').waitFor();
    host.answerApproval = () => ({ accepted: true });
    await button('Approve once').press('Enter');
    await block.getByText('Decision sent. Checking the task…').waitFor();
    // A second Enter right after the first must not send the decision again; the list of calls
    // below would show it.
    await page.keyboard.press('Enter');

    // A different approval id makes `take` reset `approvalAnswered`. Focus must land on the
    // conversation and not on a button, or the Enter that follows would decide `b` unseen.
    await poll({ ...running, approval: approvalOf('b') });
    await expectFocusOn(conversation);
    await page.keyboard.press('Enter');
    // The empty status line and the enabled button show that nothing said about `a` is carried
    // over to `b`.
    expect([await block.getByRole('status').textContent(), await button('Decline').isDisabled()]).toEqual(['', false]);
    // Exactly two calls are expected, both for `a`: the refused `deny` and the accepted `allow`.
    // Neither stray Enter adds a third.
    const answer = { cwd: SHOP, runId: TASK, approvalId: 'a', turnId: 'turn-a' };
    expect(callsOf('nativeAgent.answerApproval').flat()).toEqual([
      { ...answer, decision: 'deny' },
      { ...answer, decision: 'allow' },
    ]);

    // The last status of an ended task may still carry an approval. `waitingApproval` passes it on
    // only for a live task, so the block must go.
    await poll({ state: 'aborted', approval: approvalOf('b') });
    expect(await block.count()).toBe(0);
  });

  test('stays in view when the window changes, and wherever the reader was', async () => {
    const asked = (count: number) => ({
      ...running,
      text: 'So far',
      approval: { ...approvalOf('a'), action: lines(count) },
    });
    const { page, poll, settled, conversation } = await openTask(asked(12));
    const block = page.getByRole('region', { name: 'Action needs approval' });
    // True when the block's top and bottom edges both lie within the visible box of the
    // conversation.
    const isWhole = async () => {
      const [room, used] = [await conversation.boundingBox(), await block.boundingBox()];
      return used!.y >= room!.y && used!.y + used!.height <= room!.y + room!.height;
    };
    await page.setViewportSize({ width: 1000, height: 560 });
    await settled();
    expect(await isWhole()).toBe(true);

    await poll({ ...running, text: lines(80) });
    // Puts the reader at the very top before the next question arrives, so the block can only come
    // into view if the page brings it there.
    await conversation.press('Home');
    await expect.poll(() => conversation.evaluate((box) => box.scrollTop)).toBe(0);
    await poll(asked(100));
    expect(await isWhole()).toBe(true);
  });

  test('is as high as the window allows, and says when more follows', async () => {
    // One line of warning, then a long body in braces. The page shows them as separate elements,
    // which is why their positions can be compared below.
    const action = `The same warning each time.\n\n{\n${lines(100)}\n}`;
    // `padEnd` repeats the filler until the summary is exactly 2000 characters long, so the
    // summary alone takes up much of the room.
    const asked = { ...approvalOf('a'), summary: 'Run: '.padEnd(2000, 'echo hello; '), action };
    const { page, settled, conversation, button } = await openTask({ ...running, approval: asked });
    const block = page.getByRole('region', { name: 'Action needs approval' });
    const [text, warning, more] = [block.locator('pre'), block.getByText('warning'), block.getByText('More follows.')];
    const topOf = async (place: Locator) => (await place.boundingBox())!.y;
    for (const height of [1000, 560]) {
      await page.setViewportSize({ width: 760, height });
      await settled();
      const [room, used] = [await conversation.boundingBox(), await block.boundingBox()];
      // At both window heights the block leaves 24 pixels of the conversation's height, however
      // long its content is.
      expect(Math.round(room!.height - used!.height)).toBe(24);
      // The button has to start more than 32 pixels above the block's lower edge, so it is not
      // pushed out by the long text.
      expect(await topOf(button('Approve once'))).toBeLessThan(used!.y + used!.height - 32);
      // The expected order depends on the height: at 1000 the warning stands above the command, at
      // 560 it does not.
      expect((await topOf(warning)) < (await topOf(text))).toBe(height === 1000);
    }
    // The hint shows while content lies below the visible part, and has to go once the warning has
    // been scrolled into view.
    await more.waitFor();
    await warning.scrollIntoViewIfNeeded();
    await more.waitFor({ state: 'detached' });
  });

  test('that comes before the last answer is confirmed can still be answered', async () => {
    const { host, poll, button, settled } = await openTask({ ...running, approval: approvalOf('a') });
    // Keeps the answer to `a` pending while `b` arrives. Confirming `a` afterwards must not mark
    // `b` as answered, which would leave its buttons disabled.
    const late = Promise.withResolvers<{ accepted: true }>();
    host.answerApproval = () => late.promise;
    await button('Approve once').click();
    await poll({ ...running, approval: approvalOf('b') });
    late.resolve({ accepted: true });
    await settled();
    await expect.poll(() => button('Approve once').isDisabled()).toBe(false);
  });
});

// Each row gives the button that fails, the task's state, the host method behind it, the refusal,
// the sentence expected, and the button whose use takes that sentence away. A plain `No.` leads to
// the page's fallback; the code in brackets in the second row leads to a sentence of its own.
test.each([
  ['Stop task', running, 'cancel', 'No.', /^Stop could not be confirmed\./, 'Stop task'],
  ['Resume task', interrupted, 'resumeLocalAgent', 'No. [NATIVE_CONTINUATION_UNCERTAIN]', /Start a new/, 'Resume task'],
  [
    'Decline',
    { ...running, approval: approvalOf('a') },
    'answerApproval',
    'No.',
    /^Couldn’t confirm this/,
    'Stop task',
  ],
] as const)(
  'why “%s” failed is told until the next action, whatever the host says of the task meanwhile',
  async (name, state, member, refusal, told, next) => {
    const asked = name === 'Decline' && { approval: approvalOf('a') };
    const { host, page, button, poll, tick, settled } = await openTask({ ...state, ...asked });
    // Keeps the working method for later. Where the host has none under that name, an answer that
    // names this task stands in.
    const { [member]: accept = () => ({ runId: TASK }), status } = host;
    Object.assign(host, { [member]: () => Promise.reject(new Error(refusal)) });
    await button(name).click();
    const line = page.getByText(told);
    await line.waitFor();
    // A good read, a failed one and another good one follow. They change `connectionMessage` and
    // `error`, but must leave the `refusal` note alone.
    await poll(state);
    host.status = refuse;
    await tick();
    host.status = status!;
    await tick();
    expect(await line.count()).toBe(1);

    Object.assign(host, { [member]: accept });
    // In the `Decline` row this is a different action, `Stop task`, and it too must clear the old
    // sentence.
    await button(next).click();
    await settled();
    await line.waitFor({ state: 'detached' });
  },
);

describe('stopping', () => {
  test('can be tried again after a failure, and ends only when the host says so', async () => {
    const { host, page, button, header, poll, settled, callsOf } = await openTask(running);
    host.cancel = refuse;
    await button('Stop task').click();
    await page.getByText(/^Stop could not be confirmed/).waitFor();
    host.cancel = () => ({ cancelled: true });
    await button('Stop task').click();
    // The focus is still where the button was pressed, so this Enter must not ask for a third
    // cancel.
    await page.keyboard.press('Enter');
    await settled();
    // The first 2 counts the buttons that now read `Stop requested`; the second counts the cancel
    // calls, one refused and one accepted.
    expect([await button('Stop requested').count(), callsOf('nativeAgent.cancel').length]).toEqual([2, 2]);
    // An accepted cancel is not yet an end: the header stays at `Working` until a status says
    // `aborted`.
    expect(await header()).toMatch(/^Working/);
    await poll({ state: 'aborted' });
    expect([await header(), await button('Stop requested').count()]).toEqual([expect.stringMatching(/^Stopped/), 0]);
  });

  test('drops the read that was under way, and does not wait for it', async () => {
    const { host, button, header, tick, settled } = await openTask(running);
    // This read stays open across the stop. Its answer, `running`, is out of date by the time it
    // comes.
    const late = Promise.withResolvers<RunStatus>();
    host.status = () => late.promise;
    await tick();
    host.status = () => statusOf(TASK, { state: 'aborted' });
    await button('Stop task').click();
    await expect.poll(header).toMatch(/^Stopped/);
    // The late answer is ignored because `readStatus` compares its own promise with the one now
    // held in `reads`, and the stop has replaced that one.
    late.resolve(statusOf(TASK, running));
    await settled();
    expect(await header()).toMatch(/^Stopped/);
  });
});

describe('resuming', () => {
  test('waits for room, then goes on with the same task', async () => {
    const { host, agents, button, header, tick, change, callsOf } = await openTask(interrupted);
    // A paused agent has no room for the task, so the button is there but disabled.
    agents.set(builder.id, { ...builder, paused: true });
    await tick();
    expect(await button('Resume task').isDisabled()).toBe(true);
    agents.set(builder.id, builder);
    await tick();

    const late = Promise.withResolvers<{ runId: string }>();
    host.resumeLocalAgent = () => late.promise;
    await button('Resume task').click();
    // A tick during the pending resume must not bring back the old interruption.
    await tick();
    expect(await header()).toMatch(/^Checking saved progress/);
    // Set before the resume is answered, so that the read which follows the answer already finds
    // the task running.
    change(running);
    late.resolve({ runId: TASK });
    await expect.poll(header).toMatch(/^Working/);
    expect(callsOf('nativeAgent.resumeLocalAgent')).toEqual([[{ cwd: SHOP, agentId: builder.id, runId: TASK }]]);
  });

  test('that is answered for another task leaves this one as the host has it', async () => {
    const { host, button, header, callsOf, settled } = await openTask(interrupted);
    // The answer names some other task. This one must then show what its own status says, and the
    // foreign id must not be read at all.
    host.resumeLocalAgent = () => ({ runId: idOf(7) });
    await button('Resume task').click();
    await settled();
    await expect.poll(header).toMatch(/^Needs attention/);
    expect(new Set(callsOf('nativeAgent.status').map(([runId]) => runId))).toEqual(new Set([TASK]));
  });

  test('is offered when the user comes back from having seen to what was in its way', async () => {
    const recovery = { state: 'review_required', reason: 'notes_not_allowed' } as const;
    const { page, button, change, signal } = await openTask({ state: 'needs_attention', recovery });
    await page.getByText(/Switch that on again for this agent to resume it/).waitFor();
    expect(await button('Resume task').count()).toBe(0);
    // The host's status changes silently; coming back to the window is what leads to the read that
    // brings the button.
    change(interrupted);
    await signal('focus');
    await button('Resume task').waitFor();
  });

  test('that is answered after sign-out is stopped again', async () => {
    const { host, button, push, callsOf } = await openTask(interrupted);
    const late = Promise.withResolvers<{ runId: string }>();
    host.resumeLocalAgent = () => late.promise;
    await button('Resume task').click();
    await push('onNativeSessionInvalidated');
    // One cancel goes out at sign-out, before the resume is answered. The answer may mean that the
    // task runs again, so a second cancel for the same id must follow it.
    await expect.poll(() => callsOf('nativeAgent.cancel')).toEqual([[TASK]]);
    late.resolve({ runId: TASK });
    await expect.poll(() => callsOf('nativeAgent.cancel')).toEqual([[TASK], [TASK]]);
  });
});
