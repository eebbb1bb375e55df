/*
 * Builds a coordinator on a test computer's home, clock and API client, and returns it with the
 * objects that steer and observe it. Its callbacks read `account` whenever they are called, so a
 * test signs out, pauses or changes project by assigning to that object. Reports collect in
 * `reports` in the order they arrive.
 */
import { globSync } from 'node:fs';
import { dirname } from 'node:path';
import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { onTestFinished } from 'vitest';
import { MemorySyncCoordinator } from '../coordinator/coordinator.ts';
import type { TestComputer } from './sync-scene.ts';

/** The real coordinator of a test's computer, not yet started. `account` is what the engine would tell it. */
export function coordinatorOf(computer: TestComputer) {
  const { api, home, projectId, now } = computer;
  const account = {
    signedIn: true,
    paused: undefined as PrivateModeLevel | Error | undefined,
    projectId: projectId as string,
  };
  const reports: FerylSyncReport[] = [];
  const log = recordingLogger();
  // An `Error` in `paused` becomes a rejection, which lets a test play a lookup that fails.
  const pausedBy = async () => (account.paused instanceof Error ? Promise.reject(account.paused) : account.paused);
  const fixed = { api, accountId: demo.accountId, webBaseUrl: undefined, pausedBy };
  const coordinator = new MemorySyncCoordinator({
    log,
    home,
    now,
    clientVersion: '1.2.3',
    // The default is read at each call, so a changed `ferylRoot` of the computer counts at once.
    context: async (checkout = computer.ferylRoot) =>
      account.signedIn ? { ...fixed, projectId: account.projectId, ferylRoot: checkout } : undefined,
    workspaces: () => globSync(`${home}/**/.vextal`).map(dirname),
    onReport: (report) => reports.push(report),
  });
  onTestFinished(() => coordinator.stop());
  return { coordinator, account, reports, log };
}
