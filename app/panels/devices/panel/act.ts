/** The one way in which the panel's actions run. */
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { askToConfirm, type Question } from '../../../windows/look/overlays/ask-to-confirm.tsx';
import { busy, cwd, panelStatus, shownProject } from './panel-state.ts';

type Work = (cwd: string) => Promise<unknown>;

export const note = panelStatus.say;

/** One at a time: a press meanwhile is ignored. What fails after its project was left is not told. */
export async function act(work: Work): Promise<void> {
  if (busy.value || !cwd.value) return;
  const isCurrent = shownProject.ask();
  busy.value = true;
  // An action that succeeds without a word must not stand under the failure of the one before.
  if (panelStatus.status.value?.tone === 'danger') panelStatus.clear();
  try {
    await work(cwd.value);
  } catch (failure) {
    if (isCurrent()) {
      panelStatus.fail(failure, 'Couldn’t complete this device action. Check your account and try again.');
    }
  } finally {
    if (isCurrent()) busy.value = false;
  }
}

/** Asks first. The dialog holds the page still, and hands the focus back before the controls are disabled. */
export async function actIfAgreed(question: Question, work: Work): Promise<void> {
  const isCurrent = shownProject.ask();
  if ((await askToConfirm(question)) && isCurrent()) await act(work);
}

/** Every request of an action goes through this: an answer about a project that was left ends the action. */
export async function call<Answer>(request: Promise<Answer>): Promise<Answer> {
  const isCurrent = shownProject.ask();
  const answer = await request;
  if (!isCurrent()) throw new Failure(UNEXPLAINED, 'The project changed.');
  return answer;
}
