/*
 * Shows the agents step: the agents on this computer with their buttons, the others behind a
 * disclosure, and the ways onward. All of it is derived from the inventory, so a recheck or a
 * deferral changes the lists and the buttons together. The step itself changes only through the
 * saved progress, once the shell has answered.
 */
import { setupFailures } from '@tarrowind/shared/failures/setup.ts';
import { formatCount } from '../../copy/format-count.ts';
import { EmptyState } from '../../look/feedback/EmptyState.tsx';
import { Card } from '../../look/layout/Card.tsx';
import { Disclosure } from '../../look/layout/Disclosure.tsx';
import { Group } from '../../look/layout/Group.tsx';
import { List } from '../../look/layout/List.tsx';
import { ActionButton, BackButton } from '../frame/ActionButton.tsx';
import { useSetup } from '../frame/use-setup.ts';
import { View } from '../frame/View.tsx';
import { isOnComputer } from '../state/agent-status.ts';
import { FoundAgentRow, MissingAgentRow } from './AgentRow.tsx';
import './views.css';

export function AgentsView() {
  const setup = useSetup();
  return (
    <View
      heading="Connect your agents"
      subtitle="Add Vextal to the tools you use. You can connect each agent now or come back to it later."
      back={<BackButton does={() => setup.backToSignIn()} />}
      onward={<OnwardButtons />}
    >
      <Agents />
    </View>
  );
}

function Agents() {
  const { inventory } = useSetup();
  // Both lists use the same test, so each agent lands in exactly one of them. After a failed check
  // they still show the agents from the last inspection, and only the title tells that something
  // went wrong.
  const found = inventory.agents.filter(isOnComputer);
  const missing = inventory.agents.filter((agent) => !isOnComputer(agent));
  return (
    <>
      <Group
        title={
          inventory.ready
            ? `${formatCount(found.length, 'agent')} found on this computer`
            : 'Agent check needs attention'
        }
        actions={
          <ActionButton kind="quiet" size="small" icon="refresh" does={() => inventory.refresh()}>
            Recheck
          </ActionButton>
        }
      >
        {found.length > 0 ? (
          <List>
            {found.map((agent) => (
              <FoundAgentRow key={agent.hostId} agent={agent} />
            ))}
          </List>
        ) : (
          <Card>
            <EmptyState icon="connections">
              {inventory.ready
                ? 'No supported agents found yet. Install an agent, then recheck — or continue and connect it later.'
                : setupFailures.agentsUnreadable}
            </EmptyState>
          </Card>
        )}
      </Group>
      {missing.length > 0 && (
        <Disclosure title="Don’t see your agent?">
          <List>
            {missing.map(({ hostId }) => (
              <MissingAgentRow key={hostId} hostId={hostId} />
            ))}
          </List>
        </Disclosure>
      )}
      <p class="caption">
        You’ll review each installation before it runs. Automatic updates and memory imports are separate choices.
      </p>
    </>
  );
}

/**
 * While an agent is unresolved, Continue is disabled and the button for deferring appears. With
 * two such agents it sends defer-host twice and then agents-done; if a deferral fails, the step is
 * not left. Neither button works until an inspection has succeeded.
 */
function OnwardButtons() {
  const { inventory, progress } = useSetup();
  const hasUnresolved = inventory.unresolved.length > 0;
  // Sends the request only. The view follows from the step in the shell's answer.
  const moveOn = () => progress.send({ action: 'agents-done' });
  return (
    <>
      {hasUnresolved && (
        <ActionButton kind="quiet" disabled={!inventory.ready} does={() => inventory.deferUnresolved().then(moveOn)}>
          Set up remaining later
        </ActionButton>
      )}
      <ActionButton kind="primary" disabled={!inventory.ready || hasUnresolved} does={moveOn}>
        Continue →
      </ActionButton>
    </>
  );
}
