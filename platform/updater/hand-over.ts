/** A running app cannot replace itself, so it leaves that to a program that outlives it. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { access, constants } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { environmentForOthers } from '@tarrowind/shared/processes/own-variables.ts';
import type { Command } from '../desktop/system/system-programs.ts';

/** Resolves once the command runs. */
export type Launcher = (command: Command) => Promise<void>;

/**
 * Unpacks beside the bundle, so that the swap is two renames on one volume. Whichever step fails, the bundle that is
 * opened at the end is a whole one, and the old one is removed only when another stands in its place.
 */
const SWAP_BUNDLE = `
pid=$1 archive=$2 bundle=$3
while kill -0 "$pid" 2>/dev/null; do sleep 0.2; done
if stage=$(mktemp -d "$bundle.update.XXXXXX"); then
  if ditto -x -k "$archive" "$stage/new" && set -- "$stage"/new/*.app && [ $# = 1 ] && [ -d "$1" ] &&
    mv "$bundle" "$stage/old"; then
    mv "$1" "$bundle" || mv "$stage/old" "$bundle"
  fi
  [ -d "$bundle" ] && rm -rf "$stage"
fi
open "$bundle"`;

/** By its name, which a copy may have added to: the bundle is deleted, and ours may lie inside another app's. */
const OWN_BUNDLE = /^(.*\/Vextal Tarrowind[^/]*\.app)\/Contents\//;

/** The command that installs a downloaded update over the app with this executable, and starts the app again. */
export function handOverCommand(platform: 'darwin' | 'win32', update: string, executable: string): Command {
  // Such an installer shows its progress, closes what is left of the app by itself, and starts it again.
  if (platform === 'win32') return { program: update, args: ['--updated', '--force-run'] };
  return {
    program: '/bin/sh',
    args: ['-c', SWAP_BUNDLE, 'tarrowind-update', String(process.pid), update, ownBundle(executable)],
    env: { PATH: '/usr/bin:/bin' },
  };
}

/** Fails where no update can take the app's place, such as on a disk image. On Windows the installer asks for its rights. */
export async function requireReplaceable(platform: 'darwin' | 'win32', executable: string): Promise<void> {
  if (platform === 'win32') return;
  await access(dirname(ownBundle(executable)), constants.W_OK).catch((cause) => {
    throw new Failure(updateFailures.cannotReplaceItself, errorMessage(cause), { cause });
  });
}

function ownBundle(executable: string): string {
  const [, bundle] = OWN_BUNDLE.exec(executable) ?? [];
  if (bundle) return bundle;
  const message = 'Tarrowind does not run from an application bundle, so it cannot replace itself';
  throw new Failure(updateFailures.cannotReplaceItself, message);
}

export const launchDetached: Launcher = async ({ program, args, env }) => {
  const child = spawn(program, args, { env: { ...environmentForOthers(), ...env }, detached: true, stdio: 'ignore' });
  await once(child, 'spawn');
  child.unref();
};
