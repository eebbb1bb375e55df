import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Command } from '@tarrowind/platform/desktop/system/system-programs.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { removalFailures } from '@tarrowind/shared/failures/removal.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import type { AppRemovalCheck } from '../../windows/bridge/records/removal.ts';
import {
  APT_GET,
  type AppInstallContext,
  PKEXEC,
  powerShellPath,
  type ReadyCheck,
  requireUnchanged,
} from './inspect-app-removal.ts';

/** The wait fails for a process that has gone already, so only one that is still there afterwards ends the script. */
const WINDOWS_SCRIPT = [
  "$ErrorActionPreference = 'Stop'",
  'try { Wait-Process -Id ([int]$env:VEXTAL_TARROWIND_PID) -Timeout 60 -ErrorAction Stop } catch { }',
  'if (Get-Process -Id ([int]$env:VEXTAL_TARROWIND_PID) -ErrorAction SilentlyContinue) { exit 1 }',
  "Start-Process -FilePath $env:VEXTAL_TARROWIND_UNINSTALLER -ArgumentList @('/S') -Wait",
].join('; ');

/**
 * `pkexec` ends with its parent, and the app is gone before the user has typed a password: this shell stays in its
 * place. Without the second statement a shell may become the program instead of starting it.
 */
const STAY_AS_PARENT = '"$@"; exit $?';

/** Hands the app to the system's own way of removing it. Resolves once that has begun; the caller then ends the app. */
export async function removeApp(
  check: AppRemovalCheck,
  context: AppInstallContext,
  moveToTrash: (path: string) => Promise<void>,
): Promise<void> {
  if (check.status !== 'ready') throw new Failure(check.blockedReason);
  await requireUnchanged(check, context);
  const command = removalCommand(check, context.env);
  if (!command) return moveToTrash(check.targetLabel).catch(failWith(removalFailures.notTrashed));

  const env = { ...context.env, ...command.env };
  const child = spawn(command.program, command.args, { env, detached: true, stdio: 'ignore', windowsHide: true });
  child.unref();
  await once(child, 'spawn').catch(failWith(removalFailures.notByItself));
}

function failWith(sentence: Sentence): (cause: unknown) => never {
  return (cause) => {
    throw new Failure(sentence, errorMessage(cause), { cause });
  };
}

/** The program that removes the app and outlives it. None for an app that is just moved to the trash. */
export function removalCommand(
  { kind, targetLabel }: Pick<ReadyCheck, 'kind' | 'targetLabel'>,
  env: NodeJS.ProcessEnv,
): Command | undefined {
  if (kind === 'linux-deb') {
    const removal = [PKEXEC, APT_GET, 'remove', '--yes', targetLabel];
    return { program: '/bin/sh', args: ['-c', STAY_AS_PARENT, 'tarrowind-uninstall', ...removal] };
  }
  if (kind !== 'windows-nsis') return undefined;
  return {
    program: powerShellPath(env),
    args: ['-NoLogo', '-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden', '-Command', WINDOWS_SCRIPT],
    env: { VEXTAL_TARROWIND_PID: String(process.pid), VEXTAL_TARROWIND_UNINSTALLER: targetLabel },
  };
}
