/*
 * Condenses session and project activity into a short packet and writes it as a "CURRENT WORK"
 * text block. buildResumePacket picks, limits and clips the values, hasResumePacket judges whether
 * they amount to anything, and renderResumePacket turns them into lines. Absent values travel as
 * undefined or empty lists and leave no line behind. The functions keep no state, so the result
 * depends on the input alone, including the order of its lists.
 */
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';

interface Note {
  title: string;
  body: string;
}

export interface ResumePacketInput {
  projectName?: string;
  branch?: string;
  agentKind?: string;
  /** Only the first is read. */
  sessionWorking?: readonly Note[] | undefined;
  /**
   * Order matters: the first open item is taken, or the first of any state when none is open.
   */
  workInFlight?: readonly { state: string; number: number; title: string; head_ref?: string | null }[] | undefined;
  recentFileEdits?: readonly { path: string; same_user?: boolean; minutes_ago?: number }[] | undefined;
  decisions?: readonly Note[] | undefined;
  editConflicts?: readonly { path: string; role: string; reason: string }[] | undefined;
  deployInProgress?: readonly { session_short: string; minutes_ago?: number }[] | undefined;
  collisionWarnings?: readonly { component?: string | null; guidance: string }[] | undefined;
  openThreads?: readonly Note[] | undefined;
  /**
   * Names the active feature only when there is no work in flight.
   */
  activeComponent?: string | null;
}

/** The work under way, which an agent reads before any ranked memory. */
export interface ResumePacket {
  project?: string | undefined;
  objective?: string | undefined;
  activeFeature?: string | undefined;
  branch?: string | undefined;
  ownerOrAgent?: string | undefined;
  /** What this user edited. */
  relevantFiles: string[];
  /** What other sessions edited. */
  recentChanges: string[];
  recentDecisions: string[];
  blockers: string[];
  nextAction?: string | undefined;
  lastCheckpoint?: string | undefined;
  /** May hold several lines. */
  status?: string | undefined;
  /** The inputs that contributed. */
  sourceVersions: string[];
}

/**
 * Takes the leading entries of each list without sorting, so the caller's order decides what
 * survives the limits.
 */
export function buildResumePacket(input: ResumePacketInput): ResumePacket {
  // An empty body lets the section and timestamp lookups run and find nothing.
  const note = input.sessionWorking?.[0]?.body ?? '';
  const workItem = input.workInFlight?.find(({ state }) => state === 'open') ?? input.workInFlight?.[0];
  const edits = input.recentFileEdits ?? [];
  // An edit whose same_user is missing is not claimed for this user; it falls to the other
  // sessions.
  const ownPaths = edits.filter((edit) => edit.same_user === true).map((edit) => edit.path);
  const othersEdits = edits.filter((edit) => edit.same_user !== true);
  const decisions = input.decisions ?? [];
  const blockers = blockersOf(input);
  const thread = input.openThreads?.[0];

  // Own paths lose their duplicates before the cut to eight, so repeated edits of one file use one
  // place. Blockers are cut to five before blank ones are dropped, so fewer may remain. The
  // sources are judged by the uncut inputs.
  return {
    project: clipResumeText(input.projectName),
    objective: markdownSection(note, 'Current task'),
    activeFeature: clipResumeText(workItem ? `#${workItem.number} ${workItem.title}` : input.activeComponent),
    branch: clipResumeText(input.branch) ?? clipResumeText(workItem?.head_ref),
    ownerOrAgent: clipResumeText(input.agentKind),
    relevantFiles: [...new Set(ownPaths)].slice(0, 8),
    recentChanges: othersEdits.slice(0, 5).map((edit) => edit.path + minutesAgo(edit.minutes_ago)),
    recentDecisions: decisions.slice(0, 3).map((decision) => decision.title),
    blockers: blockers.slice(0, 5).flatMap((blocker) => clipResumeText(blocker, 200) ?? []),
    nextAction: clipResumeText(thread?.title),
    lastCheckpoint: checkpointTimestamp(note),
    status: markdownSection(note, 'Latest exchange'),
    sourceVersions: [
      note ? 'session_working' : '',
      workItem ? 'work_in_flight' : '',
      ownPaths.length > 0 ? 'recent_file_edits' : '',
      decisions.length > 0 ? 'decisions' : '',
      blockers.length > 0 ? 'blockers' : '',
      thread ? 'open_threads' : '',
    ].filter(Boolean),
  };
}

/** Whether the packet holds anything worth showing. */
export function hasResumePacket({ objective, activeFeature, nextAction, blockers, relevantFiles }: ResumePacket) {
  // Project, branch, decisions and the edits of others are only supporting details and do not
  // justify a packet by themselves.
  return Boolean(objective || activeFeature || nextAction) || blockers.length > 0 || relevantFiles.length > 0;
}

export function renderResumePacket(packet: ResumePacket): string {
  // The helpers return arrays, so spreading an absent value adds no line at all. The heading is
  // written even for an empty packet, and the final empty string gives the text its closing
  // newline.
  return [
    '## CURRENT WORK — resume here',
    '# Assembled from session + project activity, NOT semantic rank. This is',
    '# what was in flight; the sections below are supporting context.',
    '',
    ...field('project', packet.project),
    ...field('objective', packet.objective),
    ...field('active_feature', packet.activeFeature),
    ...field('branch', packet.branch),
    ...field('owner_or_agent', packet.ownerOrAgent),
    ...list('relevant_files:', packet.relevantFiles),
    ...list('recent_changes (other sessions):', packet.recentChanges),
    ...list('recent_decisions:', packet.recentDecisions),
    ...list('blockers:', packet.blockers),
    ...field('next_action', packet.nextAction),
    ...field('last_checkpoint', packet.lastCheckpoint),
    ...(packet.status ? ['status:', ...packet.status.split('\n').map((line) => `  ${line}`)] : []),
    ...field('# sources', packet.sourceVersions.join(', ')),
    '',
  ].join('\n');
}

/** The trimmed text in at most `limit` characters, or undefined when nothing is left of it. */
export function clipResumeText(text: string | null | undefined, limit = 400): string | undefined {
  const trimmed = text?.trim();
  // Blank text becomes undefined rather than an empty string, which lets a blank branch fall
  // through to the work item's head_ref.
  if (!trimmed) return undefined;
  // The limit counts UTF-16 units and includes the ellipsis, hence limit - 1: at 200, a text of
  // 201 letters keeps 199.
  return trimmed.length <= limit ? trimmed : `${firstUnits(trimmed, limit - 1).trimEnd()}…`;
}

/** The clipped text under a second-level heading, whatever its case. */
export function markdownSection(body: string, heading: string): string | undefined {
  const lines = body.split('\n');
  const wanted = `## ${heading.toLowerCase()}`;
  // Trimming also removes the carriage return of a CRLF line, which would otherwise prevent the
  // match.
  const start = lines.findIndex((line) => line.trim().toLowerCase() === wanted);
  if (start < 0) return undefined;
  // Lines are not trimmed here, so "### Details" or an indented "## " line does not end the
  // section.
  const end = lines.findIndex((line, index) => index > start && line.startsWith('## '));
  return clipResumeText(lines.slice(start + 1, end < 0 ? undefined : end).join('\n'));
}

/** The value of a session note's first "- updated_at:" line. */
export function checkpointTimestamp(body: string): string | undefined {
  // The gaps exclude newlines, so a value is never taken from the following line. It ends at the
  // first whitespace: "- updated_at: 2026-03-01 10:00" gives "2026-03-01".
  return /(?:^|\n)-[^\S\n]*updated_at:[^\S\n]*(\S+)/.exec(body)?.[1];
}

function blockersOf({ editConflicts, deployInProgress, collisionWarnings }: ResumePacketInput): string[] {
  // The order is a ranking, because buildResumePacket keeps the first five: after three conflicts
  // and one deploy there is room for one collision warning.
  return [
    ...(editConflicts ?? []).map(({ path, role, reason }) => `edit conflict on ${path} (${role}) — ${reason}`),
    ...(deployInProgress ?? []).map(
      (deploy) => `deploy in progress by ${deploy.session_short}${minutesAgo(deploy.minutes_ago)} — hold deploys`,
    ),
    ...(collisionWarnings ?? []).map(({ component, guidance }) =>
      component ? `collision in ${component} — ${guidance}` : guidance,
    ),
  ];
}

function minutesAgo(minutes: number | undefined): string {
  // The type test, unlike a truth test, keeps zero and writes "(0m ago)".
  return typeof minutes === 'number' ? ` (${minutes}m ago)` : '';
}

function field(key: string, value: string | undefined): string[] {
  // An empty string counts as absent, so a packet without sources gets no sources line.
  return value ? [`${key}: ${value}`] : [];
}

function list(heading: string, items: string[]): string[] {
  return items.length > 0 ? [heading, ...items.map((item) => `  - ${item}`)] : [];
}
