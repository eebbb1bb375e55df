/**
 * Keeps a double click to the control that it began on. Its second half was decided before anyone could read what the
 * first brought about: it neither presses a button that has come to stand under the pointer since, nor takes the focus
 * from a field that was opened. The same goes for a button that now has other words, or has opened something. On a
 * control that stays as it is, each click counts, and so does each that no pointer made.
 */
export function keepDoubleClicksTogether(): void {
  let begunOn: Element | null = null;
  let face = '';

  function follow(event: MouseEvent): void {
    const control = (event.target as Element).closest('button, label');
    const now = `${control?.textContent} ${control?.ariaLabel} ${control?.ariaExpanded}`;
    // The browser counts the clicks of a quick series at one place.
    if (event.detail < 2) [begunOn, face] = [control, now];
    else if (control !== begunOn || now !== face) {
      event.preventDefault();
      event.stopPropagation();
    }
  }

  // The press moves the focus, and the click does the rest.
  document.addEventListener('mousedown', follow, { capture: true });
  document.addEventListener('click', follow, { capture: true });
}
