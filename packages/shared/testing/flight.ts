/** For programs that the person takes along to another time zone while they run. */
import { execFile, spawnSync } from 'node:child_process';
import { promisify } from 'node:util';

/** There `/etc` is its own, and with it the computer's time zone. */
const IN_OWN_ETC = ['-rm', 'sh', '-c', 'mount -t tmpfs none /etc && exec "$@"', 'sh'];

export const canFly = spawnSync('unshare', [...IN_OWN_ETC, 'true']).status === 0;

const FLIGHT = `
  import { execFileSync } from 'node:child_process';
  const moveTo = (place) => execFileSync('ln', ['-sfn', '/usr/share/zoneinfo/' + place, '/etc/localtime']);
  const land = () => moveTo('America/New_York');
  moveTo('Europe/Berlin');
  new Date().getHours();`;

/** Runs a module that starts in Berlin and calls `land()` to be in New York. Gives what it prints. */
export async function runOnFlight(module: string, TZ?: string): Promise<string> {
  const args = [...IN_OWN_ETC, process.execPath, '--input-type=module', '-e', FLIGHT + module];
  const { stdout } = await promisify(execFile)('unshare', args, { env: { ...process.env, TZ } });
  return stdout.trim();
}
