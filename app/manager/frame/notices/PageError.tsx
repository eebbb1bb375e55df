import { IconButton } from '../../../windows/look/controls/Button.tsx';
import { pageErrors } from '../page-state.ts';
import { Notice } from './Notice.tsx';

/** Floats at the foot of the window, so that it is in sight however far the view is scrolled. */
export function PageError() {
  const text = pageErrors.text.value;
  if (!text) return null;
  const dismiss = <IconButton icon="close" size="small" label="Dismiss" onClick={pageErrors.clear} />;
  return (
    <Notice class="page-error" tone="danger" role="alert" actions={dismiss}>
      {text}
    </Notice>
  );
}
