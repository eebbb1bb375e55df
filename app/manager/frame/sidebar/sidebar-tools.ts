/*
 * Holds what one popover menu needs: refs to its toggle and panel, an `isOpen` signal for the
 * drawing, and an abort controller for the listeners that live only while it is open. `open`
 * places the menu, shows it and starts listening; the listeners lead to `close` or to a new
 * placement. The component that draws the elements sets the refs, so the shared instance serves a
 * single menu.
 */
import { signal } from '@preact/signals';
import { createRef } from 'preact';
import { placeMenu } from './menu-placement.ts';

/**
 * Opens, places and closes the "Account & help" menu. It works on the elements at once rather than at the next
 * drawing, so that whoever closes the menu has the last word on the focus.
 */
class SidebarTools {
  readonly toggleRef = createRef<HTMLButtonElement>();
  readonly menuRef = createRef<HTMLElement>();
  readonly isOpen = signal(false);
  /**
   * Made anew at each opening, because an aborted controller cannot be used again.
   */
  #listening: AbortController | undefined;

  /**
   * Expects a closed menu: a second call would replace the controller, and nothing could end the
   * first set of listeners.
   */
  open({ byKeyboard }: { byKeyboard: boolean }): void {
    this.#place();
    this.menuRef.current?.showPopover();
    this.isOpen.value = true;
    this.#listening = new AbortController();
    this.#listen(this.#listening.signal);
    if (byKeyboard) this.menuRef.current?.querySelector('button')?.focus();
  }

  close(): void {
    if (!this.isOpen.value) return;
    // Asked before the popover is hidden, since afterwards the focus may have left it. A close by
    // a click elsewhere leaves the focus where that click put it.
    const hadFocus = this.menuRef.current?.contains(document.activeElement);
    this.#listening?.abort();
    this.menuRef.current?.hidePopover();
    this.isOpen.value = false;
    if (hadFocus) this.#focusToggle();
  }

  #listen(signal: AbortSignal): void {
    const close = () => this.close();
    const place = () => this.#place();
    // The toggle counts as inside. The click that opens the menu still bubbles up to the document,
    // where this listener is by then in place, and would close it at once.
    const closeIfOutside = ({ target }: Event) => {
      if (![this.toggleRef, this.menuRef].some(({ current }) => current?.contains(target as Node))) close();
    };
    const closeIfChosen = ({ target }: Event) => {
      if ((target as Element).closest('button')) close();
    };
    this.menuRef.current?.addEventListener('click', closeIfChosen, { signal });
    document.addEventListener('click', closeIfOutside, { signal });
    document.addEventListener('focusin', closeIfOutside, { signal });
    // Capturing comes before the handlers further down, so together with `stopPropagation` this
    // Escape closes the menu and nothing else.
    document.addEventListener('keydown', (event) => this.#closeOnEscape(event), { signal, capture: true });
    document.addEventListener('visibilitychange', close, { signal });
    window.addEventListener('blur', close, { signal });
    window.addEventListener('pagehide', close, { signal });
    window.addEventListener('resize', place, { signal });
    // Scroll events of inner elements do not bubble; only capturing lets the document hear them.
    document.addEventListener('scroll', place, { signal, capture: true });
  }

  #closeOnEscape(event: KeyboardEvent): void {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    this.close();
    // Needed besides `close`, which returns the focus only if it was in the menu. After an opening
    // by pointer it may be elsewhere.
    this.#focusToggle();
  }

  #focusToggle(): void {
    this.toggleRef.current?.focus({ preventScroll: true });
  }

  #place(): void {
    const [toggle, menu] = [this.toggleRef.current, this.menuRef.current];
    if (!toggle || !menu) return;
    const placement = placeMenu(toggle.getBoundingClientRect(), { width: innerWidth, height: innerHeight });
    // The fields of a placement are named like the style properties they set. A null side must be
    // written as 'auto': if the menu flips from above to below, the old `bottom` would otherwise
    // still hold it.
    for (const [name, pixels] of Object.entries(placement)) {
      menu.style[name as keyof typeof placement] = pixels === null ? 'auto' : `${pixels}px`;
    }
  }
}

export const TarrowindSidebarTools = new SidebarTools();
