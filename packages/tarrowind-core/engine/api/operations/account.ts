/** The user, the account's settings and its projects. */
import type { PrivateModeLevel, PrivateModeSetting } from '@tarrowind/shared/app-records/private-mode.ts';
import type { AccountOption, ApiRequestOptions, ApiRequests } from '../requests.ts';
import type { ResolveSignals } from '../resolve/resolution.ts';
import { memberOf, route, withQuery } from './route.ts';

export interface ServiceAccount {
  id: string;
  name: string;
  /** "personal" for the user's own account. */
  kind: string;
  tier: string;
  role: string;
}

export interface UserProfile {
  user_id: string;
  auth0_sub: string;
  email: string | null;
  display_name: string | null;
  default_account_id: string | null;
  accounts: ServiceAccount[];
}

/**
 * A scan record is passed on as the service shaped it: `latest_scan` has no known fields, so check
 * each value before use. It is null, not missing, when there is none.
 */
export interface ServiceSource {
  id: string;
  type: string;
  display_name: string;
  provider: string | null;
  remote_identity: string | null;
  scan_mode: string | null;
  latest_scan: Record<string, unknown> | null;
}

/**
 * `github_repos` and `sources` can be missing, while `local_paths` is a list in every project, if
 * perhaps an empty one. Code that reads the optional two needs a fallback.
 */
export interface ServiceProject {
  id: string;
  name: string;
  kind: string;
  git_remote: string | null;
  github_repos?: string[];
  local_paths: string[];
  sources?: ServiceSource[];
}

/**
 * The project, its name and its account can each be null, so a reply that arrives is not yet a
 * match. Test `project_id` before using the rest.
 */
export interface ProjectMatch {
  project_id: string | null;
  name: string | null;
  account_id: string | null;
  /** "git-remote", "local-path", "config", "none", or another of the service's. */
  reason: string;
  enforce_done_deployed?: boolean;
}

export interface LinkedSources {
  project_id: string;
  sources: { client_key: string; id: string; display_name: string }[];
}

export interface PrivateModeReply extends PrivateModeSetting {
  allowed: boolean;
}

interface UsageReport {
  tokens_saved_estimate?: number | null;
}

export interface RealtimeConfig {
  supabase_url: string;
  supabase_anon_key: string;
}

export function accountOperations(api: ApiRequests) {
  return {
    // `includeAccount: false` stands after the spread, so no option of the caller can turn it back
    // on. The type lets only a signal in, since the profile lists all the user's accounts and is
    // not asked for on behalf of one.
    me: (options?: Pick<ApiRequestOptions, 'signal'>) =>
      api.request<UserProfile>('GET', '/me', undefined, { ...options, includeAccount: false }),
    getAccount: (options?: ApiRequestOptions) => api.request('GET', '/account', undefined, options),
    // The number of days becomes text first, and `?.` keeps a missing one undefined: 7 gives "7"
    // and 0 gives "0", not nothing.
    report: ({ days, project }: { days?: number; project?: string } = {}) =>
      api.request<UsageReport>('GET', withQuery('/report', { days: days?.toString(), project })),
    getRealtimeConfig: (options?: AccountOption) =>
      api.request<RealtimeConfig>('GET', '/realtime/config', undefined, options),

    getEnforceDoneDeployed: (options?: ApiRequestOptions) =>
      api.request<{ enabled: boolean }>('GET', '/account/enforce-done-deployed', undefined, options),
    setEnforceDoneDeployed: (enabled: boolean, options?: ApiRequestOptions) =>
      api.request<{ enabled: boolean }>('PUT', '/account/enforce-done-deployed', { enabled }, options),
    // Reading tells `active` besides what a write replies. A caller that needs it after
    // `setPrivateMode` has to ask again.
    getPrivateMode: (options?: ApiRequestOptions) =>
      api.request<PrivateModeReply & { active: boolean }>('GET', '/account/private-mode', undefined, options),
    // `level` travels in the same object as the request options but belongs in the body, so it is
    // taken out before the rest goes on as options. A null `until` is sent as null, not left out.
    setPrivateMode: (
      until: string | null,
      { level, ...options }: ApiRequestOptions & { level?: PrivateModeLevel | undefined } = {},
    ) => api.request<PrivateModeReply>('PUT', '/account/private-mode', { until, level }, options),

    // The reply wraps the list in an object. `memberOf` is handed the unawaited request, so a
    // failed request rejects the returned promise too.
    listProjects: (options?: AccountOption) =>
      memberOf<ServiceProject[]>(api.request('GET', '/projects', undefined, options), 'projects'),
    createProject: (project: object, options?: AccountOption) =>
      api.request<Pick<ServiceProject, 'id' | 'name'>>('POST', '/projects', project, options),
    patchProject: (id: string, changes: object, options?: AccountOption) =>
      api.request('PATCH', route`/projects/${id}`, changes, options),
    linkLocalSources: (link: object, options?: AccountOption) =>
      api.request<LinkedSources>('POST', '/projects/local-link', link, options),
    // Only these three signals are picked from the argument, so a wider object with more fields
    // can be passed without sending them along.
    resolveProject: ({ git_remote, git_remotes, cwd }: ResolveSignals) =>
      api.request<ProjectMatch>('POST', '/projects/resolve', { git_remote, git_remotes, cwd }),
  };
}
