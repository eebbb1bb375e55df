/*
 * Drives a gallery page in a browser and checks how the controls treat focus, values, dialogs and
 * double clicks. Each test opens the page anew, and the page's `output` gathers what the controls
 * asked for, joined by commas, so one comparison covers both the values and their order.
 */
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { expectFocusOn, openPage } from '../testing/open-page.ts';

/**
 * Names match exactly, so 'Later' does not find 'Later!'. `asked` reads the output afresh at each
 * call.
 */
async function openGallery() {
  const { page } = await openPage('manager', {}, { file: join(import.meta.dirname, 'testing/gallery.html') });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  return { page, button, asked: () => page.locator('output').textContent() };
}

test('words on a status dot stand level with those beside them', async () => {
  const { page } = await openGallery();
  const heights = ['On a dot', 'in a line'].map((words) =>
    page.getByText(words).evaluate((element) => {
      // A range measures the words themselves; the element's box could begin higher than they do.
      const range = document.createRange();
      range.selectNodeContents(element);
      return range.getBoundingClientRect().top;
    }),
  );
  const [onDot, beside] = await Promise.all(heights);
  expect(onDot).toBe(beside);
});

test('a control asks for a value but shows only the one that it is given', async () => {
  const { page, asked } = await openGallery();
  await page.getByRole('switch', { name: 'Off' }).click();
  await page.getByLabel('Account').selectOption('Team');
  await page.getByRole('radio', { name: 'Normal' }).click();
  await page.keyboard.press('ArrowRight');
  await expectFocusOn(page.getByRole('radio', { name: 'Private' }));
  // Neither the click on the segment already chosen nor the arrow has asked for anything.
  expect(await asked()).toBe('true,Team');
  await page.keyboard.press('Space');

  await expect.poll(asked).toBe('true,Team,private');
  expect(await page.getByRole('switch', { name: 'Off' }).isChecked()).toBe(false);
  expect(await page.getByLabel('Account').inputValue()).toBe('Personal');
  expect(await page.getByRole('radio', { checked: true }).textContent()).toBe('Normal');
});

test('a busy control holds the focus and does nothing', async () => {
  const { page, button, asked } = await openGallery();
  for (const control of [button('Refresh'), page.getByRole('switch', { name: 'On' })]) {
    await control.press('Enter');
    await expectFocusOn(control);
  }
  expect(await asked()).toBe('');
});

test('the question answers yes only by its own button, and gives the focus back', async () => {
  const { page, button, asked } = await openGallery();
  const ways = [() => page.keyboard.press('Escape'), () => button('Cancel').click(), () => button('Sign out').click()];
  for (const answer of ways) {
    await button('Ask').press('Enter');
    await expectFocusOn(page.getByRole('alertdialog', { name: 'Sign out on this computer?' }).getByRole('heading'));
    await answer();
    // The next round opens the dialog again, so the old one must be gone first.
    await page.locator('dialog').waitFor({ state: 'detached' });
    await expectFocusOn(button('Ask'));
  }
  // In the order of `ways`: Escape and Cancel answer false, and only the dialog's own button
  // answers true.
  expect(await asked()).toBe('false,false,true');
});

test('a dialog that must stay outlasts any number of Escapes', async () => {
  const { page, button } = await openGallery();
  await button('Work').click();
  await page.getByRole('dialog').waitFor();
  // Once is not enough: Chromium can close a dialog on a repeated Escape even if the first was
  // prevented.
  for (let press = 0; press < 3; press++) await page.keyboard.press('Escape');
  await button('Finish').click();
  await expectFocusOn(button('Work'));
});

test('a double click presses only what it began on, and that as long as it stays the same', async () => {
  const { page, button, asked } = await openGallery();
  // Sends only the second half of a double click, with a click count of 2, to a control that need
  // not be the one first clicked.
  async function secondClick(control: Locator) {
    await control.hover();
    for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 });
  }
  await button('Ask').click();
  await secondClick(button('Sign out'));
  // A fresh click counts again and gives the first 'true'. The switch stays off under the double
  // click, so both halves ask for 'true' as well.
  await button('Sign out').click();
  await page.getByRole('switch', { name: 'Off' }).dblclick();
  await expect.poll(asked).toBe('true,true,true');

  // One that submits its form, and has other words each time.
  await button('Later').evaluate((later: HTMLButtonElement) => {
    const form = document.createElement('form');
    later.replaceWith(form);
    form.append(later);
    later.type = 'submit';
    form.onsubmit = () => {
      later.textContent += '!';
      return false;
    };
  });
  // A click made by Enter has a count of 0, so each press goes through although the words have
  // just changed.
  for (const words of ['Later', 'Later!']) await button(words).press('Enter');
  await button('Later!!').click();
  await secondClick(button('Later!!!'));
  // The click before made it 'Later!!!', and the second half was swallowed. Had that counted, no
  // button of this name would be left to find.
  await button('Later!!!').click();
  await button('Later!!!!').waitFor();
});
