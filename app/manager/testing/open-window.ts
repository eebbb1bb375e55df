import { join } from 'node:path';
import { openPage } from '../../windows/testing/open-page.ts';
import type { PageAnswers, PageOptions } from '../../windows/testing/show-page.ts';
import { usualAnswers } from './usual-answers.ts';

/** The option that opens the window with bare stand-ins for its larger views. */
export const EVERY_VIEW: PageOptions = { file: join(import.meta.dirname, 'every-view.html') };

/** Opens the manager page on the usual answers, apart from those given. */
export async function openWindow(answers: PageAnswers<'manager'> = {}, options: PageOptions = {}) {
  const shown = await openPage('manager', { ...usualAnswers(), ...answers }, options);
  const { page } = shown;
  const heading = page.getByRole('heading', { level: 1 });
  return {
    ...shown,
    heading,
    title: () => heading.textContent(),
    button: (name: string) => page.getByRole('button', { name, exact: true }),
    alerts: () => page.getByRole('alert').allTextContents(),
    show: (view: string) => shown.push('onNavigate', view),
    signal: (event: 'focus' | 'blur') => page.evaluate((name) => void dispatchEvent(new Event(name)), event),
  };
}
