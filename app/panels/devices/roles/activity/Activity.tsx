/*
 * Lists the recent assignments held in the `activity` signal, and renders nothing while there are
 * none. A row takes its title, icon and tone from `headlineOf` and its text from `detailOf`. Its
 * buttons depend on the entry: one opens the saved conversation as read-only, the other sends a
 * page event with the project folder and the task.
 */
import type { ActivityView } from '@tarrowind/core/devices/requests/roles.ts';
import { send } from '../../../../manager/frame/page-events.ts';
import { IconTile } from '../../../../windows/look/art/IconTile.tsx';
import { Button } from '../../../../windows/look/controls/Button.tsx';
import { List, Row } from '../../../../windows/look/layout/List.tsx';
import { openConversation } from '../../conversation/actions.ts';
import { PanelPart } from '../../panel/PanelPart.tsx';
import { cwd } from '../../panel/panel-state.ts';
import { activity } from '../roles-state.ts';
import { detailOf, headlineOf } from './activity-texts.ts';

export function Activity() {
  if (activity.value.length === 0) return null;
  return (
    <PanelPart
      title="Recent workflow activity"
      help="Last observed on this computer. Delivered results still need their workflow and feature review."
    >
      <List>
        {activity.value.map((entry) => (
          <ActivityRow key={entry.handoffId} entry={entry} />
        ))}
      </List>
    </PanelPart>
  );
}

function ActivityRow({ entry }: { entry: ActivityView }) {
  // An entry may lack a conversation, a task or both; with neither, the row has no button area at
  // all.
  const { handoffId, conversation, task } = entry;
  // The title also describes the buttons to assistive technology, since their labels are the same
  // from row to row.
  const { title, icon, tone } = headlineOf(entry);
  return (
    <Row
      lead={<IconTile name={icon} tone={tone} />}
      title={title}
      detail={<span class="selectable">{detailOf(entry)}</span>}
    >
      {(conversation || task) && (
        <div class="cluster activity-actions">
          {conversation && (
            <Button
              size="small"
              aria-description={title}
              onClick={() => openConversation({ ...conversation, handoffId, readOnly: true })}
            >
              View saved conversation
            </Button>
          )}
          {task && (
            <Button
              size="small"
              aria-description={title}
              onClick={() => send('vextal:open-native-task', { cwd: cwd.value, ...task })}
            >
              Open task
            </Button>
          )}
        </div>
      )}
    </Row>
  );
}
