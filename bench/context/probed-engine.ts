/** The engine with all its modules as a child process, which a benchmark can ask what only it can see or do. */
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pruneExpiredStorage } from '@tarrowind/core/context/resolve-runs/storage/prune.ts';
import { Engine } from '@tarrowind/core/control-room/engine.ts';
import { modules } from '@tarrowind/core/control-room/modules.ts';
import { createAccountApiClient } from '@tarrowind/core/engine/account/account-clients.ts';
import type { IntegrationAction, IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { checkoutBundleFolder } from '../../app/shell/runtime/bundle.ts';
import { ManagedRuntimeInstaller } from '../../app/shell/runtime/installer.ts';
import { watchStalls } from '../measuring/stalls.ts';

export type Probe = keyof typeof probes;

const runtime = new ManagedRuntimeInstaller(checkoutBundleFolder());
const started = await Engine.start({ notifySink: () => {}, managedRuntime: () => runtime.ensure() }, modules);
if (started.kind !== 'running') throw new Error('Another engine runs in this home.');
const { registry, sync } = started.engine.services.workspaces;
const { plans, services } = started.engine;
const runFolder = userConfigPath('resolve-runs');
let endWatch: () => Promise<number>;
let writtenBytes = 0;

async function forever(work: () => Promise<unknown>): Promise<never> {
  for (;;) await work();
}

async function carryOut(hostId: IntegrationHostId, action: IntegrationAction): Promise<void> {
  const { planId, blockedReason } = await plans.createIntegrationPlan(hostId, action);
  const error = blockedReason ?? (await plans.applyIntegrationPlan(planId)).error;
  if (error) throw new Error(error);
}

const probes = {
  /** Waits out the work that follows a start. */
  settle: () => Promise.all([sync.syncNow('bench'), pruneExpiredStorage(runFolder)]),

  keepBusy() {
    void forever(() => sync.syncNow('bench'));
    void forever(() => registry.proactiveCycle());
    void forever(() => pruneExpiredStorage(runFolder));
  },

  /** For the workspace "shop" in the home folder. Answers when the first pass is over. */
  async keepSyncingMemory() {
    const { runMemorySync } = await import('@tarrowind/core/memory/sync/run.ts');
    const [api, home] = [await createAccountApiClient(demo.accountId), homedir()];
    const log = recordingLogger();
    const place = { home, ferylRoot: join(home, 'shop'), projectId: demo.projects[0].id };
    const pass = () => runMemorySync({ log, api, ...place, trigger: 'manual', clientVersion: 'bench' });
    if ((await pass()).writes.written === 0) throw new Error('The pass wrote nothing, so it is no load.');
    void forever(pass);
  },

  /** Installs the published release in Codex, over whatever is there. */
  installPlugin: () => carryOut('codex', 'install'),

  /** Makes Cursor known to the plans, and gives it the published release. */
  async installInCursor() {
    await services.integrations.manager.inspectAll();
    await carryOut('cursor', 'install');
  },

  updateCursor: () => carryOut('cursor', 'update'),

  async watchStalls() {
    endWatch = await watchStalls();
  },

  /** In milliseconds, since `watchStalls`. */
  longestStall: () => endWatch(),

  /** Into run files and markers, since the last time that it was asked. */
  writtenBytes() {
    const temporaryOf = new Map<string, string>();
    watchEffects(async ({ kind, path }) => {
      if (!path.startsWith(runFolder)) return;
      if (kind === 'create') temporaryOf.set(path.replace(/\.json\..*/, '.json'), path);
      if (kind !== 'rename') return;
      const { size } = await stat(temporaryOf.get(path)!);
      writtenBytes += size;
    });
    const written = writtenBytes;
    writtenBytes = 0;
    return written;
  },
};

process.on('message', async (probe: Probe) => process.send!({ answer: await probes[probe]() }));
process.on('disconnect', () => process.exit());
process.send!('ready');
