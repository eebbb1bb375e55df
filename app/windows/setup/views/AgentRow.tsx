/*
 * Draws the rows of the agents step, one for each coding agent. `AgentRow` is the frame with
 * initials, name and status; `FoundAgentRow` adds the next useful button and any advice, while a
 * missing agent gets a plain row for downloading or locating its program. The rows hold no state:
 * their buttons call the installer, the inventory or the saved progress, and the outcome comes
 * back as a new `agent`.
 */
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import type { ComponentChildren } from 'preact';
import { hostDisplayName } from '../../bridge/records/hosts.ts';
import { inspectionProblem } from '../../copy/inspection-problem.ts';
import { AgentInitials } from '../../look/art/AgentInitials.tsx';
import { StatusDot } from '../../look/feedback/Badge.tsx';
import { Row } from '../../look/layout/List.tsx';
import { ActionButton } from '../frame/ActionButton.tsx';
import { useSetup } from '../frame/use-setup.ts';
import {
  type Agent,
  activationGuidance,
  awaitsActivation,
  hasOnlyDesktopApp,
  hasWorkingPlugin,
  needsRecheck,
  statusLabel,
  statusTone,
} from '../state/agent-status.ts';
import './views.css';

interface AgentRowProps {
  agent: Agent;
  actions?: ComponentChildren;
  children?: ComponentChildren;
}

/** An agent's name and status. */
export function AgentRow({ agent, actions, children }: AgentRowProps) {
  return (
    <Row
      lead={<AgentInitials hostId={agent.hostId} />}
      title={<Name hostId={agent.hostId} />}
      detail={<StatusDot tone={statusTone(agent)}>{statusLabel(agent)}</StatusDot>}
      actions={actions}
    >
      {children}
    </Row>
  );
}

export function FoundAgentRow({ agent }: { agent: Agent }) {
  const { inventory } = useSetup();
  const { hostId } = agent;
  const main = useMainButton(agent);
  // False once the plugin works, as there is nothing left to put off. If there is no main button
  // either, the row gets no actions at all instead of an empty group.
  const later = !hasWorkingPlugin(agent) && <LaterButton agent={agent} />;
  // The notes below are independent of each other, so a row can show several at once.
  const problem = inspectionProblem(agent);
  return (
    <AgentRow
      agent={agent}
      actions={
        (main || later) && (
          <>
            {later}
            {main && <ActionButton {...main} class="agent-main-button" aria-describedby={nameId(hostId)} />}
          </>
        )
      }
    >
      {problem && <p class="caption agent-advice selectable">{problem}</p>}
      {agent.attentionPath && <p class="caption agent-advice">Needs attention: {agent.attentionPath}</p>}
      {awaitsActivation(agent) && <p class="caption agent-advice">{activationGuidance(hostId)}</p>}
      {hasOnlyDesktopApp(agent) && (
        <div class="agent-advice">
          <p class="caption">
            Your desktop app is installed. Set up its command-line connection for Vextal; app sign-in is checked
            separately.
          </p>
          <ActionButton size="small" aria-describedby={nameId(hostId)} does={() => inventory.chooseProgram(hostId)}>
            Choose command-line app
          </ActionButton>
        </div>
      )}
    </AgentRow>
  );
}

/**
 * Has no status line and no way to defer. Getting the app only opens a page, whereas choosing it
 * also inspects the agents again, which can move the host to the found ones.
 */
export function MissingAgentRow({ hostId }: { hostId: IntegrationHostId }) {
  const { inventory } = useSetup();
  return (
    <Row
      lead={<AgentInitials hostId={hostId} />}
      title={<Name hostId={hostId} />}
      actions={
        <>
          <ActionButton kind="quiet" aria-describedby={nameId(hostId)} does={() => inventory.openDownloadPage(hostId)}>
            Get app
          </ActionButton>
          <ActionButton aria-describedby={nameId(hostId)} does={() => inventory.chooseProgram(hostId)}>
            Choose app
          </ActionButton>
        </>
      }
    />
  );
}

function useMainButton(agent: Agent) {
  const { inventory, installer } = useSetup();
  const { hostId, detected, vextalInstalled, vextalEnabled } = agent;
  // Tested first, so an agent that needs a recheck is offered nothing else, even if it is detected
  // and lacks the plugin.
  if (needsRecheck(agent)) return { children: 'Recheck', does: () => inventory.refresh() };
  if (detected && !vextalInstalled) {
    return {
      children: 'Connect',
      kind: 'primary' as const,
      // Only prepares a plan for review. Nothing is installed until the user accepts it.
      does: () => installer.prepare({ hostId, action: 'install' }),
    };
  }
  // Compared with `false` because the value can also be null, and null must not offer a repair.
  if (detected && vextalEnabled === false) {
    return { children: 'Review', does: () => installer.prepare({ hostId, action: 'repair' }) };
  }
  // Reached, for example, by a detected agent whose plugin is installed and enabled.
  return undefined;
}

/**
 * One button for both directions: a deferred host is included again, any other is deferred. The
 * label for screen readers names the agent, because "Later" or "Undo" alone would sound the same
 * in each row.
 */
function LaterButton({ agent: { hostId, deferred } }: { agent: Agent }) {
  const { progress } = useSetup();
  const name = hostDisplayName(hostId);
  return (
    <ActionButton
      kind="quiet"
      aria-label={deferred ? `Include ${name}` : `Set up later: ${name}`}
      does={() => progress.send({ action: deferred ? 'include-host' : 'defer-host', host: hostId })}
    >
      {deferred ? 'Undo' : 'Later'}
    </ActionButton>
  );
}

/** Every row has the same buttons, so a screen reader is told with each whose it is. */
function Name({ hostId }: { hostId: IntegrationHostId }) {
  return (
    <span class="agent-name" id={nameId(hostId)}>
      {hostDisplayName(hostId)}
    </span>
  );
}

/**
 * The name carries this id and the buttons point to it with `aria-describedby`, so both must get
 * it from here. For codex it is agent-codex. It is unique only while a host has a single row on
 * the page.
 */
function nameId(hostId: IntegrationHostId): string {
  return `agent-${hostId}`;
}
