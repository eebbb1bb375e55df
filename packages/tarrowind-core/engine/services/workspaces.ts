import type {
  WorkspaceRecord,
  WorkspaceResolution,
  WorkspaceRow,
  WorkspaceTopology,
} from '@tarrowind/shared/app-records/workspaces.ts';
import type { SyncStatus } from '@tarrowind/shared/control-socket/status.ts';
import type { BackgroundService } from './background-service.ts';

/** The user's folders, their sync with the service, and the context for each prompt. */
export interface WorkspaceServices {
  registry: Registry;
  topology: Topology;
  sync: Sync;
  resolver: Resolver;
  documents: SyncedDocuments;
}

export interface Registry extends BackgroundService {
  list(): WorkspaceRecord[];
  /** Whether the session's folder was new. */
  reportSession(folder: string, host: string): Promise<boolean>;
  resolveWorkspace(folder: string): Promise<WorkspaceResolution>;
  proactiveCycle(): Promise<void>;
  /** Resolves the known folders, if that was not yet done for whoever is signed in. */
  onTokenChanged(): Promise<void>;
  onSignedOut(): void;
  recordExplicitBinding(root: string, binding: ExplicitBinding): Promise<WorkspaceRecord>;
  /** Ends the conflict of a folder's link with its remotes. The binding file stays as it is: it may be read-only. */
  keepLink(root: string): Promise<void>;
  /** Reads anew the binding that applies to each root, and registers the roots that are not known yet. */
  refreshLocalBindings(roots: string[]): Promise<WorkspaceRecord[]>;
  /** Whether the root was known. */
  forget(root: string): Promise<boolean>;
}

/** A link that the user has just made. */
export interface ExplicitBinding {
  bindingRoot: string;
  accountId: string;
  projectId: string;
  projectName: string;
}

/** Where folders stand among checkouts and worktrees, as the disk says now. */
export interface Topology {
  workspaceTopologyOf(folder: Pick<WorkspaceRecord, 'root' | 'project_id'>): Promise<WorkspaceTopology>;
  workspaceRowOf(record: WorkspaceRecord): Promise<WorkspaceRow>;
  /** Whether a folder that nobody linked has its project only from the clones right inside it. */
  isMatchedByClonesInside(record: WorkspaceRecord): Promise<boolean>;
}

export interface SyncPassResult {
  pulled: string[];
  unchanged: string[];
  pushed: string[];
  failed: string[];
  took_ms: number;
}

export interface Sync extends BackgroundService {
  status(): SyncStatus;
  syncNow(reason: string): Promise<SyncPassResult>;
  onTokenChanged(accessToken: string): void;
  onSignedOut(): void;
  onWake(): void;
}

/** Each takes a hook's request as it arrived and refuses by itself what it cannot use. */
export interface Resolver {
  start(body: unknown): Promise<object>;
  take(body: unknown): Promise<object>;
  join(body: unknown): Promise<object>;
  reuse(body: unknown): Promise<object>;
  reserveDelivery(body: unknown): Promise<object>;
  reserveLateDelivery(body: unknown): Promise<object>;
  commitDelivery(body: unknown): Promise<boolean>;
  releaseDelivery(body: unknown): Promise<boolean>;
  reportDelivery(body: unknown): Promise<boolean>;
  stop(): void | Promise<void>;
}

/** The documents on this computer, read afresh for each request, which arrives unchecked. */
export interface SyncedDocuments {
  search(body: unknown): Promise<{ hits: object[]; synced_at: string | null }>;
  read(body: unknown): Promise<{ documents: object[]; synced_at: string | null }>;
}
