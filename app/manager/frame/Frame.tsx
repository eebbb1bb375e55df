/*
 * Lays out the window: sidebar, notices, views and the page error. Navigation signals decide what
 * is drawn, and a view stays mounted but hidden once visited, so its local state survives a change
 * of view.
 */
import { useLayoutEffect, useRef } from 'preact/hooks';
import { classes } from '../../windows/look/classes.ts';
import { focusHeading, navigationOpen, visit, visitedViews } from './navigation.ts';
import { PageError } from './notices/PageError.tsx';
import { Slot } from './sections.tsx';
import { Sidebar } from './sidebar/Sidebar.tsx';
import './frame.css';

export function Frame() {
  const current = visit.value;
  const pane = useRef<HTMLElement>(null);
  // `visit` gets a new record at every showing, so this also runs when the same view is shown
  // again. As a layout effect it runs after `hidden` has been updated, which `focusHeading` relies
  // on to find the right heading.
  useLayoutEffect(() => {
    pane.current?.scrollTo(0, 0);
    focusHeading();
  }, [current]);

  return (
    <div class={classes('manager', current.view?.fillsWindow && 'filled')}>
      <Sidebar />
      {/* The open navigation covers controls here, and the keyboard must not go on beneath it. */}
      <main class="pane" ref={pane} onFocusIn={() => (navigationOpen.value = false)}>
        <div class="pane-notices">
          <Slot name="Notice" />
        </div>
        {visitedViews.value.map((view) => (
          <div key={view.key} class="view" hidden={view !== current.view}>
            <view.Screen />
          </div>
        ))}
        <PageError />
      </main>
    </div>
  );
}
