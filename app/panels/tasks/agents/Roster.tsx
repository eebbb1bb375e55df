/*
 * Lists the folder's agents with their state, and offers the button for adding one. Both
 * components read the same signals for the folder, the agents and the capacity. An empty list has
 * two meanings, none made or none read yet, and isUnread tells them apart. The list is then held
 * back, and the add button does not present itself as the first step.
 */
import { computed } from '@preact/signals';
import type { ListedAgent } from '@tarrowind/shared/agent/views/agents.ts';
import { forThisComputer } from '../../../windows/copy/this-computer.ts';
import { Mark } from '../../../windows/look/art/Mark.tsx';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Badge } from '../../../windows/look/feedback/Badge.tsx';
import { EmptyState } from '../../../windows/look/feedback/EmptyState.tsx';
import { endpoints, readiness, ready, root, troublePasses } from '../../models/folder/folder-state.ts';
import { rosterStatus } from '../../models/folder/status-lines.ts';
import { openAgent } from '../opening/open-agent.ts';
import { runtimeLabel } from '../workspace/runtime-labels.ts';
import { agents, capacity } from '../workspace/workspace-state.ts';
import { editAgent, editor } from './editor-state.ts';
import { agentPill, capacityLine, workloadLine } from './roster-texts.ts';
import './agents.css';

/**
 * Applied only while the folder is ready; the 32nd agent can still be added, a 33rd cannot.
 */
const MAX_AGENTS = 32;

/** The host may have agents to tell of: a folder with some would be taken for one without. */
const isUnread = computed(() => {
  // A limit above 0 is taken as the sign that the agents have been read.
  if (capacity.value.limit > 0) return false;
  // Without a root there is no folder to check; with one, a missing status means that the answer
  // is still to come.
  const isBeingChecked = root.value !== '' && !rosterStatus.status.value;
  return ready.value || troublePasses.value || isBeingChecked;
});

/** Private mode ends the tasks and closes the folder, so nothing would tell that they no longer run. */
const tellsOfTasks = computed(() => readiness.value.state !== 'private-mode');

/**
 * The button steps back to secondary while the editor is open, because the form has a primary
 * button of its own.
 */
export function AddAgentButton() {
  // Whatever keeps a folder from being ready comes first, and has a button of its own.
  const isFirstStep =
    readiness.value.state === 'ready' && agents.value.length === 0 && !isUnread.value && !editor.value;
  return (
    <Button
      kind={isFirstStep ? 'primary' : 'secondary'}
      icon="plus"
      disabled={ready.value && agents.value.length >= MAX_AGENTS}
      onClick={editAgent}
    >
      Add agent
    </Button>
  );
}

export function Roster() {
  // An empty capacity line is left out, and so is any line while tasks are not told of.
  const slots = capacityLine(capacity.value);
  if (isUnread.value) return null;
  return (
    <>
      {agents.value.length > 0 ? (
        <ul class="card list roster">
          {agents.value.map((agent) => (
            <AgentCard key={agent.id} agent={agent} />
          ))}
        </ul>
      ) : (
        <EmptyState icon="agents">
          <strong class="first-agent">Create your first agent</strong>{' '}
          {forThisComputer(
            'Choose a coding app on this Mac, a direct API provider, or a local model. Your linked project stays selected.',
          )}
        </EmptyState>
      )}
      {slots && tellsOfTasks.value && <p class="caption">{slots}</p>}
    </>
  );
}

/**
 * Name and runtime stay visible when the pill and the workload are withheld. The buttons repeat on
 * each card, so their labels carry the agent's name to tell them apart for screen readers. Both
 * are busy until the folder is ready, as editing and opening act on it.
 */
function AgentCard({ agent }: { agent: ListedAgent }) {
  const { name } = agent;
  const pill = agentPill(agent);
  return (
    <li class="agent-card" aria-label={name}>
      <Mark size={32} />
      <div class="agent-card-text">
        <div class="cluster">
          <h3>{name}</h3>
          {tellsOfTasks.value && <Badge tone={pill.tone}>{pill.text}</Badge>}
        </div>
        <p>{runtimeLabel(agent, endpoints.value)}</p>
        {tellsOfTasks.value && <p>{workloadLine(agent)}</p>}
      </div>
      <Button aria-label={`Edit ${name}`} busy={!ready.value} onClick={() => editAgent(agent)}>
        Edit
      </Button>
      <Button kind="primary" aria-label={`Open ${name} tasks`} busy={!ready.value} onClick={() => openAgent(agent.id)}>
        Open tasks
      </Button>
    </li>
  );
}
