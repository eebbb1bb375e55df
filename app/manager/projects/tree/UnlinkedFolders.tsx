/*
 * Shows the folders that belong to no project, split by partitionUnlinkedWorkspaces into those
 * that need a decision and those merely found. The first group is always laid out in full, while
 * the second sits in a fold and starts with a short preview of the most recent. A search overrides
 * the preview and filters both groups with workspaceMatches.
 */
import { signal } from '@preact/signals';
import { IconTile } from '../../../windows/look/art/IconTile.tsx';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Group } from '../../../windows/look/layout/Group.tsx';
import { FolderCard } from '../folders/FolderCard.tsx';
import type { LogicalWorkspace } from '../model/logical-workspace.ts';
import { partitionUnlinkedWorkspaces } from '../model/project-tree.ts';
import { isSearching, workspaceMatches } from '../search.ts';
import { Fold } from './Fold.tsx';

/**
 * The button's collapsed wording spells out this number, so the two must change together.
 */
const DISCOVERED_FOLDER_PREVIEW = 5;

/**
 * Kept at module level, so the choice outlives an unmount of the list and ends with a reload of
 * the page.
 */
const allFoundShown = signal(false);

export function UnlinkedFolders({ workspaces }: { workspaces: LogicalWorkspace[] }) {
  const { needsLinking, discovered } = partitionUnlinkedWorkspaces(workspaces);
  return (
    <>
      {needsLinking.length > 0 && <NeedsLinking workspaces={needsLinking} />}
      {discovered.length > 0 && <FoundFolders workspaces={discovered} />}
    </>
  );
}

/**
 * Cards that do not match are hidden one by one, and the wrapper goes too when none is left, so no
 * bare heading remains.
 */
function NeedsLinking({ workspaces }: { workspaces: LogicalWorkspace[] }) {
  return (
    <div class="needs-linking" hidden={!workspaces.some(workspaceMatches)}>
      <Group title="Needs linking">
        <p class="muted">These folders are missing or have an existing or conflicting project link to review.</p>
        {workspaces.map((workspace) => (
          <FolderCard key={workspace.owner_root} workspace={workspace} hidden={!workspaceMatches(workspace)} />
        ))}
      </Group>
    </div>
  );
}

function FoundFolders({ workspaces }: { workspaces: LogicalWorkspace[] }) {
  const count = workspaces.length;
  // With 8 folders this is 3, and the button reads "Show all 8 found folders (3 more)". With 5 or
  // fewer it is zero or negative, and there is no button.
  const more = count - DISCOVERED_FOLDER_PREVIEW;
  const expanded = allFoundShown.value;
  // The place is the index after sorting, so the preview holds the latest folders. A search
  // ignores it: a match in ninth place is still shown.
  const isShown = (workspace: LogicalWorkspace, place: number) =>
    isSearching.value ? workspaceMatches(workspace) : expanded || place < DISCOVERED_FOLDER_PREVIEW;
  const head = (
    <>
      <IconTile name="folder" />
      <span class="fold-title">Folders found on this computer ({count})</span>
    </>
  );
  // The sort works on a copy, because the array belongs to the caller.
  return (
    <Fold group="found" hidden={!workspaces.some(workspaceMatches)} head={head}>
      <div class="project-node stack">
        <p class="muted">
          Folders your coding apps have opened. Nothing here needs action: link one when you want to use it with Vextal
          and leave the rest.
        </p>
        {workspaces
          .toSorted((a, b) => workspaceLastSeen(b) - workspaceLastSeen(a))
          .map(
            (workspace, place) =>
              isShown(workspace, place) && <FolderCard key={workspace.owner_root} workspace={workspace} />,
          )}
        {more > 0 && !isSearching.value && (
          <div>
            <Button aria-expanded={expanded} onClick={() => (allFoundShown.value = !expanded)}>
              {expanded ? 'Show only the 5 most recent' : `Show all ${count} found folders (${more} more)`}
            </Button>
          </div>
        )}
      </div>
    </Fold>
  );
}

/**
 * The latest sighting among the checkouts, in milliseconds. A missing or unreadable date parses to
 * NaN and becomes 0, since one NaN would spoil the maximum and the sort. The leading 0 covers a
 * folder without checkouts, where Math.max alone gives -Infinity. Such folders sort last.
 */
function workspaceLastSeen({ checkouts }: LogicalWorkspace): number {
  return Math.max(0, ...checkouts.map(({ last_seen_at }) => Date.parse(last_seen_at ?? '') || 0));
}
