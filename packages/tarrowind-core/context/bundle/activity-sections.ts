/*
 * Turns the activity part of a resolve payload into Markdown lines, so that an agent learns what
 * other sessions are deploying, building or editing before it acts. renderActivitySections is the
 * one entry point: it hands one bundle field to each section builder and joins the results. A
 * builder returns no lines when it has nothing to report; otherwise it returns a heading, its
 * entries and a closing blank line. No state is kept between sections, so their order matters to
 * the reader alone. Small formatters at the end give the sections the same wording for components,
 * actors and ages.
 */
import type {
  Actor,
  CollisionWarning,
  ConcurrentWork,
  DeployInProgress,
  DeployWaiter,
  EditConflict,
  QueuedDeploy,
  RecentFileEdit,
  ResolveBundle,
  WorkInFlight,
} from '@tarrowind/shared/app-records/resolve-payload.ts';
import { actorLabel, around, lineIfAny } from './blocks/text-helpers.ts';
import { isDeployCommand } from './deploy-command.ts';

/** What other sessions are doing on the project right now, in the Markdown form. */
export function renderActivitySections(bundle: ResolveBundle): string[] {
  // Spreading an empty result adds nothing, not even a blank line, so a quiet project yields an
  // empty array. Because each non-empty section ends with its own blank line, no separator is
  // needed here, and a new section must keep to that.
  return [
    ...deploysInProgress(bundle.deploy_in_progress),
    ...deployQueue(bundle.deploy_waiters),
    ...ownParkedDeploy(bundle.queued_deploy),
    ...workInFlight(bundle.work_in_flight),
    ...editOwnership(bundle.edit_conflicts),
    ...collisionWarnings(bundle.collision_warnings),
    ...concurrentWork(bundle.concurrent_work),
    ...recentEdits(bundle.recent_file_edits),
  ];
}

/**
 * An undefined field counts as an empty list through the parameter default, and the length check
 * then leaves out the heading too. The other list sections follow the same pattern.
 */
function deploysInProgress(deploys: DeployInProgress[] = []): string[] {
  if (deploys.length === 0) return [];
  return [
    '## DEPLOY IN PROGRESS',
    '',
    `# ${deploys.length} other agent(s) appear to be mid-deploy on this project right now.`,
    '# A waiter is queued in acquire — do not start a second zip. The holder finishing is what unblocks the line.',
    ...deploys.map(
      ({ session_short, component, minutes_ago, task }) =>
        `  - agent ${session_short} · ${where(component)} · ${ago(minutes_ago)} · task: ${task}`,
    ),
    '',
  ];
}

function deployQueue(allWaiters: DeployWaiter[] = []): string[] {
  // Waiters whose task is not a deploy command are dropped before anything is counted. With three
  // waiters of which one has another kind of task, the heading says 2 and two lines follow.
  const waiters = allWaiters.filter(({ task }) => isDeployCommand(task));
  if (waiters.length === 0) return [];
  return [
    '## DEPLOY QUEUE (not yours)',
    '',
    `# ${waiters.length} other agent(s) already have a ship parked. Do not run their command.`,
    '# Do not start a second deploy of the same service and commit.',
    '# Merging or pushing does not deploy, and it does not belong in this queue.',
    ...waiters.map((waiter) => {
      // A release label comes first, then the bare service, then nothing. Release "r7" of service
      // "api" gives " · release r7 (api)"; without a release id it gives " · api". The fallback is
      // needed because releaseLabel is empty without an id, even when the service is known.
      const release = around(' · release ', releaseLabel(waiter)) || around(' · ', waiter.service);
      return `  - agent ${waiter.session_short} · ${waiter.status} · queued ${waiter.minutes_queued}m${release} · task: ${waiter.task}`;
    }),
    '',
  ];
}

/**
 * Covers the session's own place in the queue, unlike deployQueue, which lists other agents. The
 * same isDeployCommand test applies, so a parked task of another kind prints nothing.
 */
function ownParkedDeploy(deploy: QueuedDeploy | null | undefined): string[] {
  if (!deploy || !isDeployCommand(deploy.task)) return [];
  // Built once for both outcomes below. The release line disappears when there is no release id,
  // while the command itself is printed in either case.
  const command = [...lineIfAny(around('# Release: ', releaseLabel(deploy))), `#   ${deploy.task}`];
  // Any status other than "ready" gets the waiting text, including one that this code does not
  // know. An unfamiliar status therefore tells the agent to wait, not to run the command.
  if (deploy.status !== 'ready') {
    return [
      '## QUEUED DEPLOY',
      '',
      `# You are in line (${deploy.minutes_queued}m). Do not retry the zip. The next turn names YOUR PARKED DEPLOY when the lease drops, and only if the user asked for this ship.`,
      ...command,
      '',
    ];
  }
  // Reached when the status is "ready". The two SHA lines at the end depend on a recorded git_sha,
  // since without one there is no value to compare HEAD with.
  return [
    '## YOUR PARKED DEPLOY',
    '',
    '# The lease is free for a deploy you already parked. Run it only if the user asked you to ship this service and HEAD still matches the SHA.',
    '# If the same service and commit is already running, stop.',
    ...command,
    ...(deploy.git_sha
      ? [
          `# SHA at queue: ${deploy.git_sha}`,
          '# If HEAD still matches, ship. If HEAD drifted, stop and re-evaluate — do not ship a different tree.',
        ]
      : []),
    '',
  ];
}

/**
 * flatMap keeps the details of a pull request directly below its own line: first the overlap
 * warning, then its proposals. Those details are indented by four spaces against two for the
 * entry, which is how a reader tells whose they are.
 */
function workInFlight(pullRequests: WorkInFlight[] = []): string[] {
  if (pullRequests.length === 0) return [];
  return [
    '## ALREADY BUILT / IN FLIGHT — CHECK BEFORE YOU BUILD',
    '',
    `# ${pullRequests.length} PR(s) look semantically close to your task. READ THESE FIRST —`,
    '# you may be about to rebuild merged work or duplicate an open PR. If one covers',
    '# your task, stop and extend/rebase onto it instead of starting fresh.',
    ...pullRequests.flatMap((request) => [
      pullRequestLine(request),
      ...overlapWarning(request),
      ...(request.proposals ?? []).map(
        ({ title, kind }) => `    # proposed (unreviewed) from this PR: "${title}" [${kind}]`,
      ),
    ]),
    '',
  ];
}

function pullRequestLine(request: WorkInFlight): string {
  const { state, number, author_login, head_ref, repo_full_name, age_days, title, url } = request;
  const name = `${state.toUpperCase()} #${number}${around(' by ', author_login)}${around(' (', head_ref, ')')}`;
  // A match by paths alone shows "path match" in place of a score. A match of "both" still shows
  // its similarity here, and its paths come from overlapWarning on the following line.
  const match = request.match === 'paths' ? 'path match' : `sim ${request.similarity}`;
  return `  - ${name} · ${repo_full_name} · ${age_days}d ago · ${match} · ${title}${around(' · ', url)}`;
}

function overlapWarning({ match, overlap_paths = [], state }: WorkInFlight): string[] {
  // Both conditions must hold: the match involves paths, and at least one path is listed. A
  // similarity match that happens to carry overlap_paths gets no warning.
  if ((match !== 'paths' && match !== 'both') || overlap_paths.length === 0) return [];
  const overlap = `    ⚠ touches your working area: ${overlap_paths.join(', ')}`;
  // Merged or closed work gets the overlap line alone. The two further lines say that the pull
  // request is unmerged, which holds for the open state.
  if (state !== 'open') return [overlap];
  return [
    overlap,
    '    # This PR is unmerged — its conventions are NOT in the codebase you see.',
    '    # Read the PR before building anything under those paths.',
  ];
}

function editOwnership(conflicts: EditConflict[] = []): string[] {
  if (conflicts.length === 0) return [];
  return [
    '## ACTIVE EDIT OWNERSHIP — RESOLUTION REQUIRED',
    '',
    '# These are transactional broker conflicts, not historical warnings. Do not bypass them with a host Accept.',
    ...conflicts.map(({ id, path, role, contender_session_short, owner_session_short }) => {
      // Names the opposite party, since the reader's own role is already in the line. An owner
      // sees the waiter's session, and any other role sees the owner's.
      const other = role === 'owner' ? `waiter ${contender_session_short}` : `owner ${owner_session_short}`;
      return `  - ${path} · you are ${role} · ${other} · conflict ${id}`;
    }),
    '# Use vextal_edit_coordination with yield, handoff, reconciled, or takeover-after-release.',
    '',
  ];
}

function collisionWarnings(warnings: CollisionWarning[] = []): string[] {
  if (warnings.length === 0) return [];
  // Unlike the other sections, the blank line is inside flatMap and follows each warning, so none
  // is added after the last one.
  return [
    '## COLLISION WARNINGS',
    '',
    ...warnings.flatMap(({ component, guidance, entries }) => [
      `# ${component ? where(component) : 'project-wide work'}`,
      `# ${guidance}`,
      ...entries.map((entry) => `  - ${whoAndWhen(entry)} · task: ${entry.task}`),
      '',
    ]),
  ];
}

function concurrentWork(entries: ConcurrentWork[] = []): string[] {
  if (entries.length === 0) return [];
  // An entry without a presence counts as live. Given one without presence, one "live" and one
  // "open_pr", the count is 2, yet all three are listed below. With no live entry the sentence
  // about the last 20 minutes is left out.
  const live = entries.filter(({ presence = 'live' }) => presence === 'live').length;
  return [
    '## CONCURRENT WORK',
    '',
    ...(live > 0
      ? [
          `# ${live} other session(s) resolved on this project in the last 20 min —`,
          '# co-activity, not contention: check the task before assuming overlap.',
        ]
      : []),
    ...entries.map((entry) => {
      const pullRequest = entry.presence === 'open_pr' ? around(' · continues in OPEN PR #', entry.open_pr_number) : '';
      return `  - ${where(entry.component)} · ${whoAndWhen(entry)}${pullRequest} · task: ${entry.task}`;
    }),
    '',
  ];
}

function recentEdits(edits: RecentFileEdit[] = []): string[] {
  if (edits.length === 0) return [];
  return [
    '## RECENTLY EDITED BY OTHERS',
    '',
    `# ${edits.length} file(s) other sessions edited on this project in the last 15 min —`,
    '# the file-level heads-up. Re-read these before you edit them.',
    ...edits.map((edit) => `  - ${edit.path} · ${whoAndWhen(edit)}`),
    '',
  ];
}

/**
 * The service is part of the suffix of the release id, so it appears only together with an id.
 * Callers test the empty result to choose another wording.
 */
function releaseLabel({ release_id, service }: QueuedDeploy): string {
  return around('', release_id, around(' (', service, ')'));
}

function where(component: string | null | undefined): string {
  return component ? `component "${component}"` : 'project-wide';
}

/**
 * The two parts are joined without a space or dot, so any separator has to come from actorLabel.
 */
function whoAndWhen(entry: Actor): string {
  return actorLabel(entry) + ago(entry.minutes_ago);
}

/**
 * The ?? operator keeps a real zero: 0 gives "0m ago", while a missing age gives "?m ago".
 */
function ago(minutes: number | undefined): string {
  return `${minutes ?? '?'}m ago`;
}
