/*
 * Draws the numbered list of steps beside the views, with a line on saving beneath it. The window
 * passes in the current number, and everything before it counts as done; the shared `Setup` then
 * tells which of those steps were passed with nothing set up.
 */
import { Brand } from '../../look/art/Brand.tsx';
import { Spinner } from '../../look/feedback/Progress.tsx';
import { useSetup } from './use-setup.ts';
import './step-rail.css';

/**
 * The order gives the steps their numbers. The keys must match `progress.shownStep`, by which the
 * window finds the current step, and the keys of `useStepsPutOff`.
 */
export const STEPS = [
  { key: 'account', title: 'Account', hint: 'Your account' },
  { key: 'agents', title: 'Connect agents', hint: 'Work where you work' },
  { key: 'projects', title: 'Link a project', hint: 'Optional, always' },
  { key: 'review', title: 'Review setup', hint: 'Know what’s ready' },
];

/** @param current the number of the step that is shown; 0 while there is none */
export function StepRail({ current }: { current: number }) {
  const putOff = useStepsPutOff();
  return (
    <aside class="step-rail">
      <Brand />
      <p class="eyebrow" id="step-rail-title">
        GET STARTED
      </p>
      <ol aria-labelledby="step-rail-title">
        {STEPS.map(({ key, title, hint }, index) => {
          const number = index + 1;
          // With `current` 3, steps 1 and 2 are done, 3 is current and 4 lies ahead. With 0, no
          // step is done or current.
          const done = number < current;
          // Steps without an entry in `putOff`, such as `account`, give undefined and keep their
          // hint.
          const later = done && putOff[key];
          return (
            <li
              key={key}
              aria-current={number === current ? 'step' : undefined}
              data-done={done || undefined}
              data-later={later || undefined}
            >
              <span class="step-number">{done ? '✓' : number}</span>
              <span class="step-title">{title}</span>
              <span class="caption">{later ? 'Set up later' : hint}</span>
            </li>
          );
        })}
      </ol>
      <SaveStatus />
    </aside>
  );
}

/** A step can be left behind with nothing connected or linked, and its tick alone would claim otherwise. */
function useStepsPutOff(): Record<string, boolean> {
  const { inventory, progress } = useSetup();
  return {
    agents: inventory.ready && !inventory.agents.some((agent) => agent.vextalInstalled),
    projects: progress.state.value?.projectDeferred === true,
  };
}

function SaveStatus() {
  const { busy, progress } = useSetup();
  // Without saved progress nothing can be claimed as saved, so a neutral line stands in.
  const atRest = progress.state.value ? 'Progress saved on this device' : 'Your setup, at your pace';
  return (
    <p class="save-status caption" role="status">
      {busy.value ? 'Saving your progress…' : atRest}
      {busy.value && <Spinner />}
    </p>
  );
}
