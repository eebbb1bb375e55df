/*
 * Lists the synced notes with their actions and, in the same group, what was forgotten or is not
 * shared. Notes come from the report that is passed in, while suppressions are read from the
 * store. Every button goes through the shared handlers.
 */
import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import { Card } from '../../../windows/look/layout/Card.tsx';
import { Group } from '../../../windows/look/layout/Group.tsx';
import { List, Row } from '../../../windows/look/layout/List.tsx';
import { ferylHandlers } from '../actions.ts';
import { ferylNoteRows, ferylSuppressionRows } from '../models/notes.ts';
import { ferylStore } from '../sync-state.ts';
import { ActionButton, Badged, SubList } from './parts.tsx';

export function NotesCard({ report }: { report: FerylSyncReport | null }) {
  // Without a report the list is empty, which shows the same line as a report without notes.
  const notes = ferylNoteRows(report?.notes ?? []);
  // Action buttons are keyed by place, not by label. When "Archive" turns into "Include again",
  // the same element stays and keeps the focus.
  return (
    <Group title="Notes">
      {notes.length === 0 ? (
        <Card class="muted">No notes synced yet.</Card>
      ) : (
        <List label="Notes">
          {notes.map(({ key, title, badges, line, actions }) => (
            <Row
              key={key}
              title={<Badged badges={badges}>{title}</Badged>}
              detail={line}
              actions={actions.map((action, place) => (
                <ActionButton
                  key={place}
                  kind="quiet"
                  aria-description={title}
                  onClick={() => ferylHandlers.changeNote(key, action)}
                >
                  {action.label}
                </ActionButton>
              ))}
            />
          ))}
        </List>
      )}
      <Forgotten />
    </Group>
  );
}

function Forgotten() {
  const rows = ferylSuppressionRows(ferylStore.suppressions.value);
  // Drawn independently of the notes, so the group can say that none are synced and still list
  // forgotten ones.
  if (rows.length === 0) return null;
  return (
    <SubList heading="Forgotten and not shared" hint="Removing one shares it again.">
      {rows.map(({ id, line, name }) => (
        <Row
          key={id}
          title={line}
          detail={name}
          actions={
            <ActionButton aria-description={name} onClick={() => ferylHandlers.removeSuppression(id)}>
              Remove
            </ActionButton>
          }
        />
      ))}
    </SubList>
  );
}
