import { randomUUID } from 'node:crypto';
import { tarrowindRequest } from '@tarrowind/shared/control-socket/client.ts';
import { release } from './release.ts';

const instance = randomUUID();
const startedAt = new Date(performance.timeOrigin).toISOString();

/** Tells the app, if it runs, that this version of the plugin is at work in this process, or no longer. */
export async function reportPresence(source: 'mcp' | 'hook', event: 'activity' | 'end' = 'activity'): Promise<void> {
  const report = { host: release.host, plugin_version: release.version, instance_id: instance, source, event };
  const server = source === 'mcp' && { pid: process.pid, started_at: startedAt };
  await tarrowindRequest('runtime.report', { ...report, ...server }, { timeoutMs: 4000 });
}
