/** The task screen's size, its drawer, and the places that are given the focus. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { visit } from '../../../manager/frame/navigation.ts';
import { openedAgent } from './workspace-state.ts';

/** Each is the id of one element. */
export const PLACES = {
  tasksToggle: 'task-list-toggle',
  taskList: 'task-list',
  taskSearch: 'task-search',
  conversation: 'task-conversation',
  composer: 'task-text',
} as const;

/** The task list is a drawer. */
export const narrow = matches('(width <= 980px)');

/** The runtime settings start folded. */
export const compact = matches('(width <= 980px) or (height <= 700px)');

/** Means something only while the window is `narrow`. */
export const taskListOpen = openedAgent.state(() => false);

export function isTaskScreenShown(): boolean {
  return visit.value.view?.key === 'nativeAgent';
}

export function isRosterInSight(): boolean {
  return visit.value.view?.key === 'nativeAgents' || isTaskScreenShown();
}

/** Waits for what is about to be drawn, as the place may only then be in sight or enabled. */
export function focusOn(place: keyof typeof PLACES): void {
  queueMicrotask(() => document.getElementById(PLACES[place])?.focus());
}

export function openTaskList(): void {
  taskListOpen.value = true;
  focusOn('taskSearch');
}

export function closeTaskList(): void {
  taskListOpen.value = false;
  focusOn(narrow.value ? 'tasksToggle' : 'conversation');
}

function matches(query: string): ReadonlySignal<boolean> {
  const media = matchMedia(query);
  const holds = signal(media.matches);
  media.addEventListener('change', () => (holds.value = media.matches));
  return holds;
}
