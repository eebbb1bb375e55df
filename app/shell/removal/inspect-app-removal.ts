/*
 * Works out which removal route fits the running copy and returns it as data, changing nothing on
 * disk. The platform picks one of four routes; each one checks the files it depends on and then
 * names a target. A thrown Failure or a file system error on the way becomes a blocked check with
 * one sentence to show. A second entry point runs the same inspection again just before the
 * removal and compares it with what was approved, so preview and removal follow the same rules.
 */
import { access, constants, lstat, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve, win32 } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { removalFailures, removalUnsupported } from '@tarrowind/shared/failures/removal.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { told } from '@tarrowind/shared/failures/told.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { ReleaseChannel } from '../../windows/bridge/records/app-updates.ts';
import type { AppRemovalCheck } from '../../windows/bridge/records/removal.ts';
import { ownAppImage } from '../own-app-image.ts';

const APP_NAME = 'Vextal Tarrowind';
const PACKAGE_NAME = 'vextal-tarrowind';
export const PKEXEC = '/usr/bin/pkexec';
export const APT_GET = '/usr/bin/apt-get';

/** How this copy of the app is installed. */
export interface AppInstallContext {
  platform: NodeJS.Platform;
  isPackaged: boolean;
  channel: ReleaseChannel;
  execPath: string;
  resourcesPath: string;
  env: NodeJS.ProcessEnv;
  log: Logger;
}

export type ReadyCheck = Extract<AppRemovalCheck, { status: 'ready' }>;
type Way = Pick<ReadyCheck, 'kind' | 'targetLabel' | 'detail'>;

/** How this installation can remove itself, or why it cannot. Touches nothing and never fails. */
export async function inspectAppRemoval(context: AppInstallContext): Promise<AppRemovalCheck> {
  const about = { channel: context.channel, displayName: APP_NAME, platform: context.platform };
  try {
    // The await has to stay inside the `try`: wayOfRemoval throws some refusals directly and the
    // routes reject with others, and both must reach the catch below.
    return { ...about, status: 'ready', ...(await wayOfRemoval(context)) };
  } catch (error) {
    // A Failure already carries its sentence. Anything else, such as ENOENT from `lstat` when the
    // uninstaller is missing, gets the general refusal and stays attached as the cause.
    const reason =
      error instanceof Failure
        ? error
        : new Failure(removalFailures.notByItself, errorMessage(error), { cause: error });
    const blockedReason = told(context.log, 'app removal is blocked', reason);
    return { ...about, status: 'blocked', detail: 'Tarrowind left the application untouched.', blockedReason };
  }
}

/** Fails unless a removal would still take the very thing that the user saw in the preview. */
export async function requireUnchanged(approved: ReadyCheck, context: AppInstallContext): Promise<void> {
  const now = await inspectAppRemoval(context);
  // A re-check that comes out blocked counts as a change too. If the uninstaller has been deleted
  // since the preview, the caller gets appChanged and not the narrower refusal. `detail` is left
  // out because it only describes the kind and target.
  const isSame =
    now.status === 'ready' &&
    now.kind === approved.kind &&
    now.targetLabel === approved.targetLabel &&
    now.channel === approved.channel;
  if (!isSame) throw new Failure(removalFailures.appChanged);
}

export function powerShellPath(env: NodeJS.ProcessEnv): string {
  // `||` and not `??`, so that a SystemRoot of nothing but spaces also falls back to the default.
  const root = env.SystemRoot?.trim() || 'C:\\Windows';
  if (!win32.isAbsolute(root)) throw new Failure(removalFailures.systemRootInvalid);
  return join(root, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
}

function wayOfRemoval(context: AppInstallContext): Promise<Way> {
  const { platform, isPackaged, execPath, env } = context;
  // Tested before the platform, so an unpackaged run is refused on every system before any path is
  // looked at.
  if (!isPackaged) throw new Failure(removalFailures.developmentBuild);
  if (platform === 'darwin') return trashBundle(context);
  if (platform === 'win32') return runUninstaller(context);
  if (platform !== 'linux') throw new Failure(removalUnsupported.of({ platform }));
  const image = ownAppImage(execPath, env);
  // Without an AppImage, Linux takes the package route. That one needs both pkexec and apt-get, so
  // a system lacking either comes out blocked.
  return image ? trashAppImage(image) : removePackage();
}

async function trashBundle({ resourcesPath, execPath }: AppInstallContext): Promise<Way> {
  // Two levels up from the resources lies the bundle: `/Applications/Vextal
  // Tarrowind.app/Contents/Resources` gives `/Applications/Vextal Tarrowind.app`.
  const named = resolve(resourcesPath, '..', '..');
  if (basename(named) !== `${APP_NAME}.app`) throw new Failure(removalFailures.otherBundle);
  // `lstat` does not follow links, so a link with the right name is refused. This must come before
  // `realpath`, which would resolve the link away.
  if (!(await lstat(named)).isDirectory()) throw new Failure(removalFailures.bundleUnsafe);
  const bundle = await realpath(named);
  // The resolved path is tested, so a bundle reached through a linked folder is still recognised
  // as lying under `/Volumes`.
  if (isSameOrInside(bundle, '/Volumes')) throw new Failure(removalFailures.onDiskImage);
  const executable = await realpath(execPath);
  // The running program must lie strictly inside the bundle that would be trashed. Equality is
  // excluded separately because isSameOrInside accepts it.
  if (executable === bundle || !isSameOrInside(executable, bundle)) {
    throw new Failure(removalFailures.outsideBundle);
  }
  const detail = `${APP_NAME}.app will be moved to Trash after the requested integration cleanup succeeds.`;
  return { kind: 'mac-trash', targetLabel: bundle, detail };
}

async function runUninstaller({ execPath, env }: AppInstallContext): Promise<Way> {
  // Windows file names ignore case, so the comparison does too.
  if (basename(execPath).toLowerCase() !== `${APP_NAME}.exe`.toLowerCase()) {
    throw new Failure(removalFailures.otherExecutable);
  }
  const uninstaller = join(dirname(execPath), `Uninstall ${APP_NAME}.exe`);
  await requireProgram(uninstaller, removalFailures.uninstallerUnsafe);
  // The uninstaller is started through PowerShell later on, so its absence has to block the
  // preview already.
  await requireProgram(powerShellPath(env), removalFailures.powerShellUnsafe);
  const detail = `The installed ${APP_NAME} uninstaller will run after Tarrowind exits. Local Vextal data will be kept.`;
  return { kind: 'windows-nsis', targetLabel: uninstaller, detail };
}

async function trashAppImage(image: string): Promise<Way> {
  // A relative path would be resolved against the working directory and could mean another file.
  if (!isAbsolute(image)) throw new Failure(removalFailures.appImageNotAbsolute);
  await requireProgram(image, removalFailures.appImageUnsafe);
  const detail = 'The exact running Tarrowind AppImage will be moved to Trash.';
  // The file itself is known not to be a link by now, so `realpath` only resolves linked folders
  // above it.
  return { kind: 'linux-appimage', targetLabel: await realpath(image), detail };
}

async function removePackage(): Promise<Way> {
  await requireProgram(PKEXEC, removalFailures.pkexecUnsafe);
  await requireProgram(APT_GET, removalFailures.aptGetUnsafe);
  const detail = `Linux will ask for permission to remove only the ${PACKAGE_NAME} package. Local Vextal data will be kept.`;
  // Here the target is a package name and not a path; removalCommand passes it to apt-get as the
  // last argument.
  return { kind: 'linux-deb', targetLabel: PACKAGE_NAME, detail };
}

/** A regular file, not a link to one, that the user may run. */
async function requireProgram(path: string, refusal: Sentence): Promise<void> {
  if (!(await lstat(path)).isFile()) throw new Failure(refusal);
  // A missing execute permission rejects with the system's error and not with `refusal`, so
  // inspectAppRemoval reports it as notByItself.
  await access(path, constants.X_OK);
}
