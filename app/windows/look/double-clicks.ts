/**
 * Keeps a double click to the control that it began on. Its second half was decided before anyone could read what the
 * first brought about: a button that has come to stand under the pointer since, or the same one with other words, does
 * not take it. Further clicks on a control that stays as it is count one by one, as do those that no pointer made.
 */
export function keepDoubleClicksTogether(): void {
  let begunOn: Element | null = null;
  let words = '';
  document.addEventListener(
    'click',
    (event) => {
      const control = (event.target as Element).closest('a, button, label, summary');
      const name = `${control?.ariaLabel} ${control?.textContent}`;
      // The browser counts the clicks of a quick series at one place.
      if (event.detail < 2) [begunOn, words] = [control, name];
      else if (control && (control !== begunOn || name !== words)) {
        event.preventDefault();
        event.stopPropagation();
      }
    },
    { capture: true },
  );
}
