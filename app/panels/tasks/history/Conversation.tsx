/*
 * Shows the selected task's turns as run cards and keeps the newest in view. The first layout
 * effect makes the follower, which holds the scroller at its end while the cards grow. The two
 * after it steer it: a new selection goes to the end, then a waiting approval is brought into
 * view.
 */
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { visit } from '../../../manager/frame/navigation.ts';
import { approvalPlace } from '../runs/approval.ts';
import { RunCard } from '../runs/card/RunCard.tsx';
import { conversationOf, waitingApproval } from '../runs/run-facts.ts';
import { selectedRun } from '../runs/task-run.ts';
import { PLACES } from '../workspace/task-screen.ts';
import { selectedRunId } from '../workspace/workspace-state.ts';
import { EndFollower } from './end-follower.ts';
import './conversation.css';

/**
 * The selected task under its earlier turns.
 * @param empty stands in it while no task is selected
 */
export function Conversation({ empty }: { empty: ComponentChildren }) {
  const selected = selectedRun.value;
  // An approval can arrive while the selected run stays the same object, so its id is what makes
  // the last effect run again.
  const approvalId = selected && waitingApproval(selected)?.id;
  const scroller = useRef<HTMLElement>(null);
  const follower = useRef<EndFollower>(null);

  // Layout effects run in the order they are declared, so the follower exists before the next two
  // first use it.
  useLayoutEffect(() => {
    const content = scroller.current?.firstElementChild;
    if (scroller.current && content) follower.current = new EndFollower(scroller.current, content);
    return () => follower.current?.stop();
  }, []);
  // Has to precede the approval effect: toEnd ends a visit, and would scroll away from an approval
  // just shown.
  useLayoutEffect(() => follower.current?.toEnd(), [selected]);
  // An approval may have come while another screen was shown.
  useLayoutEffect(() => {
    const approval = selected && document.getElementById(approvalPlace(selected));
    if (approval) follower.current?.visit(approval);
    else follower.current?.comeBack();
  }, [selected, approvalId, visit.value]);

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it is scrolled by keyboard.
    <section id={PLACES.conversation} ref={scroller} class="conversation" aria-label="Conversation" tabIndex={0}>
      <div class="conversation-turns">
        {!selectedRunId.value && empty}
        {selected && conversationOf(selected).map((run) => <RunCard key={run.id} run={run} />)}
      </div>
    </section>
  );
}
