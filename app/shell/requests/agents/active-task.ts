import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import type { ActiveTaskTarget } from '../../../windows/bridge/records/navigation.ts';
import type { Shell } from '../../shell.ts';

const PATIENCE_MS = 4000;

/** The most urgent task, for the tray. Without one in good time the manager opens all the same. */
export async function findActiveTask(shell: Shell): Promise<ActiveTaskTarget | undefined> {
  let found: ActiveTaskTarget | undefined;
  const search = async () => {
    const { agentChannels } = await import('./channels.ts');
    const [first] = (await agentChannels(shell).activeTasks()).tasks;
    found = first && { cwd: first.cwd, agentId: first.agentId, runId: first.runId };
  };
  await waitAtMost(
    PATIENCE_MS,
    search().catch((error) => shell.log.warn(`active task not found: ${redactForLog(error)}`)),
  );
  return found;
}
