/*
 * Runs the project step of setup as a chain of views picked from projectLink's state: choose a
 * mode, then a notice if there are no accounts, otherwise the form and after it the confirmation.
 * ProjectsView makes that choice on each draw, so the buttons change shared state or send a
 * progress action instead of navigating. ModeView frames both the notice and the form, which gives
 * them the same ways back and out.
 */
import type { ComponentChildren } from 'preact';
import type { SetupProgress } from '../../bridge/records/setup.ts';
import { IconTile } from '../../look/art/IconTile.tsx';
import type { IconName } from '../../look/art/icon-paths.ts';
import { EmptyState } from '../../look/feedback/EmptyState.tsx';
import { Card, CardButton } from '../../look/layout/Card.tsx';
import { List, Row } from '../../look/layout/List.tsx';
import { ActionButton, BackButton } from '../frame/ActionButton.tsx';
import { useSetup } from '../frame/use-setup.ts';
import { View } from '../frame/View.tsx';
import type { ProjectMode } from '../state/project-link.ts';
import { ConfirmLinkView } from './ConfirmLinkView.tsx';
import { FolderPath } from './FolderPath.tsx';
import { ProjectForm } from './ProjectForm.tsx';
import './views.css';

/**
 * Shared by ModeChoiceView and ModeView, so the heading stays the same when a mode is chosen.
 */
const HEAD = {
  heading: 'Give your agents project context',
  subtitle: 'Link a local folder to a Vextal project so your agents can find the right shared context.',
};

/**
 * The order of the tests matters. An empty account list counts as a problem only after a mode was
 * chosen, because choosing one is what asks for the catalog. A deferred project hides the saved
 * linkedRoot, so an earlier link is not offered once the user has put the step off.
 */
export function ProjectsView({ saved }: { saved: SetupProgress }) {
  const { projectLink } = useSetup();
  const mode = projectLink.mode.value;
  if (!mode) return <ModeChoiceView linkedRoot={saved.projectDeferred ? null : saved.linkedRoot} />;
  if (projectLink.accounts.value.length === 0) return <NoCatalogView mode={mode} />;
  return projectLink.confirming.value ? <ConfirmLinkView /> : <FormView />;
}

/**
 * Keeping an earlier link sends 'project-linked' with the saved root straight to progress, past
 * the form and its confirmation.
 */
function ModeChoiceView({ linkedRoot }: { linkedRoot: string | null }) {
  const { progress, projectLink } = useSetup();
  return (
    <View
      {...HEAD}
      back={<BackButton does={() => progress.send({ action: 'start' })} />}
      onward={<ActionButton does={() => projectLink.skip()}>Set up later →</ActionButton>}
    >
      <div class="project-modes">
        <ModeChoice
          mode="existing"
          icon="folder"
          title="Choose existing project"
          hint="Connect a folder to a project in your account."
        />
        <ModeChoice
          mode="new"
          icon="folder-plus"
          title="Create a named project"
          hint="Start a project with a name you choose."
        />
      </div>
      <p class="caption">
        Choose any folder on this computer. Prefer to do this later? No project will be created or selected.
      </p>
      {linkedRoot && (
        <List>
          <Row
            lead={<IconTile name="link" tone="ok" />}
            title={
              <>
                Previously linked: <FolderPath root={linkedRoot} />
              </>
            }
            actions={
              <ActionButton does={() => progress.send({ action: 'project-linked', root: linkedRoot })}>
                Keep this link
              </ActionButton>
            }
          />
        </List>
      )}
    </View>
  );
}

/**
 * The click goes through run, and both cards are disabled while busy is set, so the other mode
 * cannot be picked while the first choice is still being handled.
 */
function ModeChoice({ mode, icon, title, hint }: { mode: ProjectMode; icon: IconName; title: string; hint: string }) {
  const { run, busy, projectLink } = useSetup();
  return (
    <CardButton disabled={busy.value} onClick={() => run(() => projectLink.chooseMode(mode))}>
      <IconTile name={icon} tone="accent" />
      <strong>{title}</strong>
      <span class="muted">{hint}</span>
    </CardButton>
  );
}

/**
 * Retry chooses the same mode again, which asks for the catalog once more. When accounts arrive,
 * ProjectsView draws the form in place of this view.
 */
function NoCatalogView({ mode }: { mode: ProjectMode }) {
  const { projectLink } = useSetup();
  const retry = (
    <ActionButton kind="primary" does={() => projectLink.chooseMode(mode)}>
      Retry
    </ActionButton>
  );
  return (
    <ModeView mainButton={retry}>
      <Card>
        <EmptyState icon="globe">
          Project choices are unavailable. Retry when you’re online, or continue without linking.
        </EmptyState>
      </Card>
    </ModeView>
  );
}

/**
 * The button follows canReview, the same condition that the name field's Enter key checks.
 */
function FormView() {
  const { projectLink } = useSetup();
  const review = (
    <ActionButton kind="primary" disabled={!projectLink.canReview} does={() => projectLink.review()}>
      Review link →
    </ActionButton>
  );
  return (
    <ModeView mainButton={review}>
      <ProjectForm />
    </ModeView>
  );
}

/** What follows the choice of a mode: it can be taken back, or the whole step put off. */
function ModeView({ mainButton, children }: { mainButton: ComponentChildren; children: ComponentChildren }) {
  const { projectLink } = useSetup();
  return (
    <View
      {...HEAD}
      back={<BackButton does={() => projectLink.close()} />}
      onward={
        <>
          <ActionButton kind="quiet" does={() => projectLink.skip()}>
            Set up later
          </ActionButton>
          {mainButton}
        </>
      }
    >
      {children}
    </View>
  );
}
