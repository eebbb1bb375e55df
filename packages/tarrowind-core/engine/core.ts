import type { PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import type { TokenKeeper } from './account/token-keeper.ts';
import type { ApiClient } from './api/client.ts';
import type { IdentifyFolder } from './identity/folder-identity.ts';
import type { InstanceLease } from './instance/owner-lock.ts';
import type { EngineFeatures, EngineStartOptions } from './start-options.ts';

/** Where memory sync works, and for whom. */
export interface FerylContext {
  api: ApiClient;
  accountId: string;
  /** Of the enrolled project. */
  projectId: string;
  /** Where an agent works on the project, or the person linked it. */
  ferylRoot: string;
  webBaseUrl: string | undefined;
  /** The mode that is on now. This client does not refuse writes by itself. */
  pausedBy(): Promise<PrivateModeLevel | undefined>;
}

/** For this checkout, if it still is one of the project, and else for the latest. */
export type FindFerylContext = (checkout?: string) => Promise<FerylContext | undefined>;

/** What the engine gives each module to build its services on. */
export interface EngineCore {
  log: Logger;
  notifier: Notifier;
  options: EngineStartOptions;
  features: EngineFeatures;
  singletonLease: InstanceLease;
  tokens: TokenKeeper;
  /** What follows is answered by `control-room/engine.ts`, and not to be called before the services start. */
  resolveFerylContext: FindFerylContext;
  nativeIdentity: IdentifyFolder;
  registeredWorkspaces(): WorkspaceRecord[];
  /** To be told whenever these are others, or were used. */
  workspacesChanged(): void;
  /** These two are of the signed-in account. The second fails when the service cannot be asked. */
  signedInAccountIsFeryl(): Promise<boolean>;
  inPrivateMode(): Promise<boolean>;
}
