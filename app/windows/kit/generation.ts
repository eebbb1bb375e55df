/**
 * Tells an answer that is still wanted from one that a later request has overtaken.
 *
 * @example
 * const isCurrent = loads.next();
 * const catalog = await bridge.getProjectCatalog();
 * if (isCurrent()) projectCatalog.value = catalog;
 */
export class Generation {
  #count = 0;

  /** Overtakes all that went before. The function given holds until the next call. */
  next(): () => boolean {
    const own = ++this.#count;
    return () => own === this.#count;
  }
}
