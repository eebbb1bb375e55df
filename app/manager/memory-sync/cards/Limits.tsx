/*
 * Shows how the synced memory stands against its limits: one card for notes that fit or overflow
 * the cap, another for usage. Both take their wording and tone from the limits models and keep no
 * state. The only control is the button on a cap row, which changes the pick for all sources of
 * that note through setItemPicks.
 */
import type { FerylSyncReport, FerylView, MemorySyncQuota } from '@tarrowind/shared/app-records/memory-sync.ts';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { Card } from '../../../windows/look/layout/Card.tsx';
import { Group } from '../../../windows/look/layout/Group.tsx';
import { Row } from '../../../windows/look/layout/List.tsx';
import { ferylHandlers } from '../actions.ts';
import { type CapRow, ferylOverCapModel, ferylQuotaModel } from '../models/limits.ts';
import { ActionButton, Badged, SubList } from './parts.tsx';

export function OverCapCard({ report }: { report: FerylSyncReport }) {
  // Without a model there is nothing over the cap to tell, and the whole card is left out.
  const model = ferylOverCapModel(report);
  if (!model) return null;
  return (
    <Group title={model.headline}>
      {model.overPicked ? <Banner tone="warn">{model.hint}</Banner> : <p class="row-detail">{model.hint}</p>}
      <CapList heading="Fits" rows={model.fits} />
      <CapList heading="Found but not synced" rows={model.overflow} />
    </Group>
  );
}

function CapList({ heading, rows }: { heading: string; rows: CapRow[] }) {
  // An empty half loses its heading too.
  if (rows.length === 0) return null;
  // A row without an action has no button. A pickedLabel becomes the row's only badge.
  return (
    <SubList heading={heading}>
      {rows.map(({ key, title, pickedLabel, hostsLine, itemKeys, action }) => (
        <Row
          key={key}
          title={<Badged badges={pickedLabel ? [{ label: pickedLabel, tone: 'info' }] : []}>{title}</Badged>}
          detail={hostsLine}
          actions={
            action && (
              <ActionButton aria-description={title} onClick={() => ferylHandlers.setItemPicks(itemKeys, action.pick)}>
                {action.label}
              </ActionButton>
            )
          }
        />
      ))}
    </SubList>
  );
}

export function UsageCard({ quota, mode }: { quota: MemorySyncQuota; mode: FerylView['mode'] }) {
  // A muted gateLine is drawn as a plain caption; any other tone goes to a banner.
  const { line, dailyLine, gateLine, tone } = ferylQuotaModel(quota, mode);
  return (
    <Group title="Usage">
      <Card class="stack">
        <div class="spread">
          <p>{line}</p>
          {dailyLine && <p class="muted">{dailyLine}</p>}
        </div>
        {gateLine && (tone === 'muted' ? <p class="caption">{gateLine}</p> : <Banner tone={tone}>{gateLine}</Banner>)}
      </Card>
    </Group>
  );
}
