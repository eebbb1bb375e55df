/*
 * Opens real boxes in a driven browser and answers them as a person would, by key, click or
 * closing. Each test compares the index that `ask` resolves to with the button's place in the
 * question, or expects a rejection when the box's page dies.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { MessageBoxQuestion } from '../desktop-platform.ts';
import { drivenDesktop } from '../testing/driven-desktop.ts';
import { openSample } from '../testing/sample-desktop.ts';

/**
 * The message holds markup to show that it is not rendered, and three buttons tell the middle one
 * from both ends.
 */
const question: MessageBoxQuestion = {
  type: 'warning',
  title: 'A title',
  message: 'Use <b>this</b>?',
  detail: 'One.\n\nTwo.',
  buttons: ['No', 'Later', 'Yes'],
};

test('a box shows its texts as plain text and answers with the button chosen, or cancels when dismissed', async () => {
  const { desktop, driver } = drivenDesktop();
  const owner = await openSample(desktop, 'one.html');
  const chosen = desktop.dialogs.ask(owner, question);
  expect(await driver.answer('Yes')).toContain('Use <b>this</b>?\n\nOne.\n\nTwo.');
  expect(await chosen).toBe(2);

  // Each way gets a new box with the focus on the first button. Escape answers 0 even after the
  // focus has moved to 1. Destroying the owner comes last, since the other ways need it.
  const ways: [act: (box: Page) => unknown, answer: number][] = [
    [(box) => box.keyboard.press('Enter'), 0],
    [(box) => box.keyboard.press('ArrowRight').then(() => box.keyboard.press('Enter')), 1],
    [(box) => box.keyboard.press('ArrowRight').then(() => box.keyboard.press('Escape')), 0],
    [(box) => box.close({ runBeforeUnload: true }), 0],
    [() => owner.destroy(), 0],
  ];
  for (const [act, answer] of ways) {
    const asked = desktop.dialogs.ask(owner, question);
    const box = await driver.page('message-box.html');
    // The buttons exist only once the page has received the question; an earlier key would be
    // lost.
    await box.getByRole('button', { name: 'Later' }).waitFor();
    // The wait for `close` starts before the act, and the act itself may fail when the box
    // vanishes under it.
    await Promise.allSettled([box.waitForEvent('close'), act(box)]);
    expect(await asked).toBe(answer);
  }
});

test('no click answers before the question can have been read, such as the second half of a double click', async () => {
  const { desktop, driver } = drivenDesktop();
  const owner = await openSample(desktop, 'one.html');
  // Installed before the box opens, so that the box's own timers run on this clock.
  const { clock } = (await driver.page('one.html')).context();
  await clock.install({ time: 0 });
  await clock.pauseAt(1000);
  const chosen = desktop.dialogs.ask(owner, question);
  const box = await driver.page('message-box.html');
  await box.locator('.fitted').waitFor();
  // `force` skips Playwright's wait for a button that can take the click, so this one lands too
  // early.
  await box.getByRole('button', { name: 'Yes' }).click({ force: true });
  // More than the 500 ms after which the page turns readable.
  await clock.runFor(1000);
  await Promise.allSettled([box.waitForEvent('close'), box.getByRole('button', { name: 'Later' }).click()]);
  expect(await chosen).toBe(1);
});

test('a long text scrolls above the buttons, and a box whose page dies fails rather than answers', async () => {
  const { desktop, driver } = drivenDesktop();
  // The expectation is attached before the crash, so that the rejection is never unhandled.
  const failed = expect(
    desktop.dialogs.ask(undefined, { ...question, detail: 'line\n'.repeat(300) }),
  ).rejects.toThrow();
  const box = await driver.page('message-box.html');
  const button = await box.getByRole('button', { name: 'Yes' }).boundingBox();
  expect(button!.y + button!.height).toBeLessThan(await box.evaluate(() => innerHeight));

  (await box.context().newCDPSession(box)).send('Page.crash').catch(() => {});
  await failed;
});
