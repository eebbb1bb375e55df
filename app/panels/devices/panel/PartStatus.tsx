import { StatusDot } from '../../../windows/look/feedback/Badge.tsx';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import type { Status } from '../../models/folder/status-lines.ts';

/** How one part of the panel stands: quiet, unless it needs the user. It is there for a screen reader even while empty. */
export function PartStatus({ status }: { status: Status | null }) {
  const Line = status?.tone === 'warn' || status?.tone === 'danger' ? Banner : StatusDot;
  return (
    <div class="part-status" role="status">
      {status && <Line tone={status.tone}>{status.text}</Line>}
    </div>
  );
}
