/*
 * Lets the manager read and change the saved preview choice, and restart the app when the running
 * state differs from it.
 */
import { agentPreview } from '../../../windows/bridge/areas/agent.ts';
import { requireOnOff } from '../../gate/argument-checks.ts';
import { type Route, routes } from '../../gate/handler.ts';
import type { Shell } from '../../shell.ts';

export function answerAgentPreview({ agentPreview: choice, quitApproval, desktop }: Shell): Route[] {
  return routes(agentPreview, {
    preview: { from: 'manager', run: () => choice.read() },
    setPreview: {
      from: 'manager',
      takes: 1,
      run: ([enabled]) => choice.write(requireOnOff(enabled, 'Choose whether to enable the preview.')),
    },
    restartPreview: {
      from: 'manager',
      async run() {
        const { restartRequired } = await choice.read();
        // Not awaited, so the page gets its answer while the quit is under way. The relaunch is
        // passed as a callback, leaving its moment to requestQuit.
        if (restartRequired) void quitApproval.requestQuit(() => desktop.application.relaunch());
        return { restarting: restartRequired };
      },
    },
  });
}
