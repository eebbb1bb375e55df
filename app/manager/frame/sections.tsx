/** The sections that this window has. They are set once, before anything is drawn. */
import type { Section, View, ViewKey } from './section.ts';

export let sections: readonly Section[] = [];

export function setSections(present: readonly Section[]): void {
  sections = present;
}

export function findView(key: ViewKey): View | undefined {
  return sections.flatMap(({ views = [] }) => views).find((view) => view.key === key);
}

/** Draws what the sections have for one place of the window, in their order. */
export function Slot({ name }: { name: 'Notice' | 'SidebarLink' | 'SettingsEntry' | 'SettingsPanel' }) {
  return sections.map(({ [name]: Filling }, place) => Filling && <Filling key={place} />);
}
