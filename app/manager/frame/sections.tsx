/** The sections that this window has. They are set once, before anything is drawn. */
import type { Section, View, ViewKey } from './section.ts';

export let sections: readonly Section[] = [];

export function setSections(present: readonly Section[]): void {
  sections = present;
}

export function findView(key: ViewKey): View | undefined {
  return sections.flatMap(({ views = [] }) => views).find((view) => view.key === key);
}

/** Whatever leads to a view asks this first, and stays out of sight without it. */
export function hasView(key: ViewKey): boolean {
  return findView(key) !== undefined;
}

/** Draws what the sections have for one place of the window, in their order. */
export function Slot({ name }: { name: 'Notice' | 'SidebarLink' | 'SettingsEntry' | 'SettingsPanel' }) {
  return sections.map(({ [name]: Filling }, place) => Filling && <Filling key={place} />);
}
