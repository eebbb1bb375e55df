/*
 * Draws one row for each agent host and, inside the row whose host is open, a preview of what that
 * host would share. The rows are built from the view and the loaded previews, while previewHost in
 * the store decides which row is open. Buttons call the shared handlers, which change the store or
 * ask the shell, and the rows are drawn again from the result. Previews are kept by host, so an
 * open row can show an earlier one while a newer one loads.
 */
import type { FerylView } from '@tarrowind/shared/app-records/memory-sync.ts';
import { useRef } from 'preact/hooks';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Switch } from '../../../windows/look/controls/Switch.tsx';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { ErrorLine } from '../../../windows/look/feedback/ErrorLine.tsx';
import { Group } from '../../../windows/look/layout/Group.tsx';
import { List, Row } from '../../../windows/look/layout/List.tsx';
import { ferylHandlers } from '../actions.ts';
import { ferylHostRows, ferylPreviewModel, type HostRowModel, type PreviewModel } from '../models/agents.ts';
import { ferylStore } from '../sync-state.ts';
import { ActionButton, Badged, Excerpt, FoldedLines, Lines, PickButtons } from './parts.tsx';

export function AgentsCard({ view }: { view: FerylView }) {
  return (
    <Group title="Agents">
      <List>
        {ferylHostRows(view, ferylStore.previews.value).map((row) => (
          <AgentRow key={row.host} row={row} view={view} />
        ))}
      </List>
    </Group>
  );
}

function AgentRow({ row, view }: { row: HostRowModel; view: FerylView }) {
  // A row without a previewHost gets no preview button.
  const { previewHost } = row;
  // The store holds a single open host, so opening one row closes the other. The error line is
  // tied to this too, since all rows share one previewError.
  const isOpen = ferylStore.previewHost.value === row.host;
  // False while the row is closed and undefined until the first preview has loaded; nothing is
  // drawn in either case.
  const preview = isOpen && ferylStore.previews.value[row.host];
  const buttons = useRef<HTMLDivElement>(null);

  function close() {
    ferylHandlers.closePreview();
    // Closing removes the very button that was pressed, so the focus is moved to the first button
    // of the row, which is the preview button. The ref sits outside the preview and survives the
    // closing.
    buttons.current?.querySelector('button')?.focus();
  }

  return (
    <Row title={<Badged badges={row.badges}>{row.label}</Badged>}>
      <div class="spread">
        <div class="agent-lines">
          <Lines lines={row.hints} />
          {row.nudge && <Banner>{row.nudge}</Banner>}
          {row.line && <p class="caption">{row.line}</p>}
          <FoldedLines lines={row.notes} />
        </div>
        <div ref={buttons}>
          {previewHost && (
            <ActionButton aria-description={row.label} onClick={() => ferylHandlers.preview(previewHost)}>
              {isOpen ? 'Refresh preview' : row.previewLabel}
            </ActionButton>
          )}
          {row.cursorImport && (
            <ActionButton onClick={ferylHandlers.importCursor}>Import Cursor memories export…</ActionButton>
          )}
        </div>
      </div>
      {isOpen && <ErrorLine place={ferylStore.previewError} plain />}
      {preview && <Preview model={ferylPreviewModel(preview, view.prefs)} onClose={close} />}
    </Row>
  );
}

function Preview({ model, onClose }: { model: PreviewModel; onClose(): void }) {
  // An undefined includeGlobal hides the switch. The button flips included and passes
  // includeGlobal on as it is. The switch sends included || on: turning it on for a host that is
  // not included gives true and true, and turning it off for an included host gives true and
  // false, so it never takes a host out.
  const { host, included, includeGlobal, items } = model;
  return (
    <section class="preview stack" aria-label={model.title}>
      <div>
        <h3>
          <Badged badges={model.badges}>{model.title}</Badged>
        </h3>
        {model.hint && <p class="caption">{model.hint}</p>}
        <FoldedLines lines={model.notes} />
        <FoldedLines title={model.skippedLine} lines={model.skipped} />
      </div>
      <div class="cluster">
        <ActionButton
          kind={included ? 'secondary' : 'primary'}
          onClick={() => ferylHandlers.setHostIncluded(host, !included, includeGlobal)}
        >
          {model.includeLabel}
        </ActionButton>
        {includeGlobal !== undefined && (
          <Switch
            label="Also include Codex's global (not repo-specific) memory"
            checked={includeGlobal}
            busy={ferylStore.busy.value}
            onChange={(on) => ferylHandlers.setHostIncluded(host, included || on, on)}
          />
        )}
        <Button kind="quiet" size="small" class="close-preview" onClick={onClose}>
          Close preview
        </Button>
      </div>
      {items.length === 0 ? (
        <p class="muted">Nothing to preview.</p>
      ) : (
        <List>
          {items.map(({ itemKey, title, badges, displayPath, excerpt, line, actions }) => (
            <Row key={itemKey} title={<Badged badges={badges}>{title}</Badged>} detail={displayPath}>
              <Excerpt text={excerpt} />
              <div class="spread">
                <p class="caption">{line}</p>
                <div class="cluster">
                  <PickButtons itemKey={itemKey} title={title} actions={actions} />
                </div>
              </div>
            </Row>
          ))}
        </List>
      )}
    </section>
  );
}
