/*
 * Draws the agents page, with the heading and preview card at once and the user's agents only when
 * foldersChecked is set. The parts take no data from here, apart from the status line, which is
 * told to show rosterStatus.
 */
import { Group } from '../windows/look/layout/Group.tsx';
import { Heading } from '../windows/look/layout/Heading.tsx';
import { foldersChecked } from './models/folder/folder-state.ts';
import { ProjectActions, ProjectChooser, RefreshButton } from './models/folder/ProjectChooser.tsx';
import { StatusLine } from './models/folder/StatusLine.tsx';
import { rosterStatus } from './models/folder/status-lines.ts';
import { PreviewCard } from './preview/PreviewCard.tsx';
import { AgentForm } from './tasks/agents/AgentForm.tsx';
import { AddAgentButton, Roster } from './tasks/agents/Roster.tsx';

export function AgentsScreen() {
  return (
    <>
      <Heading subtitle="Create an agent, choose its project and model, and start a task.">Agents</Heading>
      <PreviewCard />
      {foldersChecked.value && <YourAgents />}
    </>
  );
}

/**
 * Kept apart so that the chooser, roster and form are not rendered at all before the folders are
 * checked.
 */
function YourAgents() {
  return (
    <Group title="Your agents" kicker="On this computer" actions={<AddAgentButton />}>
      <div class="stack">
        <ProjectChooser>
          <RefreshButton />
          <ProjectActions />
        </ProjectChooser>
        <StatusLine place={rosterStatus} />
        <Roster />
        <AgentForm />
      </div>
    </Group>
  );
}
