const NEAR_END = 64;

/** Keeps a scroller at its end while its content grows, for as long as the reader leaves it there. */
export class EndFollower {
  readonly #scroller: HTMLElement;
  readonly #sizes = new ResizeObserver(() => this.#keepUp());
  #following = true;
  /** Something was brought into view, and until it is gone nothing may push it out. */
  #isVisiting = false;
  #lastTop = 0;

  constructor(scroller: HTMLElement, content: Element) {
    this.#scroller = scroller;
    this.#sizes.observe(scroller);
    this.#sizes.observe(content);
    scroller.addEventListener('scroll', () => this.#noteScroll());
    // What the reader unfolds is read from its top.
    scroller.addEventListener('click', ({ target }) => {
      if (target instanceof Element && target.closest('details:not([open]) > summary')) this.#following = false;
    });
  }

  toEnd(): void {
    this.#following = true;
    this.comeBack();
  }

  /** Brings something into view that must not be missed. */
  visit(place: Element): void {
    this.comeBack();
    place.scrollIntoView({ block: 'nearest' });
    // In a low window the whole screen scrolls, and would take the field away from under the typing.
    document.querySelector('textarea:focus')?.scrollIntoView({ block: 'nearest' });
    this.#isVisiting = true;
  }

  /** For when what was visited is gone. */
  comeBack(): void {
    this.#isVisiting = false;
    this.#keepUp();
  }

  stop(): void {
    this.#sizes.disconnect();
  }

  #keepUp(): void {
    if (this.#isVisiting) return;
    if (!this.#following) {
      this.#following = this.#isNearEnd();
      return;
    }
    this.#scroller.scrollTop = this.#scroller.scrollHeight;
    this.#lastTop = this.#scroller.scrollTop;
  }

  /** Only a move upwards ends the following: the content may have grown since a move to the end. */
  #noteScroll(): void {
    if (this.#isVisiting) return;
    const top = this.#scroller.scrollTop;
    if (this.#isNearEnd()) this.#following = true;
    else if (top < this.#lastTop) this.#following = false;
    this.#lastTop = top;
  }

  #isNearEnd(): boolean {
    const { scrollHeight, scrollTop, clientHeight } = this.#scroller;
    // A hidden scroller measures nothing.
    return clientHeight === 0 ? this.#following : scrollHeight - scrollTop - clientHeight <= NEAR_END;
  }
}
