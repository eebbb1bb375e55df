import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { EngineStartOptions } from '@tarrowind/core/engine/start-options.ts';
import type { Notice } from '@tarrowind/shared/logging/notifier.ts';
import type { Shell } from '../shell.ts';
import { createProtectedCredentialStore } from '../stores/protected-credentials.ts';
import { openManagerWindow, reportWindowFailure } from '../surfaces/open-surface.ts';
import { sendToWindow } from '../surfaces/slots.ts';

/** What the engine gets of the desktop, and how it reaches the tray and the windows. */
export function engineOptions(shell: Shell, onOpenRequest: () => void): EngineStartOptions {
  const { desktop, slots } = shell;
  const { version, paths } = desktop.application;
  const credentials = join(paths.applicationData, 'remote-control-credentials');
  return {
    // One logger for the process: two would each count the file's size and rotate it under the other.
    logger: shell.log,
    version,
    enableNativeAgent: shell.agentPreview.active,
    enableEncryptedDevices: shell.agentPreview.active,
    remoteControlSecrets: createProtectedCredentialStore(credentials, desktop.protectedStorage),
    managedRuntime: () => shell.runtime.ensure(),
    integrationDiscoveryHome: paths.home,
    localSources: {
      workerPath: fileURLToPath(import.meta.resolve('@tarrowind/core/scan-worker/main.ts')),
      systemIdleSeconds: () => desktop.power.idleSeconds(),
      onBatteryPower: () => desktop.power.onBattery(),
    },
    notifySink: (notice) => showNotice(shell, notice),
    // The manager follows what the tray finds.
    onPluginsUpdated: () => void shell.tray?.refreshIntegrations({ quietly: true }),
    onNativeMemoryState(state) {
      shell.tray?.setNativeMemoryState(state);
      sendToWindow(slots.main?.window, 'onMemoryState', state);
    },
    onFerylReport(report) {
      shell.tray?.noteFerylReport();
      sendToWindow(slots.main?.window, 'feryl.onReport', report);
    },
    // The engine has stopped by now.
    onShutdownRequest: () => shell.quitApproval.quitWithoutAsking(),
    onOpenRequest,
  };
}

function showNotice(shell: Shell, { kind, title, body }: Notice): void {
  const openMemory = () => void openManagerWindow(shell, 'memory').catch((error) => reportWindowFailure(shell, error));
  shell.desktop.showNotice({
    title: `Vextal — ${title}`,
    body,
    ...(kind === 'native_memory_drift' && { onClick: openMemory }),
  });
}
