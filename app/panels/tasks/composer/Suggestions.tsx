/*
 * Offers ready-made tasks while a new conversation is still empty. A click puts the suggestion
 * into the shared draft and moves the focus to the composer; nothing is sent, so the user can
 * still edit it. The buttons are held back while the draft holds other text or typing is not
 * allowed.
 */
import { Mark } from '../../../windows/look/art/Mark.tsx';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { focusOn } from '../workspace/task-screen.ts';
import { draft } from '../workspace/workspace-state.ts';
import { composer, typeTask } from './composer-state.ts';

const SUGGESTIONS = [
  { icon: 'spark', label: 'Summarize open decisions', task: 'Summarize the open decisions in this project.' },
  { icon: 'book', label: 'Find project guidance', task: 'Find the guidance I should follow for this project.' },
] as const;

/** What the conversation shows for a new task. */
export function Suggestions() {
  // Suggestions are recognised by exact match. Swapping one for the other works, but a single
  // character added to a suggestion makes it the user's own text and holds both buttons back.
  const text = draft.value;
  // A suggestion takes the place of another one, and never of what the user has typed.
  const isOwnText = text.trim() !== '' && !SUGGESTIONS.some(({ task }) => task === text);

  // Goes through typeTask, the same path as typing in the textarea.
  function suggest(task: string) {
    typeTask(task);
    focusOn('composer');
  }

  return (
    <div class="suggestions">
      <Mark size={36} />
      <h2>What would you like to work on?</h2>
      <p class="muted">A new task starts with fresh project context.</p>
      <div class="cluster">
        {SUGGESTIONS.map(({ icon, label, task }) => (
          <Button key={label} icon={icon} busy={isOwnText || !composer.value.canType} onClick={() => suggest(task)}>
            {label}
          </Button>
        ))}
      </div>
    </div>
  );
}
