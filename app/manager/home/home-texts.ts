/** What Home says, given what the other screens know. */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { type AppUpdateState, updateNeedsAttention } from '../../windows/bridge/records/app-updates.ts';
import { formatCount } from '../../windows/copy/format-count.ts';
import type { IconName } from '../../windows/look/art/icon-paths.ts';
import type { Tone } from '../../windows/look/tone.ts';
import type { InventoryState } from '../frame/page-state.ts';
import type { ViewKey } from '../frame/section.ts';
import type { LinkedProject, ProjectSummary } from './project-summary.ts';

/**
 * Longest list that Home shows in full. The footnote uses the same constant, so its text follows a
 * change here.
 */
const LISTED_PROJECTS = 4;

/**
 * Everything that the texts depend on. Null for memory or update stands for a state not known,
 * which is worded differently from a known one or produces no item.
 */
export interface HomeFacts {
  summary: ProjectSummary;
  /**
   * Narrowed to the fields that are read, so tests can pass small objects.
   */
  statuses: Pick<IntegrationInspection, 'detected' | 'applicationPath' | 'vextalInstalled'>[];
  inventory: InventoryState;
  memory: Pick<NativeMemoryState, 'managed' | 'drift'> | null;
  update: Pick<AppUpdateState, 'phase' | 'detail'> | null;
}

export interface ProjectList {
  /**
   * At most LISTED_PROJECTS entries, in the order of the summary.
   */
  projects: LinkedProject[];
  /** Stands in place of an empty list. */
  line?: string;
  footnote?: string;
}

export interface Tile {
  label: string;
  value: string;
  copy: string;
  icon: IconName;
  /**
   * Doubles as the click target and as the key in the rendered list, so it must differ between
   * tiles.
   */
  view: ViewKey;
}

export interface Recommendation {
  title: string;
  copy: string;
  label: string;
  icon: IconName;
  tone: Tone;
  /**
   * Must differ between recommendations too, since Home uses it as the row key.
   */
  view: ViewKey;
}

/**
 * Tells "none" from "not known". An unavailable summary without projects gets a line that claims
 * nothing, and no footnote; a reliable empty one says that there are none yet. An unavailable
 * summary that still has projects is listed like any other.
 */
export function projectList({ projects, unavailable }: ProjectSummary): ProjectList {
  // Has to come before the plain empty check, which would otherwise tell the user that no projects
  // are linked when the catalog merely could not be read.
  if (unavailable && projects.length === 0) {
    const line = 'Open Projects to see your linked folders, or refresh to check for changes.';
    return { projects: [], line };
  }
  const footnote = 'Only projects with a folder on this computer appear here.';
  if (projects.length === 0) {
    const line =
      'No linked projects on this computer yet. Add a project to choose a folder and connect it to your workspace.';
    return { projects, line, footnote };
  }
  if (projects.length <= LISTED_PROJECTS) return { projects, footnote };
  // With 5 projects the first 4 stay and the footnote reads "Showing 4 of 5", counted from the
  // full list before the cut.
  return {
    projects: projects.slice(0, LISTED_PROJECTS),
    footnote: `Showing ${LISTED_PROJECTS} of ${projects.length} linked projects. View Projects for the full list.`,
  };
}

export function dashboardTiles(facts: HomeFacts): Tile[] {
  return [foldersTile(facts), connectionsTile(facts), memoryTile(facts)];
}

function foldersTile({ summary }: HomeFacts): Tile {
  // Sums over all projects, not just those listed: projects with 1 and 2 folders give "3 folders".
  // An unavailable summary discards the sum, as it may be incomplete.
  const folders = summary.projects.reduce((sum, project) => sum + project.folderCount, 0);
  return {
    label: 'Linked folders',
    value: summary.unavailable ? 'Not confirmed' : formatCount(folders, 'folder'),
    copy: 'Worktrees grouped with their main folder',
    icon: 'folder',
    view: 'projects',
  };
}

function connectionsTile({ inventory, statuses }: HomeFacts): Tile {
  // The const assertion keeps icon and view as literal types; widened to string, they would not
  // fit Tile after the spread.
  const tile = { label: 'App connections', icon: 'connections', view: 'integrations' } as const;
  // Statuses may already hold entries while the inventory is loading or has failed, so they are
  // not counted until it is ready.
  if (inventory !== 'ready') {
    const value = inventory === 'error' ? 'Check connections' : 'Checking…';
    return { ...tile, value, copy: 'Vextal integrations in your coding apps' };
  }
  const detected = statuses.filter((status) => status.detected);
  // Counted among detected apps only, so the first number can't exceed the one in the copy below
  // it. A null vextalInstalled counts as not installed.
  const installed = detected.filter((status) => status.vextalInstalled).length;
  // Apps with a path but no detection are kept apart and only mentioned in the note. One detected
  // app and one of these give "1 coding apps detected · 1 desktop app found without a command-line
  // connection".
  const desktopOnly = statuses.filter((status) => !status.detected && status.applicationPath).length;
  const note = desktopOnly
    ? ` · ${formatCount(desktopOnly, 'desktop app')} found without a command-line connection`
    : '';
  return { ...tile, value: `${installed} with Vextal`, copy: `${detected.length} coding apps detected${note}` };
}

function memoryTile({ memory }: HomeFacts): Tile {
  // Also yields a name when memory is null; the value below then ignores it and says "View
  // memory".
  const manager = memory?.managed ? 'Vextal' : 'Claude Code';
  return {
    label: 'Memory management',
    value: memory ? manager : 'View memory',
    copy: 'Claude Code memory on this computer',
    icon: 'memory',
    view: 'memory',
  };
}

/** What needs attention, the most pressing first. */
export function recommendations({ inventory, summary, memory, update }: HomeFacts): Recommendation[] {
  // Takes precedence over the phase: it alone decides the title and the danger tone, and makes the
  // item apply whatever the phase is.
  const unverified = updateNeedsAttention(update);
  // Array order is display order, and the filter at the end preserves it. Texts are built for all
  // candidates, even those that don't apply, so they must cope with null facts and zero counts.
  const candidates: (Recommendation & { applies: boolean })[] = [
    {
      applies: inventory === 'error',
      title: 'App connections could not be checked',
      copy: 'Open Connections to review the result and try again.',
      label: 'Connections',
      icon: 'connections',
      tone: 'warn',
      view: 'integrations',
    },
    {
      applies: summary.attentionCount > 0 && !summary.unavailable,
      title: 'Some project links need review',
      copy: `${formatCount(summary.attentionCount, 'folder')} to check for link or location changes.`,
      label: 'Review projects',
      icon: 'link',
      tone: 'warn',
      view: 'projects',
    },
    {
      applies: Boolean(memory?.drift),
      title: 'Memory settings changed',
      copy: 'Review the change before choosing how memory is managed.',
      label: 'Review memory',
      icon: 'memory',
      tone: 'warn',
      view: 'memory',
    },
    {
      applies: unverified || update?.phase === 'available' || update?.phase === 'ready',
      title: unverified ? 'App update could not be verified' : 'Tarrowind update available',
      copy: 'Review the update in Settings. You can keep working here.',
      label: 'View update',
      icon: 'download',
      tone: unverified ? 'danger' : 'info',
      view: 'updates',
    },
  ];
  return candidates.filter((candidate) => candidate.applies);
}
