/*
 * Draws the view held in the planDialog signal as a modal dialog, and nothing while the signal is
 * undefined. The components keep no state: a button calls a callback from the view, that callback
 * puts another view into the signal, and the dialog is drawn again from it. Which members the view
 * has decides which buttons, texts and progress appear. startPlanDialog mounts this and listens
 * for focus, and each call would add another copy.
 */
import { render } from 'preact';
import { useEffect } from 'preact/hooks';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { Dialog } from '../../../windows/look/overlays/Dialog.tsx';
import { showView } from '../../frame/navigation.ts';
import { AttentionPath } from '../card/AttentionPath.tsx';
import { closeDialog, type PlanDialogView, planDialog } from './dialog-state.ts';
import './plan-dialog.css';

/** It stands outside the view: a modal dialog in a view that the tray has hidden would lock the window. */
export function startPlanDialog(): void {
  // The signal is read inside the component, which subscribes it, so one render call is enough for
  // later views.
  const WhileOpen = () => (planDialog.value ? <PlanDialog view={planDialog.value} /> : null);
  render(<WhileOpen />, document.body.appendChild(document.createElement('div')));
  // The user may have repaired the runtime elsewhere.
  window.addEventListener('focus', () => planDialog.value?.runtime?.retry());
}

function PlanDialog({ view }: { view: PlanDialogView }) {
  const { title, copy, steps = [], note, error, attentionPath, apply, applying } = view;
  // An action without `run` means that work is under way; `applying` then tells a change being
  // made from a plan still being prepared.
  const isWorking = apply && !apply.run;
  useEffect(() => {
    // The button that was pressed may have gone with the state that it ended.
    if (document.activeElement === document.body) document.querySelector<HTMLElement>('dialog h2')?.focus();
  }, [view]);

  // Absent parts leave false, undefined or '' behind. Filtering them out lets the length tell
  // whether there is a body at all.
  const body = [
    steps.length > 0 && (
      <ol key="steps" class="dialog-steps">
        {steps.map((step) => (
          <li key={step}>{step}</li>
        ))}
      </ol>
    ),
    note && (
      <p key="note" class="caption">
        {note}
      </p>
    ),
    error && (
      <Banner key="error" tone="danger" role="alert">
        {error}
      </Banner>
    ),
    attentionPath && <AttentionPath key="attention" path={attentionPath} />,
  ].filter(Boolean);

  // While a change is applied there is no close handler, so Escape cannot abandon it. During
  // preparation closing stays possible.
  return (
    <Dialog
      title={title}
      description={copy || undefined}
      onClose={applying ? undefined : closeDialog}
      actions={<Buttons view={view} />}
      working={isWorking ? (applying ? 'Applying' : 'Preparing') : undefined}
    >
      {body.length > 0 && body}
    </Dialog>
  );
}

function Buttons({ view: { apply, applying, retry, runtime, help } }: { view: PlanDialogView }) {
  return (
    <>
      {help && (
        <Button kind="quiet" class="dialog-help" onClick={getHelp}>
          Get help
        </Button>
      )}
      <Button busy={applying === true} onClick={closeDialog}>
        {apply ? 'Cancel' : 'Close'}
      </Button>
      {runtime && (
        <Button kind="primary" onClick={runtime.repair}>
          Repair and retry
        </Button>
      )}
      {retry && (
        <Button kind="primary" onClick={retry.run}>
          {retry.label}
        </Button>
      )}
      {apply && (
        <Button kind={apply.dangerous ? 'dangerous' : 'primary'} busy={!apply.run} onClick={() => apply.run?.()}>
          {apply.label}
        </Button>
      )}
    </>
  );
}

/**
 * Closing comes first, since it discards held plans and the dialog would otherwise cover the help
 * view.
 */
function getHelp(): void {
  closeDialog();
  showView('help');
}
