/*
 * Lists the files a task saved and marks those that have changed since. The list comes from the
 * polled status, while the marks come from a check that the host is asked for when the list opens.
 * The two meet in version strings: an answer is stored as the versions it was about, and a row is
 * marked if its present version is among them. A file that is saved again therefore loses its mark
 * without another check.
 */
import type { RunStatus, SavedFileView } from '@tarrowind/shared/agent/views/run-status.ts';
import { useRef, useState } from 'preact/hooks';
import { bridge } from '../../../../manager/frame/bridge.ts';
import { Badge } from '../../../../windows/look/feedback/Badge.tsx';
import { Disclosure } from '../../../../windows/look/layout/Disclosure.tsx';
import type { TaskRunEntry } from '../task-run.ts';
import {
  changedVersions,
  fileFacts,
  fileNotes,
  filesTitle,
  fullPath,
  listedFiles,
  mayReveal,
  revealLabel,
  versionOf,
} from './saved-file-rules.ts';
import { CopyButton, TellingButton } from './TellingButton.tsx';

/**
 * Five files stand open and a sixth folds the list, which the card test follows from 5 to 6.
 */
const MAX_UNFOLDED = 5;

/** What the host recorded of the files that a task saved. The window reads and opens none of them. */
export function SavedFiles({ run, status }: { run: TaskRunEntry; status: RunStatus }) {
  const [changed, setChanged] = useState<string[]>([]);
  // A ref and not state, because a second toggle must see it at once, before another render. It
  // does not need to redraw anything either.
  const checking = useRef(false);
  const files = listedFiles(status.savedFiles ?? []);
  const omitted = status.savedFilesOmitted ?? 0;
  const folder = status.codingWorkspace?.root;
  // A status with no listable file but some omitted ones still gets the block, for the note that
  // counts them.
  if (files.length === 0 && omitted === 0) return null;

  async function checkSavedFiles(): Promise<void> {
    if (checking.current || files.length === 0) return;
    checking.current = true;
    // A rejected check becomes null, so the guard is released on the next line and the marks from
    // an earlier check stay as they were.
    const answer = await bridge.nativeAgent.checkSavedFiles({ runId: run.id, cwd: run.root }).catch(() => null);
    checking.current = false;
    // Here files is the list of the render that asked, not of a later poll. A file saved again in
    // the meantime is stored under its old version, so the new one is not marked by an answer that
    // was about the old.
    if (answer) setChanged(changedVersions(files, answer.files));
  }

  return (
    <Disclosure
      title={filesTitle(files)}
      open={files.length <= MAX_UNFOLDED}
      onToggle={(open) => open && checkSavedFiles()}
    >
      <ul class="saved-files">
        {files.map((file) => (
          <SavedFile
            key={file.name}
            run={run}
            file={file}
            folder={folder}
            changed={changed.includes(versionOf(file))}
          />
        ))}
      </ul>
      {fileNotes(files, omitted, folder).map((note) => (
        <p key={note} class="caption">
          {note}
        </p>
      ))}
    </Disclosure>
  );
}

interface SavedFileProps {
  run: TaskRunEntry;
  file: SavedFileView;
  /**
   * Without a folder a row has neither button, as there is nothing to join the path to.
   */
  folder: string | undefined;
  changed: boolean;
}

/**
 * Copying puts the full path together here, from folder and path. Revealing sends the recorded
 * name with the run's id and root, and leaves it to the host to find the file.
 */
function SavedFile({ run, file, folder, changed }: SavedFileProps) {
  const { name, path } = file;
  const reveal = revealLabel(navigator.platform);
  return (
    <li>
      <div>
        <code>{path}</code>
        <p class="cluster caption">
          {fileFacts(file)}
          {file.withheld && <Badge tone="private">Withheld</Badge>}
          {changed && <Badge tone="warn">Changed or removed since the task saved it</Badge>}
        </p>
      </div>
      {folder && (
        <div class="cluster">
          <CopyButton
            label="Copy path"
            name={`Copy path of ${path}`}
            done="Path copied"
            text={fullPath(folder, path)}
          />
          {mayReveal(file) && (
            <TellingButton
              label={reveal}
              name={`${reveal}: ${path}`}
              failed="Not found · it may have been moved or removed"
              work={() => bridge.nativeAgent.revealSavedFile({ runId: run.id, name, cwd: run.root })}
            />
          )}
        </div>
      )}
    </li>
  );
}
