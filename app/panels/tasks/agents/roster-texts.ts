/*
 * Turns listed agents and their running tasks into the short texts of the roster: capacity and
 * workload lines, a status pill, and a label for the tasks under way. The functions are pure and
 * keep no state. activeTaskTargets flattens the agents' tasks into one list, which has the shape
 * that activeTasksLabel counts.
 */
import type { ListedAgent, LocalAgentList, LocalTaskSummary } from '@tarrowind/shared/agent/views/agents.ts';
import type { Tone } from '../../../windows/look/tone.ts';

export interface ActiveTask {
  agentId: string;
  task: LocalTaskSummary;
}

export function capacityLine({ active, limit }: LocalAgentList['deviceConcurrency']): string {
  return limit > 0 ? `${active} running · ${limit} tasks at once on this computer` : '';
}

export function workloadLine({ activeTasks, maxConcurrentRuns: most }: ListedAgent): string {
  return `${activeTasks.length} running · up to ${most} ${most === 1 ? 'task' : 'tasks'} at once`;
}

/**
 * The order of the checks is the order of importance, and the first match wins. A paused agent
 * with one task still running reads "Paused", and only the accent tone shows that work goes on.
 */
export function agentPill({ paused, availability, activeTasks }: ListedAgent): { text: string; tone: Tone } {
  const isWorking = activeTasks.length > 0;
  if (paused) return { text: 'Paused', tone: isWorking ? 'accent' : 'muted' };
  if (availability === 'needs_setup') return { text: 'Needs setup', tone: 'warn' };
  if (activeTasks.some((task) => task.awaitingApproval)) return { text: 'Needs approval', tone: 'warn' };
  if (isWorking) return { text: 'Working', tone: 'accent' };
  return availability === 'busy' ? { text: 'At capacity', tone: 'muted' } : { text: 'Ready', tone: 'ok' };
}

/** Those that wait for the user come first. */
export function activeTaskTargets(agents: readonly ListedAgent[]): ActiveTask[] {
  // Waiting tasks weigh 1 and all others 0, a missing flag included. The sort is stable, so
  // weights 0, 1, 0 put the second task first and leave the other two in agent order.
  const waits = ({ task }: ActiveTask) => Number(task.awaitingApproval === true);
  return agents
    .flatMap(({ id, activeTasks }) => activeTasks.map((task) => ({ agentId: id, task })))
    .sort((one, other) => waits(other) - waits(one));
}

export function activeTasksLabel(targets: readonly ActiveTask[]): string {
  // Waiting tasks displace the total: three targets with one waiting give "1 task needs approval",
  // not a count of three.
  const waiting = targets.filter(({ task }) => task.awaitingApproval).length;
  if (waiting > 0) return `${waiting} ${waiting === 1 ? 'task needs' : 'tasks need'} approval`;
  return `${targets.length} ${targets.length === 1 ? 'task' : 'tasks'} working`;
}
