/*
 * Declares the manager's requests about projects, local sources and phone access, as three areas
 * with a channel prefix each. No request here has a shape, so the shell receives the arguments in
 * exactly the order the page passed them. There are no pushes either: a page learns how a scan
 * stands by asking.
 */
import type {
  DocumentSelectionResult,
  LocalSource,
  LocalSourceLinkRequest,
  LocalSourceLinkResult,
  LocalSourcePlan,
  LocalSourceScanStatus,
} from '@tarrowind/shared/app-records/local-sources.ts';
import type { CreatedProject, ProjectCatalog, ProjectLinkTargets } from '@tarrowind/shared/app-records/projects.ts';
import type { RememberRequest, RememberResult } from '@tarrowind/shared/app-records/remember.ts';
import type { RemoteControlStatus } from '@tarrowind/shared/app-records/remote-control.ts';
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { area, ask } from '../define.ts';

/**
 * The setup window reuses several of these members by reference, so a changed signature reaches
 * both windows. In `linkProject` all three arguments are strings, and swapped ones would still
 * compile.
 */
export const projects = area('projects', {
  getProjectCatalog: ask<[], ProjectCatalog>(),
  /** Looks for workspaces again first. */
  scanProjects: ask<[], ProjectCatalog>(),
  rememberMemory: ask<[memory: RememberRequest & { accountId: string }], RememberResult>(),
  /** Answers the folder that the user picked, or null. */
  chooseWorkspace: ask<[], string | null>(),
  createSetupProject: ask<[accountId: string, name: string], CreatedProject>(),
  getProjectTargets: ask<[root: string], ProjectLinkTargets>(),
  linkProject: ask<[root: string, accountId: string, projectId: string], WorkspaceRecord>(),
  /** The person has reviewed the folder's link, and it stands. */
  keepLink: ask<[root: string], void>(),
  unlinkProject: ask<[root: string], WorkspaceRecord>(),
  forgetMissingProject: ask<[root: string], void>(),
});

/**
 * Finding sources starts from a folder's root, while the requests on a single source take its
 * `sourceId`. Leaving out the optional id sends an empty argument list.
 */
export const localSources = area('local-sources', {
  discoverLocalSources: ask<[root: string], LocalSourcePlan>(),
  confirmLocalSources: ask<[link: LocalSourceLinkRequest], LocalSourceLinkResult>(),
  scanLocalSource: ask<[sourceId: string], LocalSourceScanStatus>(),
  cancelLocalSourceScan: ask<[sourceId: string], LocalSourceScanStatus>(),
  /** Without an id, of all sources. */
  getLocalSourceStatus: ask<[sourceId?: string], LocalSourceScanStatus[]>(),
  setLocalSourceAutoRefresh: ask<[sourceId: string, enabled: boolean], LocalSource>(),
  syncLocalSourceDocuments: ask<[sourceId: string, paths: string[]], DocumentSelectionResult>(),
  disconnectLocalSource: ask<[sourceId: string], void>(),
});

/**
 * Channels use the area's name, not the constant's:
 * "tarrowind:remote-control:getRemoteControlSettings".
 */
export const phoneAccess = area('remote-control', {
  getRemoteControlSettings: ask<[], RemoteControlStatus>(),
  setRemoteControlWorkspace: ask<[root: string, enabled: boolean], RemoteControlStatus>(),
});
