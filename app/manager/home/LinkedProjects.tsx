/*
 * Shows the projects linked on this computer, in one of three forms: a spinner until the first
 * catalog answer, a single line when there is nothing to list, or the rows. The choice between the
 * last two, and the footnote, come from projectList, so this code holds no limits or wording for
 * them.
 */
import { formatCount } from '../../windows/copy/format-count.ts';
import { IconTile } from '../../windows/look/art/IconTile.tsx';
import { Button } from '../../windows/look/controls/Button.tsx';
import { EmptyState } from '../../windows/look/feedback/EmptyState.tsx';
import { Spinner } from '../../windows/look/feedback/Progress.tsx';
import { Card } from '../../windows/look/layout/Card.tsx';
import { Group } from '../../windows/look/layout/Group.tsx';
import { List, Row } from '../../windows/look/layout/List.tsx';
import { showView } from '../frame/navigation.ts';
import { awaitsProjects, projectSummary } from './home-state.ts';
import { projectList } from './home-texts.ts';
import { type LinkedProject, projectKey } from './project-summary.ts';

export function LinkedProjects() {
  const viewProjects = (
    <Button kind="quiet" size="small" onClick={() => showView('projects')}>
      View projects
    </Button>
  );
  // Projects is mounted only after an answer. A null catalog counts as one, so a failed load ends
  // the spinner and shows the line instead.
  return (
    <Group title="Linked projects" actions={viewProjects}>
      {awaitsProjects.value ? (
        <Card class="home-waiting">
          <Spinner />
          Checking linked projects…
        </Card>
      ) : (
        <Projects />
      )}
    </Group>
  );
}

/**
 * The warning icon goes with a line only. An unavailable summary that still has projects shows its
 * rows, with no warning here.
 */
function Projects() {
  const { unavailable } = projectSummary.value;
  const { projects, line, footnote } = projectList(projectSummary.value);
  return (
    <>
      {line ? (
        <Card>
          <EmptyState icon={unavailable ? 'warn' : 'folder-plus'}>{line}</EmptyState>
        </Card>
      ) : (
        <List>
          {projects.map((project) => (
            <ProjectRow key={projectKey(project)} {...project} />
          ))}
        </List>
      )}
      {footnote && <p class="caption">{footnote}</p>}
    </>
  );
}

/**
 * The folder count is at least one, since projects without a usable folder are dropped from the
 * summary.
 */
function ProjectRow({ name, accountName, folderCount }: LinkedProject) {
  return (
    <Row
      lead={<IconTile name="folder" tone="accent" />}
      title={<OneLine text={name} />}
      detail={<OneLine text={accountName} />}
      actions={<span class="caption">{formatCount(folderCount, 'linked folder')}</span>}
    />
  );
}

/**
 * Long names are cut to fit the row, so the title attribute keeps the full text within reach.
 */
function OneLine({ text }: { text: string }) {
  return (
    <p class="truncate" title={text}>
      {text}
    </p>
  );
}
