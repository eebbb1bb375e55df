/*
 * Joins the routes of two bridge areas into one list. They are answered from the shell's own
 * records of windows, from the engine or from the desktop. The engine is looked up only for the
 * question about active tasks, so the other requests do not depend on it.
 */
import { agentPage } from '../../windows/bridge/areas/agent.ts';
import { surface } from '../../windows/bridge/areas/surface.ts';
import { requireTextToCopy } from '../gate/argument-checks.ts';
import { type Route, routes } from '../gate/handler.ts';
import { requireEngine, type Shell } from '../shell.ts';

/** What a page tells and asks of its own window: that it is ready, that its draft is saved, to copy a text. */
export function answerPage(shell: Shell): Route[] {
  const { pendingReadiness, draftCloseGuards, desktop } = shell;
  return [
    ...routes(surface, { ready: { from: 'openingWindow', run: (_, sender) => pendingReadiness.settle(sender) } }),
    ...routes(agentPage, {
      onFlushLocalView: {
        from: 'guardedWindow',
        takes: 2,
        // The guard is found by the sender's window id and not by anything the page says, so a
        // page answers for its own window. Without a guard the answer is false, not an error.
        run: ([answer], { windowId }) => ({
          accepted: draftCloseGuards.get(windowId)?.acknowledge(windowId, answer) ?? false,
        }),
      },
      hasActiveTasks: {
        from: 'manager',
        run() {
          // Waiting tasks count too: none running and one waiting gives true.
          const { running, waiting } = requireEngine(shell).nativeAgent.nativeAgentActivity();
          return running + waiting > 0;
        },
      },
      copyText: {
        from: 'manager',
        takes: 1,
        async run([text]) {
          await desktop.opener.copyText(requireTextToCopy(text));
          return { copied: true };
        },
      },
    }),
  ];
}
