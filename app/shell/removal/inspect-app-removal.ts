import { access, constants, lstat, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve, win32 } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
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
}

export type ReadyCheck = Extract<AppRemovalCheck, { status: 'ready' }>;
type Way = Pick<ReadyCheck, 'kind' | 'targetLabel' | 'detail'>;

/** How this installation can remove itself, or why it cannot. Touches nothing and never fails. */
export async function inspectAppRemoval(context: AppInstallContext): Promise<AppRemovalCheck> {
  const about = { channel: context.channel, displayName: APP_NAME, platform: context.platform };
  try {
    return { ...about, status: 'ready', ...(await wayOfRemoval(context)) };
  } catch (error) {
    const detail = 'Tarrowind left the application untouched.';
    return { ...about, status: 'blocked', detail, blockedReason: errorMessage(error) };
  }
}

/** Fails unless a removal would still take the very thing that the user saw in the preview. */
export async function requireUnchanged(approved: ReadyCheck, context: AppInstallContext): Promise<void> {
  const now = await inspectAppRemoval(context);
  const isSame =
    now.status === 'ready' &&
    now.kind === approved.kind &&
    now.targetLabel === approved.targetLabel &&
    now.channel === approved.channel;
  if (!isSame) throw new Error('The installed Tarrowind application changed after the uninstall preview.');
}

export function powerShellPath(env: NodeJS.ProcessEnv): string {
  const root = env.SystemRoot?.trim() || 'C:\\Windows';
  if (!win32.isAbsolute(root)) throw new Error('Windows SystemRoot is invalid.');
  return join(root, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
}

function wayOfRemoval(context: AppInstallContext): Promise<Way> {
  const { platform, isPackaged, execPath, env } = context;
  if (!isPackaged) throw new Error('Development builds must be stopped from their terminal and removed manually.');
  if (platform === 'darwin') return trashBundle(context);
  if (platform === 'win32') return runUninstaller(context);
  if (platform !== 'linux') throw new Error(`Tarrowind self-uninstall is not supported on ${platform}.`);
  const image = ownAppImage(execPath, env);
  return image ? trashAppImage(image) : removePackage();
}

async function trashBundle({ resourcesPath, execPath }: AppInstallContext): Promise<Way> {
  const named = resolve(resourcesPath, '..', '..');
  if (basename(named) !== `${APP_NAME}.app`) {
    throw new Error('The running macOS application does not match the expected Tarrowind identity.');
  }
  if (!(await lstat(named)).isDirectory()) throw new Error('Tarrowind application bundle is unsafe.');
  const bundle = await realpath(named);
  if (isSameOrInside(bundle, '/Volumes')) {
    throw new Error(
      'Move Tarrowind to Applications before uninstalling it; mounted DMG copies are never self-removed.',
    );
  }
  const executable = await realpath(execPath);
  if (executable === bundle || !isSameOrInside(executable, bundle)) {
    throw new Error('The running executable is not inside the verified Tarrowind application bundle.');
  }
  const detail = `${APP_NAME}.app will be moved to Trash after the requested integration cleanup succeeds.`;
  return { kind: 'mac-trash', targetLabel: bundle, detail };
}

async function runUninstaller({ execPath, env }: AppInstallContext): Promise<Way> {
  if (basename(execPath).toLowerCase() !== `${APP_NAME}.exe`.toLowerCase()) {
    throw new Error('The running Windows executable does not match the expected Tarrowind identity.');
  }
  const uninstaller = join(dirname(execPath), `Uninstall ${APP_NAME}.exe`);
  await requireProgram(uninstaller, 'Tarrowind Windows uninstaller');
  await requireProgram(powerShellPath(env), 'Windows PowerShell');
  const detail = `The installed ${APP_NAME} uninstaller will run after Tarrowind exits. Local Vextal data will be kept.`;
  return { kind: 'windows-nsis', targetLabel: uninstaller, detail };
}

async function trashAppImage(image: string): Promise<Way> {
  if (!isAbsolute(image)) throw new Error('The running AppImage path is not absolute.');
  await requireProgram(image, 'Tarrowind AppImage');
  const detail = 'The exact running Tarrowind AppImage will be moved to Trash.';
  return { kind: 'linux-appimage', targetLabel: await realpath(image), detail };
}

async function removePackage(): Promise<Way> {
  await requireProgram(PKEXEC, 'pkexec');
  await requireProgram(APT_GET, 'apt-get');
  const detail = `Linux will ask for permission to remove only the ${PACKAGE_NAME} package. Local Vextal data will be kept.`;
  return { kind: 'linux-deb', targetLabel: PACKAGE_NAME, detail };
}

/** A regular file, not a link to one, that the user may run. */
async function requireProgram(path: string, name: string): Promise<void> {
  if (!(await lstat(path)).isFile()) throw new Error(`${name} is unsafe.`);
  await access(path, constants.X_OK);
}
