/*
 * Tests how the page finds back to the agents after an outage or private mode has locked the
 * folder. Each test replaces answers of the simulated host while the page is open, then moves the
 * page's clock or acts in the page, and looks at what is shown or how often readiness was asked
 * for. The order matters throughout: an answer has to be in place before the step that makes the
 * page ask for it.
 */
import type { AgentReadiness } from '@tarrowind/shared/agent/views/readiness.ts';
import type { PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import { expect, test } from 'vitest';
import { normalMode } from '../../../manager/testing/records.ts';
import { OFFLINE_TEXT, offline } from '../../../manager/testing/usual-answers.ts';
import { openPanels } from '../../testing/open-panels.ts';
import { builder, idle, idOf } from '../testing/records.ts';
import { openAgents, workspaceHost } from '../testing/workspace-host.ts';

const LOCKED = 'Locked for now.';
const START = new Date('2026-03-02T09:00:00Z');
/**
 * Gives a function, as it takes the place of the host's `readiness` method, which is called anew
 * at each check.
 */
const checkedAs = (state: AgentReadiness['state']) => () => ({ state, message: LOCKED });

test('after an outage or private mode the agents come by themselves, and the form keeps what was typed', async () => {
  const { host } = workspaceHost();
  // A shallow copy holds the original methods, so assigning it back undoes whichever one a case
  // has replaced.
  const usual = { ...host };
  const { page, show, push, view, statuses, button, field } = await openPanels(host, { clock: START });
  // The folder can be locked by what readiness answers, which shows the answer's own message, or
  // by a call that fails, which shows the general offline text.
  const troubles: [Partial<typeof host>, string][] = [
    [{ readiness: checkedAs('server-unavailable') }, LOCKED],
    [{ readiness: checkedAs('private-mode') }, LOCKED],
    [{ workspaces: offline }, OFFLINE_TEXT],
    [{ preferences: offline }, OFFLINE_TEXT],
    [{ localAgents: offline }, OFFLINE_TEXT],
  ];
  for (const [trouble, text] of troubles) {
    Object.assign(host, trouble);
    await push('onNativeSessionInvalidated');
    await show('nativeAgents');
    await expect.poll(statuses).toEqual([text]);
    // Agents that could not be read must not pass for an empty roster.
    expect(await view.textContent()).not.toContain('Create your first agent');
    await button('Add agent').click();
    await field('Agent name').fill('Half made');

    Object.assign(host, usual);
    // Five seconds is the first pause before a check, so a single check has to bring the agents
    // back.
    await page.clock.runFor(5_000);
    await button('Open Builder tasks').and(page.locator(':enabled')).waitFor();
    // The check runs while the form is open and must neither empty it nor leave the trouble's
    // message behind.
    expect([await field('Agent name').inputValue(), await statuses()]).toEqual(['Half made', []]);
  }
});

test('private mode that is turned off in this window leaves the agents at once', async () => {
  const { host } = workspaceHost();
  const { readiness } = host;
  const { answers, show, page, button } = await openPanels(host, { clock: START });
  answers.getPrivateMode = () => ({ ...normalMode, until: 'infinity', level: 'private' });
  host.readiness = checkedAs('private-mode');
  await page.getByRole('radio', { name: 'Private' }).click();
  await show('nativeAgents');
  await page.getByText(LOCKED).first().waitFor();

  // Both answers are changed before the click, because the check follows at once. The clock is not
  // moved here, so no timed check can be what brings the agents back.
  answers.getPrivateMode = () => normalMode;
  host.readiness = readiness!;
  await button('Turn off for default account').click();
  await button('Open Builder tasks').and(page.locator(':enabled')).waitFor();
});

test('read-only mode is named beside the project until another is chosen, in this window or elsewhere', async () => {
  const { host } = workspaceHost();
  const ready = host.readiness!;
  const { answers, show, page, statuses, button } = await openPanels(host, { clock: START });
  const chooseElsewhere = async (level: PrivateModeLevel, readiness: typeof ready) => {
    answers.getPrivateMode = () => ({ ...normalMode, until: 'infinity', level });
    host.readiness = readiness;
    // On focus the window reads the mode again, which is how it learns of a choice made elsewhere.
    await page.evaluate(() => void window.dispatchEvent(new Event('focus')));
  };
  // Adds the context to the usual answer. `ready` was taken before `host.readiness` is replaced,
  // so this does not call itself.
  const readOnly: typeof ready = async (cwd) => ({
    ...(await ready(cwd)),
    context: { currentAccountName: 'Robin', capturePolicy: 'read_only', captureAccountNames: ['Robin'] },
  });
  await chooseElsewhere('read_only', readOnly);
  await show('nativeAgents');
  const named = page.getByText('Read-only mode: Robin').first();
  await named.waitFor();

  await chooseElsewhere('private', checkedAs('private-mode'));
  await expect.poll(statuses).toEqual([LOCKED]);
  await chooseElsewhere('read_only', readOnly);
  await named.waitFor();

  answers.getPrivateMode = () => normalMode;
  host.readiness = ready;
  await button('Turn off for default account').click();
  await named.waitFor({ state: 'hidden' });
});

test('a long outage is asked about ever less often, once at a time, and only where something is locked', async () => {
  // A task at work gives the sidebar its link, which keeps the checks going on screens other than
  // the roster.
  const working = { ...builder, activeTasks: [{ runId: idOf(100), state: 'running' as const, label: 'Tidy' }] };
  const { host, agents, show, pass, page, button, taskBox, openTasks, callsOf } = await openAgents(
    workspaceHost([working]),
  );
  const checks = () => callsOf('nativeAgent.readiness').length;
  const checksDuring = async (minutes: number) => {
    const before = checks();
    // Time passes in small steps because a pause begins only when the check before it has been
    // answered. One long run would leave no room for the answers in between.
    for (let seconds = 0; seconds < minutes * 60; seconds += 5) await pass(5_000);
    return checks() - before;
  };
  await openTasks(working);
  await taskBox.fill('Half a thought');
  const { readiness } = host;
  host.readiness = checkedAs('server-unavailable');
  await button('← Agents').click();
  await page.getByText(LOCKED).first().waitFor();
  // Pauses of 5, 10, 20 and 40 seconds end at 5, 15, 35 and 75 seconds. The next one, of 60, would
  // end at 135, after the two minutes.
  expect(await checksDuring(2)).toBe(4);
  // The pause now stays at 60 seconds, so checks fall at 135, 195, 255, 315 and 375 seconds,
  // within the 420 that have passed.
  expect(await checksDuring(5)).toBe(5);

  const late = Promise.withResolvers<AgentReadiness>();
  host.readiness = () => late.promise;
  // The check at 435 seconds gets no answer, and without one no further pause begins.
  expect(await checksDuring(5)).toBe(1);

  // The link to a working task is missed on every screen.
  await show('dashboard');
  host.readiness = readiness!;
  // The late answer still tells of the outage, so it takes one more check, after a full pause of
  // 60 seconds, to get the usual answer.
  late.resolve(checkedAs('server-unavailable')());
  await checksDuring(1);
  await page.getByText('1 task working').waitFor();
  agents.set(builder.id, { ...builder, ...idle });
  await checksDuring(1);
  await page.getByText('1 task working').waitFor({ state: 'detached' });

  await show('nativeAgents');
  await openTasks(builder);
  expect(await taskBox.inputValue()).toBe('Half a thought');
  host.readiness = checkedAs('private-mode');
  await button('← Agents').click();
  await page.getByText(LOCKED).first().waitFor();
  await show('dashboard');
  // With no task at work, the dashboard shows nothing that the lock takes away, so no check is
  // made although the folder is still locked.
  expect(await checksDuring(2)).toBe(0);
});
