/*
 * Lays out the connections screen from signals kept elsewhere. The inventory state picks between a
 * spinner, the list and the error, while the latest statuses feed the summary, the cards and the
 * button that updates all. Cards are drawn only in the state `ready`, so a reload takes them off
 * the page together with any focus inside. For that reason `noteFocus` hears of each focus in this
 * area, and `recoverFocus` runs once the screen is at rest again.
 */
import { useEffect } from 'preact/hooks';
import { Button } from '../../windows/look/controls/Button.tsx';
import { StatusDot } from '../../windows/look/feedback/Badge.tsx';
import { ErrorLine } from '../../windows/look/feedback/ErrorLine.tsx';
import { Spinner } from '../../windows/look/feedback/Progress.tsx';
import { Heading } from '../../windows/look/layout/Heading.tsx';
import { List } from '../../windows/look/layout/List.tsx';
import { integrationInventoryState, latestIntegrationStatuses } from '../frame/page-state.ts';
import { StartAtLoginNotice } from '../settings/StartAtLoginNotice.tsx';
import { UpdateNote } from '../updates/UpdateNote.tsx';
import { checkForUpdates } from './actions.ts';
import { ActivityBanner } from './activity/ActivityBanner.tsx';
import { AgentCard } from './card/AgentCard.tsx';
import { noteFocus, recoverFocus } from './card/card-focus.ts';
import { connectionErrors, reloadScreen } from './inventory.ts';
import { planDialog } from './plan/dialog-state.ts';
import { openUpdateAll } from './plan/update-all.ts';
import { batchUpdateHosts, summaryLine } from './summary.ts';
import './connections.css';

export function Connections() {
  const state = integrationInventoryState.value;
  const agents = latestIntegrationStatuses.value;
  const summary = summaryLine(agents);
  // An open plan dialog counts as unrest, so focus isn't pulled out of it when a load ends behind
  // it. A failed load counts as rest.
  const isAtRest = state !== 'loading' && !planDialog.value;
  // Depends on the boolean alone, so it runs after the first drawing and when rest begins or ends,
  // not at each new status. As an effect it runs after drawing, when the cards are back on the
  // page.
  useEffect(() => {
    if (isAtRest) recoverFocus();
  }, [isAtRest]);

  // The summary paragraph stays in place from `loading` to `ready`, so that a screen reader hears
  // its text change. On an error it is hidden and the error line speaks instead.
  return (
    <>
      <Heading subtitle="Connect Vextal to the coding apps on this computer." actions={<TopActions />}>
        Connections
      </Heading>
      <div class="connections stack" onFocusIn={noteFocus} aria-busy={state === 'loading'}>
        <p role="status" class="connections-summary" hidden={state === 'error'}>
          {state === 'ready' && <StatusDot tone={summary.tone}>{summary.label}</StatusDot>}
          {state === 'loading' && (
            <>
              <Spinner /> Checking this machine…
            </>
          )}
        </p>
        <UpdateNote />
        <StartAtLoginNotice />
        <ActivityBanner />
        <ErrorLine place={connectionErrors} class="connections-error" />
        {state === 'ready' && (
          <List label="Coding agents">
            {agents.map((agent) => (
              <AgentCard key={agent.hostId} agent={agent} />
            ))}
          </List>
        )}
      </div>
    </>
  );
}

/**
 * The two busy signs are separate: checking for updates has its own, while Refresh follows the
 * inventory state and so also turns busy when something else reloads the list.
 */
function TopActions() {
  const isLoading = integrationInventoryState.value === 'loading';
  const isChecking = checkForUpdates.busy.value;
  // Statuses may be left from an earlier load, so they count only in the state `ready`. The batch
  // button needs at least two outdated agents: three give "Update all (3)", one gives no button.
  const outdated = integrationInventoryState.value === 'ready' ? batchUpdateHosts(latestIntegrationStatuses.value) : [];
  return (
    <>
      {outdated.length > 1 && (
        <Button kind="primary" onClick={() => openUpdateAll(outdated)}>
          Update all ({outdated.length})
        </Button>
      )}
      <Button
        class="connections-check"
        title="Check Tarrowind and installed agent plugins for updates"
        busy={isChecking}
        onClick={checkForUpdates.run}
      >
        {isChecking ? 'Checking…' : 'Check for updates'}
      </Button>
      <Button icon="refresh" busy={isLoading} onClick={reloadScreen}>
        Refresh
      </Button>
    </>
  );
}
