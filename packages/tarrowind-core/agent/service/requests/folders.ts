/** The folder in which the panels work. */
import type { AgentAnswers, AgentChannelHooks } from './hooks.ts';

export function folderAnswers(hooks: AgentChannelHooks) {
  return {
    // The root is null while no folder is selected.
    selectedWorkspace: async () => ({ root: await hooks.selectedWorkspace() }),
    // The hook answers nothing, so success is stated here; its failure passes through to the page.
    async selectWorkspace({ cwd }) {
      await hooks.selectWorkspace(cwd);
      return { saved: true };
    },
    projectCatalog: () => hooks.projectCatalog(),
    readiness: ({ cwd }) => hooks.readiness(cwd),
  } satisfies Partial<AgentAnswers>;
}
