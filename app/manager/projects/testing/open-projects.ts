/*
 * Opens the manager window for a test, moves to Projects, and returns the window's helpers along
 * with some for this screen.
 */
import type { ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import type { PageAnswers, PageOptions } from '../../../windows/testing/show-page.ts';
import { openWindow } from '../../testing/open-window.ts';

/** The Projects screen on this catalog, once it has loaded. */
export async function openProjects(
  catalog: ProjectCatalog,
  answers: PageAnswers<'manager'> = {},
  options?: PageOptions,
) {
  // A test's own getProjectCatalog comes later in the spread and replaces the default.
  const shown = await openWindow({ getProjectCatalog: () => catalog, ...answers }, options);
  const { page } = shown;
  await shown.button('Projects').click();
  // The summary line serves as the sign that the catalog has arrived.
  await page.getByText(/ across \d+ linked/).waitFor();
  return {
    ...shown,
    unfold: (name: string) => page.getByRole('heading', { level: 2, name }).getByRole('button').click(),
    answerQuestion: (name: string) => page.getByRole('alertdialog').getByRole('button', { name, exact: true }).click(),
    cards: () => page.getByRole('article').locator('> div > div > div > strong').allTextContents(),
  };
}
