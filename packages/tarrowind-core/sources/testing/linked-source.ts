import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { LocalSource, LocalSourceScanStatus } from '@tarrowind/shared/app-records/local-sources.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { type FolderContents, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished } from 'vitest';
import { LocalSourceCoordinator } from '../coordinator.ts';

export const SCANNER = '/api/scanner/graph/local';

export async function startCoordinator(
  workerPath = join(import.meta.dirname, 'held-worker.ts'),
  idleSeconds = 0,
  log = recordingLogger(),
) {
  // With the default of 0 idle seconds the person never counts as away, as AutomaticScans asks for
  // at least 60.
  const power = { systemIdleSeconds: () => idleSeconds, onBatteryPower: () => false };
  const coordinator = new LocalSourceCoordinator(log, { workerPath, ...power });
  // Registered before the start, so that a coordinator whose start fails is stopped as well.
  onTestFinished(() => coordinator.stop());
  await coordinator.start();
  return coordinator;
}

export async function link(coordinator: LocalSourceCoordinator, folder: string): Promise<LocalSource[]> {
  const { planId } = await coordinator.discover(folder);
  return (await coordinator.confirmLink({ planId, accountId: demo.accountId, projectId: demo.projects[0].id })).sources;
}

/** Signed in at the stand-in, with a folder of these files linked to the first demo project. */
export async function linkedSource(files: FolderContents = {}, workerPath?: string) {
  const log = recordingLogger();
  const standIn = await startStandIn();
  await standIn.signIn();
  const coordinator = await startCoordinator(workerPath, 0, log);
  const folder = temporaryFolder();
  writeFiles(folder, files);
  const { sourceId, root } = (await link(coordinator, folder))[0]!;
  return { standIn, coordinator, log, sourceId, root };
}

/**
 * Rest is not always success: an upload that waits for its retry has finishedAt null but an error,
 * and that ends the wait too.
 */
export async function statusAtRest(
  coordinator: LocalSourceCoordinator,
  sourceId: string,
): Promise<LocalSourceScanStatus> {
  const status = () => coordinator.status(sourceId)[0];
  await expect.poll(() => status()?.finishedAt ?? status()?.error).toBeDefined();
  return status()!;
}

export async function scanToRest(
  coordinator: LocalSourceCoordinator,
  sourceId: string,
): Promise<LocalSourceScanStatus> {
  // A status left from an earlier scan would end the wait at once, so this relies on scan() having
  // replaced it by the time it resolves.
  await coordinator.scan(sourceId);
  return statusAtRest(coordinator, sourceId);
}

export function queueFiles(): string[] {
  return readdirSync(userConfigPath('scan-queue'));
}
