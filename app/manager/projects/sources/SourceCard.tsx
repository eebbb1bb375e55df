/*
 * Draws one source of a project as a card: name, badge, facts and status line, and, where the
 * source has a local record, the scan controls and the knowledge files found in it. Catalog facts
 * come in as props, the scan's progress from localScanStatuses, and whatever the person has just
 * done from sourceStateOf, looked up by source id. Clicks run that state's actions, whose busy
 * signals and note flow back into the drawing.
 */
import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import type { CatalogSource } from '@tarrowind/shared/app-records/projects.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Choice } from '../../../windows/look/controls/Choice.tsx';
import { Badge } from '../../../windows/look/feedback/Badge.tsx';
import { Spinner } from '../../../windows/look/feedback/Progress.tsx';
import { Disclosure } from '../../../windows/look/layout/Disclosure.tsx';
import { Item } from '../Item.tsx';
import { localScanStatuses } from '../load-projects.ts';
import { sourceStateOf } from './scan.ts';
import { isScanning, localSourceStatusLabel, sourceFacts, statusLine } from './texts.ts';

export function SourceCard({ source }: { source: CatalogSource }) {
  const { local } = source;
  const status = localScanStatuses.value[source.id];
  const { label, tone } = localSourceStatusLabel(source, status);
  // Without a local record there are no controls to cancel with, so a status alone doesn't start
  // the spinner.
  const scanning = local !== undefined && isScanning(status);
  return (
    <Item
      icon="computer"
      title={source.displayName}
      badge={<Badge tone={tone}>{label}</Badge>}
      lines={[sourceFacts(source)]}
    >
      <p role="status" class="cluster source-status">
        {scanning && <Spinner />}
        {sourceStateOf(source.id).note.text.value || statusLine(source, status) || null}
      </p>
      {local && <Controls local={local} scanning={scanning} />}
      {local && local.documents.length > 0 && <KnowledgeFiles local={local} />}
    </Item>
  );
}

function Controls({ local, scanning }: { local: LocalSource; scanning: boolean }) {
  // The status line looks up its note under source.id and the controls under local.sourceId, so
  // both must hold the same id for a failure here to show on the card. A switch the person has
  // just flipped wins over the catalog until autoRefresh is undefined again; `??` lets a fresh
  // false win too.
  const { scanOrCancel, autoRefresh, setAutoRefresh, disconnect } = sourceStateOf(local.sourceId);
  return (
    <div class="cluster source-controls">
      <Button size="small" kind="primary" busy={scanOrCancel.busy.value} onClick={() => scanOrCancel.run(local)}>
        {scanning ? 'Cancel' : 'Scan now'}
      </Button>
      <Choice
        label="Refresh when idle"
        checked={autoRefresh.value ?? local.autoRefresh}
        disabled={!local.lastScanAt}
        busy={setAutoRefresh.busy.value}
        onChange={setAutoRefresh.run}
      />
      <Button size="small" busy={disconnect.busy.value} onClick={disconnect.run}>
        Disconnect
      </Button>
    </div>
  );
}

function KnowledgeFiles({ local }: { local: LocalSource }) {
  // ticks holds only boxes that were changed; the others show the catalog's `selected`. Unticking
  // a selected file stores false for its path, which `??` keeps. Nothing is sent until the sync
  // button is pressed.
  const { ticks, sync } = sourceStateOf(local.sourceId);
  return (
    <Disclosure title={`Choose knowledge files (${local.documents.length} found)`}>
      <div class="stack knowledge-files">
        {local.documents.map(({ path, size, preview, selected, missing }) => (
          <Choice
            key={path}
            label={`${path} · ${size} bytes${missing ? ' · missing locally' : ''}`}
            detail={preview}
            checked={ticks.value[path] ?? selected}
            busy={sync.busy.value}
            onChange={(ticked) => (ticks.value = { ...ticks.value, [path]: ticked })}
          />
        ))}
        <div class="cluster">
          <Button size="small" busy={sync.busy.value} onClick={() => sync.run(local)}>
            Sync selected knowledge
          </Button>
          <span class="caption">Once synced, a file stays in Vextal.</span>
        </div>
      </div>
    </Disclosure>
  );
}
