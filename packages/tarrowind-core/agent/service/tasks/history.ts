import { parseOrRefuse } from '@tarrowind/shared/agent/fields.ts';
import type { TaskHistoryPage } from '@tarrowind/shared/agent/views/agents.ts';
import type { Ground } from '../access/ground.ts';
import { savedAgent } from '../agents/saved-agents.ts';
import { readRetiredIds } from '../records/run-index.ts';
import type { TaskSummaries } from '../records/task-summaries.ts';
import { agentTable, anyFolder } from '../requests/table.ts';

const UNAVAILABLE = 'Local history unavailable';
const USUAL_PAGE = 25;
const HistoryRequest = agentTable.localHistory.takes.extend(anyFolder);

/** One page of an agent's tasks, newest first. */
export async function history(
  { folders, policy }: Ground,
  summaries: TaskSummaries,
  request: unknown,
): Promise<TaskHistoryPage> {
  const { cwd, agentId, beforeRunId, limit = USUAL_PAGE } = parseOrRefuse(HistoryRequest, request, UNAVAILABLE);
  const folder = await folders.open(cwd);
  policy.assertCapturePolicy(folder.identity);
  if (!(await savedAgent(folder, agentId))) throw new Error('Local agent unavailable');

  const all = (await summaries.ofFolder(folder, UNAVAILABLE))
    .filter((run) => run.agentId === agentId)
    .map(({ summary }) => summary);
  const start = all.findIndex(({ runId }) => runId === beforeRunId) + 1;
  if (beforeRunId && start === 0) {
    // The page's last task has made room for newer ones since. Of those before it, the completed ones went first.
    if ((await readRetiredIds(folder.store)).includes(beforeRunId)) return { tasks: [], nextCursor: null };
    throw new Error('Local history cursor unavailable');
  }
  const tasks = all.slice(start, start + limit);
  policy.assertCapturePolicy(await folder.check());
  return { tasks, nextCursor: (start + limit < all.length && tasks.at(-1)?.runId) || null };
}
