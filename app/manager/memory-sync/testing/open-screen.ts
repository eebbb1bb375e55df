import type { FerylView } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { PageAnswers, PageOptions } from '../../../windows/testing/show-page.ts';
import { openWindow } from '../../testing/open-window.ts';

type Answers = NonNullable<PageAnswers<'manager'>['feryl']>;

/** The manager on its memory-sync screen. The shell answers with `shell.view`, which a test may replace as it goes. */
export async function openScreen(view: FerylView, answers: Answers = {}, options: PageOptions = {}) {
  const shell = { view };
  const feryl: Answers = {
    view: () => shell.view,
    listPlans: () => ({
      plans: view.lastReport?.plans ?? [],
      items: view.lastReport?.planItems ?? [],
      suggestions: [],
    }),
    listSkills: () => ({ skills: view.lastReport?.skills ?? [], locations: [] }),
    listSuppressions: () => [],
    listSuggestions: () => [],
    ...answers,
  };
  const window = await openWindow({ feryl }, options);
  await window.button('Vextal Feryl').click();
  const { page } = window;
  return {
    ...window,
    shell,
    feryl,
    cards: () => page.getByRole('heading', { level: 2 }).allTextContents(),
    /** A button of the innermost row that holds a text. */
    rowButton: (text: string, name: string) =>
      page.getByRole('listitem').filter({ hasText: text }).last().getByRole('button', { name, exact: true }),
  };
}
