/*
 * Shows a reminder while setup is known to be unfinished. Its state is loaded at startup, on a
 * setup change and whenever the window regains focus. The button resumes setup, and a failure
 * appears inside the reminder itself.
 */
import { action } from '../../../windows/kit/action.ts';
import { errorPlace } from '../../../windows/kit/error-place.ts';
import { Scope } from '../../../windows/kit/scope.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { ErrorLine } from '../../../windows/look/feedback/ErrorLine.tsx';
import { bridge } from '../bridge.ts';
import { setupState } from '../page-state.ts';
import type { Section } from '../section.ts';
import { Notice } from './Notice.tsx';

const loads = new Scope();
const errors = errorPlace();
const resume = action(() => bridge.resumeSetup(), errors);

/** Leads back to a first-run setup that was left unfinished. */
export const setupReminder: Section = {
  Notice: SetupReminder,
  load: loadSetupProgress,
  start() {
    bridge.onSetupChanged(loadSetupProgress);
    window.addEventListener('focus', loadSetupProgress);
  },
};

export function forgetSetupProgress(): void {
  // Ending the load as well keeps a late answer from bringing back what is cleared here.
  loads.end();
  setupState.value = null;
}

async function loadSetupProgress(): Promise<void> {
  const isCurrent = loads.next();
  // A check that failed is no sign of an unfinished setup.
  const progress = await bridge.getSetupProgress().catch(() => null);
  // Checks can overlap, for instance when focus and a change come together; only the current one
  // may write.
  if (isCurrent()) setupState.value = progress;
}

function SetupReminder() {
  // Null covers a check that hasn't answered, one that failed and a forgotten state.
  if (!setupState.value || setupState.value.step === 'complete') return null;
  const button = (
    <Button kind="primary" size="small" busy={resume.busy.value} onClick={resume.run}>
      Continue setup
    </Button>
  );
  return (
    <Notice tone="accent" title="Continue setting up Tarrowind" actions={button}>
      <ErrorLine place={errors} plain />
    </Notice>
  );
}
