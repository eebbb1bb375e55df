import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import type { StatusPlace } from './status-lines.ts';
import './folder.css';

/** It is in the page even while empty, as a screen reader tells only of changes to what was there. */
export function StatusLine({ place }: { place: StatusPlace }) {
  const status = place.status.value;
  return (
    <div class="status-line" role="status">
      {status && <Banner tone={status.tone}>{status.text}</Banner>}
    </div>
  );
}
