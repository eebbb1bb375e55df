/*
 * Lays out the Memory screen from one computed view and starts the actions behind its buttons.
 * Each part reads the signals it needs, so a load, an action or a pushed state redraws it without
 * any state being kept here. The summary, load error and drift notice stand outside the check for
 * a view, because they also matter before a first load has succeeded. The rows below them appear
 * according to which texts the view model has filled in.
 */
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { IconTile } from '../../windows/look/art/IconTile.tsx';
import { Button, IconButton } from '../../windows/look/controls/Button.tsx';
import { StatusDot } from '../../windows/look/feedback/Badge.tsx';
import { ErrorLine } from '../../windows/look/feedback/ErrorLine.tsx';
import { Spinner } from '../../windows/look/feedback/Progress.tsx';
import { Heading } from '../../windows/look/layout/Heading.tsx';
import { List, Row } from '../../windows/look/layout/List.tsx';
import { showView } from '../frame/navigation.ts';
import { Notice } from '../frame/notices/Notice.tsx';
import { memoryState } from '../frame/page-state.ts';
import { ferylStore, modeModel } from '../memory-sync/sync-state.ts';
import { ActionButton } from './ActionButton.tsx';
import { actionErrors, runningAction, takeOver, turnBackOn, turnOff } from './actions.ts';
import { dismissDrift, isLoading, loadErrors, loadMemory, memoryView, shownDriftBanner } from './load-memory.ts';
import { MemoryDetails } from './MemoryDetails.tsx';
import type { MemoryView } from './memory-view.ts';
import './memory.css';

export function MemoryScreen() {
  // Null until a first load succeeds. Refresh stays in the heading even then, so a failed first
  // load can be tried again.
  const view = memoryView.value;
  const refresh = (
    <Button icon="refresh" busy={isLoading.value} onClick={loadMemory}>
      Refresh
    </Button>
  );
  return (
    <>
      <Heading
        subtitle="Choose who manages memory. Detailed local inventory stays out of the way until you need it."
        actions={refresh}
      >
        Memory
      </Heading>
      <div class="memory-choices stack">
        <Summary />
        <ErrorLine place={loadErrors} />
        <DriftBanner />
        {view && (
          <List>
            {view.showTokensSaved && (
              <Row lead={<IconTile name="spark" />} title="Tokens saved" detail={view.tokensSavedLine ?? '—'} />
            )}
            {view.ferylNotice && <EditionRow notice={view.ferylNotice} />}
            {(view.takeoverOffer || actionErrors.text.value) && <TakeoverRow view={view} />}
            <SwitchRow view={view} />
          </List>
        )}
      </div>
      {view && <MemoryDetails view={view} />}
    </>
  );
}

/** One line whatever it says, so that nothing below it moves, and a screen reader hears how an action ended. */
function Summary() {
  // Only the takeover has words of its own here. A restore or a switch leaves the line as it is
  // and shows as busy buttons instead.
  const moving = runningAction.value === 'takeover' && 'Moving memory into Vextal…';
  // The takeover comes before loading, so a refresh in the middle of one doesn't hide what is
  // being moved. Once both are over this is false, and the status line returns with a dot that
  // warns if there is drift.
  const waitingFor = moving || (isLoading.value && 'Checking agent memory…');
  const statusLine = memoryView.value?.statusLine;
  return (
    <p class="memory-summary" role="status">
      {waitingFor && <Spinner />}
      {waitingFor ||
        (statusLine && <StatusDot tone={memoryState.value?.drift ? 'warn' : 'ok'}>{statusLine}</StatusDot>)}
    </p>
  );
}

function DriftBanner() {
  const title = shownDriftBanner.value;
  // Covers both the absence of drift and a dismissed one, as well as the time before the first
  // load.
  if (!title) return null;
  const dismiss = <IconButton icon="close" size="small" label="Dismiss memory notice" onClick={dismissDrift} />;
  return <Notice tone="warn" role="status" title={title} actions={dismiss} />;
}

function EditionRow({ notice }: { notice: string }) {
  const isOffered = modeModel.value.visible;
  // Without a folder the row tells that the setup is missing, in place of the usual notice.
  // Whether the button appears is a separate question, answered by the mode model.
  const lacksFolder = ferylStore.view.value?.mode === 'not_configured';
  return (
    <Row
      lead={<IconTile name="sync" />}
      title="Vextal Feryl"
      detail={lacksFolder ? memoryFailures.notSetUp : notice}
      actions={isOffered && <Button onClick={() => showView('feryl')}>Open Vextal Feryl</Button>}
    />
  );
}

/**
 * The row can outlive its offer: it is also drawn while an action error has text. The title and
 * the error then stand alone, without detail or button. The switch reports to the same error
 * place, so its failures appear here too.
 */
function TakeoverRow({ view }: { view: MemoryView }) {
  // When signed out the offer holds a request to sign in, so the button is shown but disabled.
  const button = (
    <ActionButton kind="primary" disabled={!view.takeoverEnabled} onClick={() => takeOver(view)}>
      {view.takeoverButton}
    </ActionButton>
  );
  return (
    <Row
      lead={<IconTile name="memory" />}
      title={view.takeoverTitle}
      detail={view.takeoverOffer}
      actions={view.takeoverOffer && button}
    >
      <ErrorLine place={actionErrors} plain class="memory-problem" />
    </Row>
  );
}

/** One row and one button for both ways, so that the focus stays where it was. */
function SwitchRow({ view }: { view: MemoryView }) {
  // At most one of the two is set, as the first needs managed memory and the second needs the
  // opposite. Both are absent when archives exist under managed memory, where restoring is the way
  // back, and in the Feryl edition unless memory is managed without archives.
  const { enableOnlyOffer, disableOnlyOffer } = view;
  if (!enableOnlyOffer && !disableOnlyOffer) return null;
  return (
    <Row
      lead={<IconTile name="power" />}
      title={enableOnlyOffer ? 'Native auto-memory is off' : 'Just turn it off'}
      detail={enableOnlyOffer ?? disableOnlyOffer}
      actions={
        <ActionButton onClick={enableOnlyOffer ? turnBackOn : () => turnOff(view)}>
          {enableOnlyOffer ? 'Turn native memory back on' : 'Turn native memory off'}
        </ActionButton>
      }
    />
  );
}
