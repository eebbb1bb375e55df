import type { ComponentChildren } from 'preact';
import { PLACES } from '../workspace/task-screen.ts';
import { selectedRunId } from '../workspace/workspace-state.ts';

/** @param empty stands in it while no task is selected */
export function Conversation({ empty }: { empty: ComponentChildren }) {
  return (
    <section id={PLACES.conversation} class="conversation" aria-label="Conversation" tabIndex={-1}>
      {!selectedRunId.value && empty}
    </section>
  );
}
