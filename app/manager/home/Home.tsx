/*
 * Draws the dashboard: a heading with the mode switch and a refresh button, then cards for work,
 * open issues, linked projects and facts about the computer. The parts read shared signals from
 * home-state directly instead of taking props, so each redraws when its own facts change. Wording
 * and choice of items come from home-texts; here they are only laid out, and clicks are passed to
 * showView with the view key that the item carries.
 */
import { IconTile } from '../../windows/look/art/IconTile.tsx';
import { Button } from '../../windows/look/controls/Button.tsx';
import { ErrorLine } from '../../windows/look/feedback/ErrorLine.tsx';
import { Card, CardButton } from '../../windows/look/layout/Card.tsx';
import { Group } from '../../windows/look/layout/Group.tsx';
import { Heading } from '../../windows/look/layout/Heading.tsx';
import { List, Row } from '../../windows/look/layout/List.tsx';
import { showView } from '../frame/navigation.ts';
import { ModeSegment } from '../settings/private-mode/ModeSegment.tsx';
import { segmentErrors } from '../settings/private-mode/mode-state.ts';
import { addProject, awaitsProjects, homeFacts, refresh } from './home-state.ts';
import { dashboardTiles, recommendations, type Tile } from './home-texts.ts';
import { LinkedProjects } from './LinkedProjects.tsx';
import './home.css';

export function Home() {
  // The button stays busy for as long as the shared refresh action runs, which waits for the
  // sections' refreshes to settle, failed ones included.
  const controls = (
    <>
      <ModeSegment />
      <Button icon="refresh" class="home-refresh" title="Refresh" busy={refresh.busy.value} onClick={refresh.run}>
        <span>Refresh</span>
      </Button>
    </>
  );
  return (
    <>
      <Heading subtitle="Your work on this computer." actions={controls}>
        Home
      </Heading>
      <ErrorLine place={segmentErrors} />
      <Work />
      <NeedsAttention />
      <LinkedProjects />
      <ThisComputer />
    </>
  );
}

function Work() {
  return (
    <Card class="home-work">
      <p class="eyebrow">Your workspace</p>
      <h2>What would you like to work on?</h2>
      <p class="muted">
        Open your agents to start a task or return to a conversation. Use a coding app CLI, a provider API, or a local
        model.
      </p>
      <div class="cluster">
        <Button kind="primary" onClick={() => showView('nativeAgents')}>
          Open agents <span aria-hidden="true">→</span>
        </Button>
        <Button onClick={addProject}>Add project</Button>
      </div>
    </Card>
  );
}

/**
 * Keeps the order in which recommendations returns its items. The view serves as the row key,
 * which works because no two recommendations lead to the same view.
 */
function NeedsAttention() {
  const items = recommendations(homeFacts.value);
  // Without this, a group title would stand over an empty list.
  if (items.length === 0) return null;
  return (
    <Group title="Needs attention">
      <List>
        {items.map(({ title, copy, label, icon, tone, view }) => (
          <Row
            key={view}
            lead={<IconTile name={icon} tone={tone} />}
            title={title}
            detail={copy}
            actions={<Button onClick={() => showView(view)}>{label}</Button>}
          />
        ))}
      </List>
    </Group>
  );
}

function ThisComputer() {
  return (
    <Group title="On this computer">
      <div class="home-tiles">
        {dashboardTiles(homeFacts.value).map((tile) => (
          <DashboardTile key={tile.view} {...tile} />
        ))}
      </div>
    </Group>
  );
}

/**
 * Before the first catalog arrives, the summary already counts as unavailable, so the tile's own
 * value would be "Not confirmed". The projects tile therefore shows "Checking…" until there is an
 * answer; the other tiles show their value as given.
 */
function DashboardTile({ label, value, copy, icon, view }: Tile) {
  return (
    <CardButton class="home-tile" onClick={() => showView(view)}>
      <IconTile name={icon} />
      <span class="home-tile-label">{label}</span>
      <strong>{view === 'projects' && awaitsProjects.value ? 'Checking…' : value}</strong>
      <span class="caption">{copy}</span>
    </CardButton>
  );
}
