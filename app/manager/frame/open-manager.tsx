import { mount } from '../../windows/look/mount.ts';
import { bridge } from './bridge.ts';
import { Frame } from './Frame.tsx';
import { navigate, showView } from './navigation.ts';
import { setupReminder } from './notices/setup-reminder.tsx';
import type { Section } from './section.ts';
import { sections, setSections } from './sections.tsx';

/** Draws the manager window with these sections, starts them, and tells the shell that it may be shown. */
export function openManager(given: readonly Section[]): void {
  setSections([...given, setupReminder]);
  showView('dashboard');
  mount(<Frame />);

  bridge.onNavigate(navigate);
  // Only the first answer counts, so there is one listener for all sections.
  bridge.nativeAgent.onFlushLocalView(saveDrafts);
  for (const section of sections) section.start?.();
  for (const section of sections) section.load?.();
  // Last, because the shell's first pushes follow at once. If it refuses, it has given this window up already.
  bridge.ready().catch(() => {});
}

async function saveDrafts(): Promise<{ saved: boolean }> {
  const answers = await Promise.all(sections.map((section) => section.saveDraft?.() ?? true));
  return { saved: answers.every(Boolean) };
}
