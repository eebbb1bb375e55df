/*
 * Lays out the memory sync screen from two sources: the raw view and flags in ferylStore, and
 * modeModel, which decides the texts and what may be shown. From these it derives a sync model
 * that feeds the heading button, the status line and the cards. User actions go out through
 * ferylHandlers, and failures come back through the store's two error places, one for loading and
 * one for actions.
 */
import type { FerylView } from '@tarrowind/shared/app-records/memory-sync.ts';
import { StatusDot } from '../../windows/look/feedback/Badge.tsx';
import { ErrorLine } from '../../windows/look/feedback/ErrorLine.tsx';
import { Heading } from '../../windows/look/layout/Heading.tsx';
import { useKeptFocus } from '../frame/kept-focus.ts';
import { ferylHandlers } from './actions.ts';
import { AgentsCard } from './cards/Agents.tsx';
import { OverCapCard, UsageCard } from './cards/Limits.tsx';
import { NoteForm } from './cards/NoteForm.tsx';
import { NotesCard } from './cards/Notes.tsx';
import { PlansCard } from './cards/Plans.tsx';
import { ActionButton } from './cards/parts.tsx';
import { AgentsMdCard, AgentsMdQuestion, SuggestionsCard } from './cards/Questions.tsx';
import { SkillsCard } from './cards/Skills.tsx';
import { ModeCard, SyncCard } from './cards/Sync.tsx';
import { ferylSyncModel, type SyncModel } from './models/sync.ts';
import { ferylStore, modeModel } from './sync-state.ts';
import './memory-sync.css';

export function MemorySyncScreen() {
  const view = ferylStore.view.value;
  const busy = ferylStore.busy.value;
  const { visible, showSync, headline, subtitle, notice } = modeModel.value;
  // Null until a view has loaded and the mode allows it to be visible, and everything that needs
  // sync hangs on that. The time is taken at each render, so texts that depend on it don't move on
  // between renders.
  const sync = view && visible ? ferylSyncModel(view, Date.now(), ferylStore.localRunning.value) : null;
  useKeptFocus(busy);

  // Busy covers both an action of this screen and a sync that the model reports as running, so a
  // second one can't be started from here meanwhile.
  const syncNow = sync && showSync && (
    <ActionButton kind="primary" size="regular" icon="sync" busy={busy || sync.running} onClick={ferylHandlers.syncNow}>
      {sync.buttonLabel}
    </ActionButton>
  );
  // The status paragraph is rendered even when empty, because screen readers announce changes
  // reliably only in a live region that already exists. The note form needs just showSync, so it
  // can appear before the view has loaded, unlike the cards.
  return (
    <div class="memory-sync">
      <div class="stack">
        <Heading subtitle={subtitle} actions={syncNow}>
          {headline}
        </Heading>
        <p role="status">{sync && <StatusDot tone={sync.summary.tone}>{sync.summary.text}</StatusDot>}</p>
      </div>
      <ErrorLine place={ferylStore.loadError} />
      {showSync && <NoteForm />}
      <ErrorLine place={ferylStore.actionError} class="sync-failure" />
      {notice && <ModeCard {...notice} />}
      {view && sync && showSync && <Cards view={view} sync={sync} />}
    </div>
  );
}

function Cards({ view, sync }: { view: FerylView; sync: SyncModel }) {
  // May be absent. The limit cards are then left out, since they read from it, while the
  // suggestions and notes cards are drawn regardless and receive the missing report.
  const report = view.lastReport;
  return (
    <>
      <AgentsMdQuestion view={view} />
      <SyncCard sync={sync} />
      <SuggestionsCard report={report} />
      <AgentsCard view={view} />
      {report && <OverCapCard report={report} />}
      {report && <UsageCard quota={report.quota} mode={view.mode} />}
      <NotesCard report={report} />
      <AgentsMdCard view={view} />
      <PlansCard view={view} />
      <SkillsCard view={view} />
    </>
  );
}
