/**
 * Node loads a module with all that it imports in one piece, and the service's 300 would keep every hook waiting for a
 * third of a second. So its heavier branches are loaded first, from the leaves up. One that is missing here costs only
 * a longer step: `npm run bench task-polls` shows the longest.
 */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';

const BRANCHES = [
  () => import('zod/v4/core'),
  () => import('zod'),
  () => import('@tarrowind/shared/agent/views/agents.ts'),
  () => import('../cli/locator/locator.ts'),
  () => import('./access/live-authority.ts'),
  () => import('../providers/adapter.ts'),
  () => import('./connections/model-connections.ts'),
  () => import('./context/freeze.ts'),
  () => import('./context/create-run-context.ts'),
  () => import('../cli/task-memory/bridge.ts'),
  () => import('./execution/cli/run-cli.ts'),
  () => import('../run-loop/run-agent-loop.ts'),
  () => import('../coding/action/action-input.ts'),
  () => import('../coding/action/approved-changes.ts'),
  () => import('./execution/model/tools.ts'),
  () => import('./execution/model/run-models.ts'),
  () => import('./handlers.ts'),
  () => import('./tasks/starting/start-task.ts'),
];

export async function loadServiceCode() {
  for (const load of BRANCHES) {
    await load();
    await restWhenDue();
  }
  return import('./on-the-engine.ts');
}
