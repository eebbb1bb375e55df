/** When a start is refused because something is in use: which tasks use it. */
import type { ActiveTaskEntry } from '@tarrowind/shared/agent/views/agents.ts';
import { dotted } from '../workspace/runtime-labels.ts';

interface Refused {
  agentId: string;
  root: string;
}

/**
 * `holds` decides whether one active task stands in the way of the refused start.
 */
interface Conflict {
  lead: string;
  holds(task: ActiveTaskEntry, refused: Refused): boolean;
}

const CONFLICTS = {
  NATIVE_CLI_WORKSPACE_BUSY: {
    lead: 'Working in this folder now',
    // Either folder may contain the other: `/work` and `/work/shop/api` both clash with
    // `/work/shop`.
    holds: ({ cli, cwd }, { root }) => cli && (isWithin(cwd, root) || isWithin(root, cwd)),
  },
  NATIVE_AGENT_BUSY: {
    lead: 'This agent is working on',
    // Here the folder must match exactly; a subfolder does not count.
    holds: (task, { agentId, root }) => task.agentId === agentId && task.cwd === root,
  },
  NATIVE_TASK_SLOTS_BUSY: { lead: 'Slots are in use by', holds: () => true },
} satisfies Record<string, Conflict>;

export type StartConflict = keyof typeof CONFLICTS;

const MAX_NAMED = 4;

/**
 * Own keys only, so an inherited name such as `toString` is not taken for a code.
 */
export function isStartConflict(code: string): code is StartConflict {
  return Object.hasOwn(CONFLICTS, code);
}

/** The sentence that follows the refusal. */
export function holdersText(code: StartConflict, refused: Refused, active: readonly ActiveTaskEntry[]): string {
  const { lead, holds }: Conflict = CONFLICTS[code];
  const holders = active.filter((task) => holds(task, refused));
  if (holders.length === 0) {
    return 'Tarrowind could not name the task holding it: it may be a Workflow assignment that is starting, or a coding task that did not confirm it stopped. Check Workflow activity and recent tasks.';
  }
  const names = holders.slice(0, MAX_NAMED).map((task) => nameOf(task, refused.root));
  // With six holders, four are named and this adds `and 2 more`.
  if (holders.length > MAX_NAMED) names.push(`and ${holders.length - MAX_NAMED} more`);
  return `${lead}: ${names.join('; ')}.`;
}

function nameOf({ label, agentName, cwd, projectName, awaitingApproval }: ActiveTaskEntry, root: string): string {
  // No project is given for the refused start's own folder. `findLast(Boolean)` skips the empty
  // part after a trailing slash.
  const project = cwd !== root && (projectName || cwd.split(/[/\\]/).findLast(Boolean));
  const waiting = awaitingApproval ? ', waiting for your approval' : '';
  return `“${label || 'Untitled task'}” (${dotted(agentName, project)})${waiting}`;
}

function isWithin(path: string, folder: string): boolean {
  // The separator keeps `/work/shopping` out of `/work/shop`.
  return path === folder || path.startsWith(`${folder}/`) || path.startsWith(`${folder}\\`);
}
