/** The memory of a process, and the least that any client of the service has. */
import { execFileSync, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { standInRoute } from '@tarrowind/shared/network/address-map.ts';

const ONE_REQUEST = `
  require('node:https').get(JSON.parse(process.argv[1]), (reply) => reply.resume().on('end', () => console.log('idle')));
  process.stdin.resume();`;

export function residentMegabytes(pid: number): number {
  return Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' })) / 1024;
}

/** The reference for idle memory. It asks the running stand-in, and then rests until it is killed or we end. */
export async function bareNodeAfterOneRequest(): Promise<{ pid: number; kill(): void }> {
  const route = standInRoute(new URL(buildSettings.apiBaseUrl));
  const child = spawn(process.execPath, ['-e', ONE_REQUEST, '--', JSON.stringify(route)], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  for await (const _ of createInterface(child.stdout)) return { pid: child.pid!, kill: () => child.kill() };
  throw new Error('The bare Node process could not make its request; its own message is above.');
}
