/*
 * Sums up setup before the user leaves it: the account and agents that are connected, the linked
 * folder, and what is still to be done in the agents themselves. ReviewView takes the saved
 * progress for the folder, while the sections read the account, inventory and installer from
 * useSetup. The lists are worked out anew on each draw, so a changed inventory shows without extra
 * bookkeeping here.
 */
import { hostDisplayName } from '../../bridge/records/hosts.ts';
import type { SetupProgress } from '../../bridge/records/setup.ts';
import { IconTile } from '../../look/art/IconTile.tsx';
import { Disclosure } from '../../look/layout/Disclosure.tsx';
import { Group } from '../../look/layout/Group.tsx';
import { List, Row } from '../../look/layout/List.tsx';
import { ActionButton, BackButton } from '../frame/ActionButton.tsx';
import { useSetup } from '../frame/use-setup.ts';
import { View } from '../frame/View.tsx';
import { awaitsActivation } from '../state/agent-status.ts';
import { AgentRow } from './AgentRow.tsx';
import { FolderPath } from './FolderPath.tsx';
import './views.css';

/**
 * A deferred project is shown as 'Set up later' even if a linkedRoot is still saved, the same rule
 * that ProjectsView follows.
 */
export function ReviewView({ saved }: { saved: SetupProgress }) {
  const setup = useSetup();
  return (
    <View
      heading="Review your setup"
      subtitle="Here’s what’s connected, and anything that still needs your attention."
      back={<BackButton does={() => setup.progress.send({ action: 'back-projects' })} />}
      onward={
        <>
          <ActionButton kind="quiet" does={() => setup.recheck()}>
            Recheck
          </ActionButton>
          <ActionButton kind="primary" does={() => setup.finish()}>
            Open Tarrowind
          </ActionButton>
        </>
      }
    >
      <Connections />
      <ProjectContext linkedRoot={saved.projectDeferred ? null : saved.linkedRoot} />
      <Activation />
    </View>
  );
}

function Connections() {
  const { account, inventory } = useSetup();
  // An empty email falls through to the account name, and an empty or missing name to 'Vextal
  // account', because the row joins them with || and not with ??.
  const identity = account.value?.identity;
  // An agent that is no longer detected keeps its row as long as Vextal is installed in it.
  const agents = inventory.agents.filter((agent) => agent.detected || agent.vextalInstalled);
  return (
    <Group title="Your connections">
      <List>
        <Row
          lead={<IconTile name="account" tone="ok" />}
          title="Signed in"
          detail={<span class="selectable">{identity?.email || identity?.accountName || 'Vextal account'}</span>}
        />
        {agents.map((agent) => (
          <AgentRow key={agent.hostId} agent={agent} />
        ))}
      </List>
    </Group>
  );
}

function ProjectContext({ linkedRoot }: { linkedRoot: string | null }) {
  return (
    <Group title="Project context">
      <List>
        {linkedRoot ? (
          <Row
            lead={<IconTile name="folder" tone="ok" />}
            title={<FolderPath root={linkedRoot} />}
            detail="Open a new agent task in this folder to use its linked project context."
          />
        ) : (
          <Row
            lead={<IconTile name="folder" />}
            title="Set up later"
            detail="Link a folder from Projects when you’re ready for project-specific context."
          />
        )}
      </List>
    </Group>
  );
}

/**
 * Filters the whole inventory with awaitsActivation, not the list shown in Connections. With
 * nobody waiting the section is left out, heading and all.
 */
function Activation() {
  const { inventory, installer } = useSetup();
  const waiting = inventory.agents.filter(awaitsActivation);
  if (waiting.length === 0) return null;
  return (
    <Disclosure title="Activate your installed connections" open>
      <ul class="activation-lines">
        {waiting.map(({ hostId }) => (
          <li key={hostId}>
            <strong>{hostDisplayName(hostId)}:</strong> {installer.activationOf(hostId)}
          </li>
        ))}
      </ul>
    </Disclosure>
  );
}
