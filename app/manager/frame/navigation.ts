import { batch, signal } from '@preact/signals';
import type { ActiveTaskTarget, ManagerView } from '../../windows/bridge/records/navigation.ts';
import { send } from './page-events.ts';
import { pageErrors } from './page-state.ts';
import type { View, ViewKey } from './section.ts';
import { findView } from './sections.tsx';
import { TarrowindSidebarTools } from './sidebar/sidebar-tools.ts';

/** A new record at every showing, so that showing the same view again is noticed too. */
export const visit = signal<{ view?: View }>({});

/** The views that have been shown, and so are drawn. */
export const visitedViews = signal<readonly View[]>([]);

/** The sidebar lies open over a view that fills the window. */
export const navigationOpen = signal(false);

/** The views that the shell may ask for. The others are reached only from inside the page. */
const OPEN_TO_SHELL: readonly ManagerView[] = [
  'dashboard',
  'integrations',
  'nativeAgents',
  'projects',
  'memory',
  'feryl',
  'updates',
  'settings',
  'account',
  'help',
];

/** Shows a view from its top and starts its load. For a view that there is not it only closes the menu. */
export function showView(key: ViewKey): void {
  TarrowindSidebarTools.close();
  const view = findView(key);
  if (!view) return;
  batch(() => {
    pageErrors.clear();
    navigationOpen.value = false;
    if (!visitedViews.value.includes(view)) visitedViews.value = [...visitedViews.value, view];
    visit.value = { view };
  });
  if (key === 'nativeAgents') send('vextal:agents-opened', null);
  view.onShow?.();
}

/** Follows a request of the tray, a notice or another window. */
export function navigate(name: ManagerView, task?: ActiveTaskTarget): void {
  if (name === 'activeTask') send('vextal:open-active-task', typeof task === 'object' ? task : null);
  else if (OPEN_TO_SHELL.includes(name)) showView(name);
}

/** Puts the focus on the shown view's heading, which is how a screen reader learns where it is. */
export function focusHeading(): void {
  document.querySelector<HTMLElement>('.view:not([hidden]) h1')?.focus({ preventScroll: true });
}
