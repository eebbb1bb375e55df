/*
 * Shows the state of the sync: a notice about the mode, and a card with the last pass and its
 * faults. Both draw ready-made models, and only the notice has a control, which asks for a
 * refresh.
 */
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { Card } from '../../../windows/look/layout/Card.tsx';
import { Group } from '../../../windows/look/layout/Group.tsx';
import { ferylHandlers } from '../actions.ts';
import type { ModeModel, SyncModel } from '../models/sync.ts';
import { ActionButton, Faults } from './parts.tsx';

/**
 * With retry the notice becomes a warning with a button; otherwise it is plain information.
 */
export function ModeCard({ title, text, retry }: NonNullable<ModeModel['notice']>) {
  return (
    <Group title={title}>
      <Banner
        tone={retry ? 'warn' : 'info'}
        actions={retry && <ActionButton onClick={ferylHandlers.retry}>Try again</ActionButton>}
      >
        {text}
      </Banner>
    </Group>
  );
}

export function SyncCard({ sync }: { sync: SyncModel }) {
  const { lastLine, writesLine, blockedLine, deliveryError, errors } = sync;
  // The Set drops repeated texts: a deliveryError "A" with errors "A" and "B" shows A and B.
  return (
    <Group title="Sync">
      <Card class="stack">
        <div class="spread">
          <p>{lastLine}</p>
          {writesLine && <p class="muted">{writesLine}</p>}
        </div>
        {blockedLine && <Banner tone="warn">{blockedLine}</Banner>}
        <Faults texts={[...new Set(deliveryError ? [deliveryError, ...errors] : errors)]} />
      </Card>
    </Group>
  );
}
