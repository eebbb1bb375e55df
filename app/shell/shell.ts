import { join } from 'node:path';
import type { Engine, EngineStartResult } from '@tarrowind/core/control-room/engine.ts';
import type { DesktopPlatform, DesktopWindow } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { RequestRouter } from './gate/request-router.ts';
import { signInTenantHost } from './gate/sign-in-address.ts';
import type { UninstallPlanner } from './removal/uninstall-planner.ts';
import { ManagedRuntimeInstaller } from './runtime/installer.ts';
import { setupIdentity } from './setup/identity.ts';
import { SetupProgressStore } from './setup/progress-store.ts';
import { StartAtLogin } from './start-at-login/start-at-login.ts';
import { AgentPreviewSwitch } from './stores/agent-preview.ts';
import { WorkspacePreferenceStore } from './stores/workspace-preferences.ts';
import type { DraftCloseGuard } from './surfaces/closing/draft-close-guard.ts';
import { QuitApproval } from './surfaces/closing/quit-approval.ts';
import type { GeometryTracker } from './surfaces/geometry/track-geometry.ts';
import { WindowStateStore } from './surfaces/geometry/window-state-store.ts';
import { PendingReadiness } from './surfaces/readiness.ts';
import { WindowSlots } from './surfaces/slots.ts';
import { WindowTransitionQueue } from './surfaces/transition-queue.ts';
import type { TrayController } from './tray/controller.ts';
import type { AppUpdateController } from './updates/controller.ts';

/** All that the main process holds. Start-up, the windows and their requests meet here and nowhere else. */
export interface Shell {
  readonly desktop: DesktopPlatform;
  readonly log: Logger;
  /** Read it at each use: there is none before it has started, and none from the moment that shutdown begins. */
  engine?: Engine | undefined;
  /** There once the engine has begun to start. */
  engineStart?: Promise<EngineStartResult>;
  removalPlanner?: UninstallPlanner | undefined;
  tray?: TrayController | undefined;
  appUpdater?: AppUpdateController;
  /** There once shutdown has begun. */
  shutdown?: Promise<void>;
  /** While the app removes itself, requests that would change something are refused. */
  uninstalling: boolean;
  /** Stays up once an install has succeeded, since the process is about to end. */
  installingUpdate: boolean;
  downloadingBeta: boolean;

  /** The only host whose sign-in page the app opens. */
  readonly tenantHost: string;
  readonly runtime: ManagedRuntimeInstaller;
  readonly startAtLogin: StartAtLogin;
  readonly setupProgress: SetupProgressStore;
  readonly agentPreview: AgentPreviewSwitch;
  readonly workspacePreferences: WorkspacePreferenceStore;

  readonly requests: RequestRouter;
  readonly slots: WindowSlots;
  readonly transitions: WindowTransitionQueue;
  readonly captureOpening: SingleFlight<void>;
  readonly pendingReadiness: PendingReadiness;
  readonly windowStates: WindowStateStore;
  readonly geometryTrackers: WeakMap<DesktopWindow, GeometryTracker>;
  /** By the id of each manager window. */
  readonly draftCloseGuards: Map<string, DraftCloseGuard>;
  readonly quitApproval: QuitApproval;
}

/** A shell in which nothing runs yet. */
export function createShell(desktop: DesktopPlatform, log: Logger, runtimeBundle: string): Shell {
  const { application } = desktop;
  const { applicationData } = application.paths;
  const shell: Shell = {
    desktop,
    log,
    uninstalling: false,
    installingUpdate: false,
    downloadingBeta: false,
    tenantHost: signInTenantHost(process.env),
    runtime: new ManagedRuntimeInstaller(runtimeBundle),
    startAtLogin: new StartAtLogin(desktop),
    setupProgress: new SetupProgressStore(join(applicationData, 'setup-progress')),
    agentPreview: new AgentPreviewSwitch(applicationData),
    workspacePreferences: new WorkspacePreferenceStore(join(applicationData, 'native-workspace-preferences'), () =>
      setupIdentity(requireEngine(shell)),
    ),
    requests: new RequestRouter(log, () => shell.uninstalling),
    slots: new WindowSlots(),
    transitions: new WindowTransitionQueue(),
    captureOpening: new SingleFlight(),
    pendingReadiness: new PendingReadiness(),
    windowStates: new WindowStateStore(applicationData),
    geometryTrackers: new WeakMap(),
    draftCloseGuards: new Map(),
    quitApproval: new QuitApproval(
      () => [...shell.draftCloseGuards.values()],
      () => application.quit(),
    ),
  };
  return shell;
}

export function requireEngine({ engine }: Shell): Engine {
  if (!engine || engine.stopped) throw new Failure(appFailures.stopping);
  return engine;
}
