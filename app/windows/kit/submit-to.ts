/** For a form's `onSubmit`: its button and the Enter key do the work, and the page stays. */
export function submitTo(work: () => unknown): (event: Event) => void {
  return (event) => {
    event.preventDefault();
    work();
  };
}
