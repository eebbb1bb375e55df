/** A section whose script is fetched when it is first needed, so that the window opens without it. */
import { signal } from '@preact/signals';
import type { ComponentType } from 'preact';
import { useLayoutEffect } from 'preact/hooks';
import { focusHeading, visit } from './navigation.ts';
import { on, type PageEvents, send } from './page-events.ts';
import { pageErrors } from './page-state.ts';
import type { Section, View, ViewKey } from './section.ts';

/** What such a script may offer. Its sidebar link is there only once it has been fetched. */
export interface LateSection
  extends Pick<Section, 'start' | 'load' | 'saveDraft' | 'SettingsEntry' | 'SettingsPanel' | 'SidebarLink'> {
  screens: Partial<Record<ViewKey, ComponentType>>;
}

interface Outline {
  views: Pick<View, 'key' | 'fillsWindow'>[];
  /** Each of these fetches the script too, and is sent again once the section has started. */
  events: (keyof PageEvents)[];
  /** Whether its sidebar link has something to show. Asked when the window opens, and when the user comes back to it. */
  hasNews?(): Promise<boolean>;
  fetch(): Promise<LateSection>;
}

export function lazySection({ views, events, hasNews, fetch }: Outline): Section {
  const section = signal<LateSection>();
  const missed: (() => void)[] = [];

  async function wake(): Promise<void> {
    try {
      const fetched = await fetch();
      if (section.peek()) return;
      section.value = fetched;
      fetched.start?.();
      fetched.load?.();
      for (const sendAgain of missed.splice(0)) sendAgain();
    } catch (failure) {
      pageErrors.show(failure, { fallback: 'Couldn’t load this screen. Quit and reopen Tarrowind to try again.' });
    }
  }

  async function wakeForNews(): Promise<void> {
    if (!section.peek() && (await hasNews?.().catch(() => false))) await wake();
  }

  function screenOf(key: ViewKey): ComponentType {
    return () => {
      const Screen = section.value?.screens[key];
      // The frame found no heading when it showed the view.
      useLayoutEffect(() => {
        if (visit.peek().view?.key === key) focusHeading();
      }, [Screen]);
      return Screen ? <Screen /> : null;
    };
  }

  return {
    views: views.map((view) => ({ ...view, Screen: screenOf(view.key), onShow: wake })),
    SettingsEntry() {
      useLayoutEffect(() => void wake(), []);
      const Entry = section.value?.SettingsEntry;
      return Entry ? <Entry /> : null;
    },
    SettingsPanel() {
      const Panel = section.value?.SettingsPanel;
      return Panel ? <Panel /> : null;
    },
    SidebarLink() {
      const Link = section.value?.SidebarLink;
      return Link ? <Link /> : null;
    },
    load: wakeForNews,
    start() {
      addEventListener('focus', wakeForNews);
      for (const name of events) {
        on(name, (detail) => {
          if (section.peek()) return;
          missed.push(() => send(name, detail));
          void wake();
        });
      }
    },
    saveDraft: async () => section.peek()?.saveDraft?.() ?? true,
  };
}
