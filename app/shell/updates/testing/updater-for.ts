/*
 * Builds an `AppUpdateController` over the real platform updater for tests, with recorders in
 * place of what would launch, quit or relaunch. Both objects write to the same `steps` list, so a
 * test can read the order of effects across them. States, notices and log lines are collected
 * separately and returned beside the controller.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { vi } from 'vitest';
import type { AppUpdateState } from '../../../windows/bridge/records/app-updates.ts';
import { AppUpdateController, type AppUpdateControllerOptions } from '../controller.ts';
import { updateNotice } from '../notice.ts';
import { createPlatformUpdater } from '../stable/platform-updater.ts';
import type { UpdateTarget } from '../state.ts';

/** The real updater of a version 1.0.0, on Windows unless told otherwise. What would end the app is only noted. */
export function updaterFor(changes: Partial<UpdateTarget> = {}, options: Partial<AppUpdateControllerOptions> = {}) {
  const target: UpdateTarget = {
    currentVersion: '1.0.0',
    channel: 'stable',
    platform: 'win32',
    arch: 'x64',
    ...changes,
  };
  const { platform, channel, currentVersion: version } = target;
  const log = recordingLogger();
  // `quitAndInstall` adds 'launch' and then 'quit', since it awaits the launch; `relaunch` adds
  // 'relaunch' and then 'quit'.
  const steps: string[] = [];
  const notices: string[] = [];
  const states: AppUpdateState[] = [];
  const paths = { home: homedir(), applicationData: join(homedir(), 'data'), downloads: join(homedir(), 'Downloads') };
  const application = { version, paths, executable: '/app/tarrowind', relaunch: () => void steps.push('relaunch') };
  const launch = vi.fn(async () => void steps.push('launch'));
  const quit = () => void steps.push('quit');
  // Linux and 'beta-test' get no backend, the same cases in which `defaultInstallMode` answers
  // 'manual-download'.
  const hasBackend = platform !== 'linux' && channel === 'stable';
  const updater = new AppUpdateController({
    target,
    supported: true,
    backend: hasBackend ? createPlatformUpdater({ platform, application, quit, launch, log }) : undefined,
    automaticDownloadEnabled: false,
    persistAutomaticDownload: async () => {},
    mayQuit: async () => true,
    beforeInstall: async () => void steps.push('shutdown'),
    notify: (state) => notices.push(updateNotice(state).body),
    log,
    ...options,
  });
  updater.subscribe((state) => states.push(state));
  // The cache path must match the one that `createPlatformUpdater` joins from `applicationData`,
  // or tests would look in another folder.
  return { updater, states, steps, notices, launch, log, cache: join(paths.applicationData, 'pending-update') };
}
