/** The opened agent's saved tasks, a page at a time. */
import { batch } from '@preact/signals';
import type { LocalTaskSummary } from '@tarrowind/shared/agent/views/agents.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { ready, root } from '../../models/folder/folder-state.ts';
import { openedAgent, selectedId } from '../workspace/workspace-state.ts';

const PAGE = 30;

/** Newest first. Null until the first page is there. */
export const history = openedAgent.state<readonly LocalTaskSummary[] | null>(() => null);

/** Null when no older task remains. */
export const historyCursor = openedAgent.state<string | null>(() => null);
export const historyLoading = openedAgent.state(() => false);
export const historyError = openedAgent.state(() => '');
export const taskSearch = openedAgent.state(() => '');

/** Never rejects. */
export async function loadHistory(page: 'first' | 'older' = 'first'): Promise<void> {
  const agentId = selectedId.value;
  // A call during another load returns at once and does not wait for that load.
  if (!ready.value || !agentId || historyLoading.value) return;
  const isOpen = openedAgent.ask();
  // False for the first page and null without a cursor. Either way no beforeRunId is sent, and the
  // answer replaces the list instead of being added to it.
  const beforeRunId = page === 'older' && historyCursor.value;
  historyLoading.value = true;
  try {
    const request = { cwd: root.value, agentId, limit: PAGE, ...(beforeRunId && { beforeRunId }) };
    const { tasks, nextCursor } = await bridge.nativeAgent.localHistory(request);
    // Another agent may have been opened during the wait. Its list and its loading flag must not
    // be touched, so this also skips the reset at the end.
    if (!isOpen()) return;
    batch(() => {
      history.value = beforeRunId ? [...(history.value ?? []), ...tasks] : tasks;
      historyCursor.value = nextCursor;
      historyError.value = '';
    });
  } catch (failure) {
    if (!isOpen()) return;
    // The tasks and the cursor stay as they were, so the same page can be asked for again.
    historyError.value = TarrowindCopy.error(failure, { fallback: 'Saved task history is unavailable. Try again.' });
  }
  historyLoading.value = false;
}
