/*
 * Shows the preview's status or its latest failure, one in place of the other, for both the card
 * and the setting.
 */
import { StatusDot } from '../../windows/look/feedback/Badge.tsx';
import { ErrorLine } from '../../windows/look/feedback/ErrorLine.tsx';
import { preview, previewFailure, previewStatus } from './preview.ts';
import './preview.css';

export function PreviewStatus() {
  // The status paragraph is drawn even when empty, so that a screen reader already knows the live
  // region when text enters it.
  const state = preview.value;
  return (
    <div class="preview-status">
      <p role="status">
        {state && !previewFailure.value && (
          <StatusDot tone={state.restartRequired ? 'warn' : state.active ? 'ok' : 'muted'}>
            {previewStatus(state)}
          </StatusDot>
        )}
      </p>
      <ErrorLine place={{ text: previewFailure }} plain />
    </div>
  );
}
