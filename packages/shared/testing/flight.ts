/** For programs that the person takes along to another time zone while they run. */
import { execFile, spawnSync } from 'node:child_process';
import { promisify } from 'node:util';

const ZONES = '/usr/share/zoneinfo';
/** There `/etc` is its own, and with it the computer's time zone. */
const BERLIN = `mount -t tmpfs none /etc && ln -s ${ZONES}/Europe/Berlin /etc/localtime && exec "$@"`;
const IN_BERLIN = ['-rm', 'sh', '-c', BERLIN, 'sh'];

export const canFly = spawnSync('unshare', [...IN_BERLIN, 'true']).status === 0;

const FLIGHT = `
  import { execFileSync } from 'node:child_process';
  const land = () => execFileSync('ln', ['-sfn', '${ZONES}/America/New_York', '/etc/localtime']);
  new Date().getHours();`;

/** Runs a module that starts in Berlin and calls `land()` to be in New York. Gives what it prints. */
export async function runOnFlight(module: string, TZ?: string): Promise<string> {
  const args = [...IN_BERLIN, process.execPath, '--input-type=module', '-e', FLIGHT + module];
  const { stdout } = await promisify(execFile)('unshare', args, { env: { ...process.env, TZ } });
  return stdout.trim();
}
