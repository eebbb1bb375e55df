import { focusOn, type PLACES } from '../workspace/task-screen.ts';

/** A `ref` for something that may go away while it has the focus, so that the keyboard does not lose its place. */
export function leavesFocusTo(place: keyof typeof PLACES) {
  return (element: HTMLElement | null) => () => {
    if (element?.contains(document.activeElement)) focusOn(place);
  };
}

export const leavesFocusToConversation = leavesFocusTo('conversation');
