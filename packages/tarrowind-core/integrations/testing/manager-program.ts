/**
 * The real manager as a process that a test can kill. Prints the outcome as JSON.
 *
 *     node manager-program.ts inspect <agent>
 *     node manager-program.ts plan|apply <agent> <action> [pattern]
 *
 * With a pattern it kills itself before the first effect on the disk that matches, such as "rename .*active.json".
 */
import type { IntegrationAction, IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { carryOut, inspect, preview, testManager } from './test-manager.ts';

const [command, hostId, action, diesAt] = process.argv.slice(2) as [
  string,
  IntegrationHostId,
  IntegrationAction,
  string?,
];
if (diesAt) {
  watchEffects(({ kind, path }) => {
    if (new RegExp(diesAt).test(`${kind} ${path}`)) process.kill(process.pid, 'SIGKILL');
  });
}

const manager = testManager();
// The plans for an editor rest on the last inspection.
if (command !== 'inspect' && (hostId === 'cursor' || hostId === 'antigravity')) await manager.inspectAll();
if (command === 'inspect') {
  console.log(JSON.stringify(await inspect(manager, hostId)));
} else if (command === 'plan') {
  const plan = await preview(manager, action, hostId);
  await manager.discardPlan(plan);
  console.log(JSON.stringify(plan));
} else {
  console.log(JSON.stringify(await carryOut(manager, action, hostId)));
}
