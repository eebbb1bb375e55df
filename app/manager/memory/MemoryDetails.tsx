/*
 * Draws the inventory that is folded away beneath the main memory choices: native projects,
 * archived folders and other AI tools. The texts come ready-made from the view model, so this code
 * only decides which groups appear and how a row is laid out. The one live part is an archived
 * folder's row, which starts a restore and then reads the shared action signals to show its
 * progress or its message. A finished restore replaces the memory state, from which the view and
 * these rows are computed anew.
 */
import { formatCount } from '../../windows/copy/format-count.ts';
import { ErrorLine } from '../../windows/look/feedback/ErrorLine.tsx';
import { Spinner } from '../../windows/look/feedback/Progress.tsx';
import { Card } from '../../windows/look/layout/Card.tsx';
import { Disclosure } from '../../windows/look/layout/Disclosure.tsx';
import { Group } from '../../windows/look/layout/Group.tsx';
import { List, Row } from '../../windows/look/layout/List.tsx';
import { ActionButton } from './ActionButton.tsx';
import { restore, restoredDir, restoreErrors, runningAction } from './actions.ts';
import type { MemoryView } from './memory-view.ts';

/**
 * The first group is always drawn and says so when there is nothing in it, while the other two
 * disappear when empty. Archive rows are keyed by folder, since two folders can shorten to the
 * same label.
 */
export function MemoryDetails({ view: { projectRows, archiveRows, foreignRows } }: { view: MemoryView }) {
  return (
    <Disclosure title="Advanced memory details">
      <div class="memory-details">
        <Group title="Native memory on this computer">
          {projectRows.length === 0 ? (
            <Card class="muted">No live native auto-memory on this machine.</Card>
          ) : (
            <List>
              {projectRows.map(({ label, costLine }) => (
                <Row key={label} title={label} detail={costLine} />
              ))}
            </List>
          )}
        </Group>
        {archiveRows.length > 0 && (
          <Group title="Archived native memory">
            <List>
              {archiveRows.map((row) => (
                <ArchiveRow key={row.dir} row={row} />
              ))}
            </List>
          </Group>
        )}
        {foreignRows.length > 0 && (
          <Group title="Other AI tools on this machine">
            <List>
              {foreignRows.map(({ label, stateLine, actionLine }) => (
                <Row key={label} title={label} detail={withCode(stateLine)}>
                  <p class="memory-steps caption selectable">{withCode(actionLine)}</p>
                </Row>
              ))}
            </List>
          </Group>
        )}
      </div>
    </Disclosure>
  );
}

/** The facts name files and settings between backticks. One that stands alone is drawn as it is. */
function withCode(text: string) {
  // Splitting on a pattern with a capture group keeps the captured text, so the parts between
  // backticks land on the odd indexes. "in `~/m` now" gives "in ", "~/m" and " now", and only
  // index 1 is drawn as code. A text that begins with a backtick gets an empty part in front,
  // which keeps the count right.
  return text.split(/`([^`]+)`/).map((part, index) => (index % 2 ? <code key={index}>{part}</code> : part));
}

/**
 * The folder, not the label, ties this row to the action signals. All rows share one error place,
 * so without the comparison with restoredDir each row would show the same message.
 */
function ArchiveRow({ row }: { row: MemoryView['archiveRows'][number] }) {
  const { label, dir, files } = row;
  return (
    <Row
      title={label}
      detail={<span class="selectable">{dir}</span>}
      actions={
        <>
          {runningAction.value === dir && <Spinner />}
          <ActionButton aria-label={`Restore ${label}`} onClick={() => restore(row)}>
            Restore
          </ActionButton>
        </>
      }
    >
      <p class="caption">{formatCount(files, 'archived file')}</p>
      {restoredDir.value === dir && <ErrorLine place={restoreErrors} plain class="memory-problem" />}
    </Row>
  );
}
