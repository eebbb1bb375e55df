/*
 * Draws the projects screen from shared values kept by the loading and search modules. Typing goes
 * through applyProjectFilter, which the match count and the hidden state of cards then reflect;
 * linking and scanning are started from the top actions. Summary shows progress or the state of
 * the tree, Cards draws the accounts and folders, and failures appear in one error line fed by
 * projectErrors.
 */
import { useRef } from 'preact/hooks';
import { Button } from '../../windows/look/controls/Button.tsx';
import { Field, TextInput } from '../../windows/look/controls/Field.tsx';
import { StatusDot } from '../../windows/look/feedback/Badge.tsx';
import { EmptyState } from '../../windows/look/feedback/EmptyState.tsx';
import { ErrorLine } from '../../windows/look/feedback/ErrorLine.tsx';
import { Spinner } from '../../windows/look/feedback/Progress.tsx';
import { Card } from '../../windows/look/layout/Card.tsx';
import { Heading } from '../../windows/look/layout/Heading.tsx';
import { FolderCard } from './folders/FolderCard.tsx';
import { linkFolder } from './link-folder.ts';
import { loadingProjects, loadProjects, projectErrors, projectTree, remoteControlSettings } from './load-projects.ts';
import { applyProjectFilter, isSearching, searchCounts, searchText, workspaceMatches } from './search.ts';
import { projectsSummary } from './summary.ts';
import { AccountTree } from './tree/AccountTree.tsx';
import { UnlinkedFolders } from './tree/UnlinkedFolders.tsx';
import './projects.css';

export function ProjectsScreen() {
  const search = useRef<HTMLInputElement>(null);
  // Can be empty, in which case neither the line of matches nor the card for zero matches is
  // drawn: the check below is for exactly 0.
  const counts = searchCounts.value;
  // The button that calls this sits in the card for zero matches. Focus moves to the search field
  // so that the keyboard keeps a place when that card goes.
  const clearSearch = () => {
    applyProjectFilter('');
    search.current?.focus();
  };
  return (
    <>
      <Heading
        subtitle="Browse Personal and Organization projects, then see which local workspace and Git worktrees are connected on this computer."
        actions={<TopActions />}
      >
        Projects
      </Heading>
      <div class="stack">
        <Field label="Find a project or folder">
          <TextInput
            ref={search}
            placeholder="Project, account, repository or folder path"
            spellcheck={false}
            value={searchText.value}
            onChange={applyProjectFilter}
          />
        </Field>
        <div class="projects-lines">
          <p role="status">
            <Summary />
          </p>
          <p role="status" class="muted">
            {counts && `${counts.shown} of ${counts.total} projects and folders match`}
          </p>
        </div>
        {projectTree.value && !remoteControlSettings.value.available && (
          <p class="caption">
            For browser and phone task control, open Settings → Paired devices and review access for the project.
            Pairing and project access are separate steps.
          </p>
        )}
        <ErrorLine place={projectErrors} />
        <Cards />
        {counts?.shown === 0 && (
          <Card>
            <EmptyState icon="folder" actions={<Button onClick={clearSearch}>Clear search</Button>}>
              Nothing matches “{searchText.value.trim()}”. Check the spelling, or use “Link a folder” to add it.
            </EmptyState>
          </Card>
        )}
      </div>
    </>
  );
}

/**
 * Scan again passes true to loadProjects, whereas the reloads after a folder action pass nothing.
 * Keep the arrow function, or the click event would become the argument.
 */
function TopActions() {
  return (
    <>
      <Button kind="primary" icon="folder-plus" busy={linkFolder.busy.value} onClick={linkFolder.run}>
        Link a folder
      </Button>
      <Button icon="refresh" busy={loadingProjects.value} onClick={() => loadProjects(true)}>
        Scan again
      </Button>
    </>
  );
}

/** A load shows in the summary's own line, so that nothing under it moves. */
function Summary() {
  // Loading is checked first, so during a rescan the spinner replaces the old summary, while Cards
  // goes on drawing whatever tree is held.
  if (loadingProjects.value) {
    return (
      <span class="cluster muted">
        <Spinner />
        Loading workspaces…
      </span>
    );
  }
  // Before a first tree there is nothing to sum up, and the line stays empty.
  const summary = projectTree.value && projectsSummary(projectTree.value);
  return summary ? <StatusDot tone={summary.tone}>{summary.text}</StatusDot> : null;
}

function Cards() {
  const tree = projectTree.value;
  // No tree means not loaded yet or failed, which differs from a loaded tree with nothing in it,
  // so the empty message must not appear here.
  if (!tree) return null;
  if (tree.accounts.length === 0 && tree.workspaces.length === 0) {
    // During a search this stays silent, because the screen has its own card for zero matches and
    // two empty messages would contradict each other.
    return isSearching.value ? null : (
      <Card>
        <EmptyState icon="folder-plus">No projects or local workspaces found yet.</EmptyState>
      </Card>
    );
  }
  // Folders that do not match are hidden, not left out of the list, so they stay mounted and an
  // opened disclosure is not reset by a search.
  return (
    <>
      {tree.accounts.map((account) => (
        <AccountTree key={account.id} account={account} />
      ))}
      {tree.unreadWorkspaces.map((workspace) => (
        <FolderCard key={workspace.owner_root} workspace={workspace} hidden={!workspaceMatches(workspace)} />
      ))}
      <UnlinkedFolders workspaces={tree.unlinkedWorkspaces} />
    </>
  );
}
