/*
 * Draws the whole setup window from one `Setup` object, which it passes down through context so
 * that the rail, the views and their buttons share the same state. The outer component works out
 * the step number for the rail and the top line, while the inner one picks the view. Both follow
 * the signals they read, so a change of state is enough to move the window on.
 */
import { STEPS, StepRail } from './frame/StepRail.tsx';
import { SetupContext, useSetup } from './frame/use-setup.ts';
import type { Setup } from './state/setup.ts';
import { AgentsView } from './views/AgentsView.tsx';
import { LoadFailureView, LoadingView } from './views/LoadingView.tsx';
import { PlanView } from './views/PlanView.tsx';
import { ProjectsView } from './views/ProjectsView.tsx';
import { ReviewView } from './views/ReviewView.tsx';
import './setup.css';

export function SetupWindow({ setup }: { setup: Setup }) {
  const step = setup.loading.value ? undefined : setup.progress.shownStep;
  // An undefined step is not found, and -1 + 1 gives the 0 that the rail takes for "no step";
  // `agents`, at index 1, gives 2.
  const number = STEPS.findIndex(({ key }) => key === step) + 1;
  return (
    <SetupContext.Provider value={setup}>
      <div class="setup">
        <StepRail current={number} />
        <main>
          <p class="setup-top-line eyebrow">
            <span>TARROWIND SETUP</span>
            <span>{step ? `Step ${number} of ${STEPS.length}` : 'Getting ready'}</span>
          </p>
          <CurrentView />
        </main>
      </div>
    </SetupContext.Provider>
  );
}

function CurrentView() {
  const { loading, progress, installer } = useSetup();
  const saved = progress.state.value;
  const attempt = installer.attempt.value;
  // The order matters: progress is also absent while loading, which must not look like a failure,
  // and an open attempt covers whichever step lies beneath it.
  if (loading.value) return <LoadingView />;
  if (!saved) return <LoadFailureView />;
  if (attempt) return <PlanView attempt={attempt} />;
  if (progress.shownStep === 'agents') return <AgentsView />;
  return progress.shownStep === 'projects' ? <ProjectsView saved={saved} /> : <ReviewView saved={saved} />;
}
