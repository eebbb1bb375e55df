import { Mark } from '../../../windows/look/art/Mark.tsx';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { composer, suggestTask } from './composer-state.ts';

/** What the conversation shows for a new task. */
export function Suggestions() {
  const busy = !composer.value.canType;
  return (
    <div class="suggestions">
      <Mark size={36} />
      <h2>What would you like to work on?</h2>
      <p class="muted">A new task starts with fresh project context.</p>
      <div class="cluster">
        <Button icon="spark" busy={busy} onClick={() => suggestTask('Summarize the open decisions in this project.')}>
          Summarize open decisions
        </Button>
        <Button
          icon="book"
          busy={busy}
          onClick={() => suggestTask('Find the guidance I should follow for this project.')}
        >
          Find project guidance
        </Button>
      </div>
    </div>
  );
}
