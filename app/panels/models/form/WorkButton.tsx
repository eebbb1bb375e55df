import type { Action } from '../../../windows/kit/action.ts';
import { Button, type ButtonProps } from '../../../windows/look/controls/Button.tsx';
import { Spinner } from '../../../windows/look/feedback/Progress.tsx';
import './work-button.css';

/** A button for what may take seconds: a server's answer, or a dialog of the system. */
export function WorkButton({ work, children, ...rest }: ButtonProps & { work: Action }) {
  return (
    <Button {...rest} class="work-button" busy={work.busy.value} onClick={work.run}>
      <span>{children}</span>
      {work.busy.value && <Spinner />}
    </Button>
  );
}
