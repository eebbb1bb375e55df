/*
 * Shows the plans that are synced, with a switch for the whole kind and further groups of single
 * items to pick. The model joins the plans in the store with the view and decides on lines, badges
 * and groups. A held-back plan is included with all its sources at once, while a row in a group
 * changes the pick of one item.
 */
import type { FerylView } from '@tarrowind/shared/app-records/memory-sync.ts';
import { Switch } from '../../../windows/look/controls/Switch.tsx';
import { Card } from '../../../windows/look/layout/Card.tsx';
import { Group } from '../../../windows/look/layout/Group.tsx';
import { List, Row } from '../../../windows/look/layout/List.tsx';
import { ferylHandlers } from '../actions.ts';
import { ferylPlansModel } from '../models/plans.ts';
import { ferylStore } from '../sync-state.ts';
import { Badged, IncludeButton, PickButtons, SubList } from './parts.tsx';

const FERYL_PLANS_BANNER =
  "Plans are versioned in Vextal so another agent can pick them up. Vextal never writes into an agent's plan folder.";

export function PlansCard({ view }: { view: FerylView }) {
  const { enabled, emptyLine, plans, groups } = ferylPlansModel(ferylStore.plans.value, view);
  // The parameter named plans is the new state of the switch and hides the list of the same name.
  // Only this kind is sent, so the choice for skills is not touched.
  const toggle = (
    <Switch
      label="Sync plans"
      checked={enabled}
      busy={ferylStore.busy.value}
      onChange={(plans) => ferylHandlers.setKinds({ plans })}
    />
  );
  // A plan has an Include button only when the model gives it toInclude.
  return (
    <Group title="Plans" actions={toggle}>
      <p class="row-detail">{FERYL_PLANS_BANNER}</p>
      {emptyLine && <Card class="muted">{emptyLine}</Card>}
      {plans.length > 0 && (
        <List label="Plans">
          {plans.map(({ key, title, badges, line, toInclude }) => (
            <Row
              key={key}
              title={<Badged badges={badges}>{title}</Badged>}
              detail={line}
              actions={toInclude && <IncludeButton itemKeys={toInclude} title={title} />}
            />
          ))}
        </List>
      )}
      {groups.map(({ id, heading, hint, rows }) => (
        <SubList key={id} heading={heading} hint={hint}>
          {rows.map(({ itemKey, title, line, actions }) => (
            <Row
              key={itemKey}
              title={title}
              detail={line}
              actions={<PickButtons itemKey={itemKey} title={title} actions={actions} />}
            />
          ))}
        </SubList>
      ))}
    </Group>
  );
}
