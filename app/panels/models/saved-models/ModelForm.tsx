/*
 * Shows the model form for as long as `formOpening` holds an opening, and moves the focus in and
 * out with it. Submitting runs `saveModel`, which closes the form when it succeeds; Cancel closes
 * it directly.
 */
import { useEffect, useId, useLayoutEffect, useRef } from 'preact/hooks';
import { focusHeading } from '../../../manager/frame/navigation.ts';
import { submitTo } from '../../../windows/kit/submit-to.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { ErrorLine } from '../../../windows/look/feedback/ErrorLine.tsx';
import { ConnectionFields } from '../connections/ConnectionFields.tsx';
import { ready } from '../folder/folder-state.ts';
import { approvedConnection } from '../form/form-draft.ts';
import { closeForm, draft, formOpening, modelErrors } from '../form/form-state.ts';
import { ModelFields } from './ModelFields.tsx';
import { saveModel } from './save-model.ts';
import './model-form.css';

export function ModelForm() {
  const titleId = useId();
  // Has to come before the early return: the render that removes the form must still run the hook,
  // which then gives the focus back.
  const form = useFormFocus(formOpening.value);
  if (!formOpening.value) return null;
  // Until the folder is ready the fieldset disables everything in it, Cancel included. Save steps
  // back to a secondary button while the details are open and unapproved, as the review comes
  // first.
  return (
    <form ref={form} class="card model-form" aria-labelledby={titleId} onSubmit={submitTo(saveModel.run)}>
      <h2 id={titleId} tabIndex={-1}>
        Model connection
      </h2>
      <fieldset class="stack" disabled={!ready.value}>
        <ConnectionFields />
        <hr />
        <ModelFields />
        <ErrorLine place={modelErrors} />
        <hr />
        <div class="cluster">
          <Button
            type="submit"
            kind={draft.value.detailsOpen && !approvedConnection(draft.value) ? 'secondary' : 'primary'}
            busy={saveModel.busy.value}
          >
            Save model
          </Button>
          <Button onClick={closeForm}>Cancel</Button>
        </div>
      </fieldset>
    </form>
  );
}

/** Takes eyes and keyboard to the form when it opens, and back to the button that opened it when it closes. */
function useFormFocus(opening: object | null) {
  const form = useRef<HTMLFormElement>(null);
  const opener = useRef<HTMLElement | null>(null);
  // After the frame, which starts every view at its top.
  useEffect(() => {
    if (!form.current) return;
    // Noted before the heading takes the focus; afterwards it would be the heading itself.
    opener.current = document.activeElement as HTMLElement;
    // Doesn't scroll, so that the call below makes the only movement.
    form.current.querySelector('h2')?.focus({ preventScroll: true });
    const behavior = matchMedia('(prefers-reduced-motion)').matches ? 'instant' : 'smooth';
    form.current.scrollIntoView({ block: 'nearest', behavior });
  }, [opening]);
  useLayoutEffect(() => {
    // Removing the focused element leaves the focus on the body. If it is anywhere else, the user
    // has moved on and keeps it.
    if (opening || !opener.current || document.activeElement !== document.body) return;
    opener.current.focus();
    // An opener that is gone or disabled doesn't take the focus, so the heading gets it.
    if (document.activeElement === document.body) focusHeading();
  }, [opening]);
  return form;
}
