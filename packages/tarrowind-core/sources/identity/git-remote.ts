/** How a source's remote is named to the service. It feeds fingerprints, so it differs from the name used for projects. */

export interface GitRemoteIdentity {
  /** Host and path in lower case, without scheme, user, port and ".git". */
  identity: string;
  provider: string;
}

const PROVIDERS: [host: RegExp, provider: string][] = [
  [/(^|\.)gitlab\.com$/, 'gitlab'],
  [/(^|\.)bitbucket\.org$/, 'bitbucket'],
  [/\.(azure|visualstudio)\.com$/, 'azure-devops'],
];

/** Folders of this computer ("C:\work", "/work/a:b"), and what is handed to a helper program ("ext::ssh -i key"). */
const NO_HOST = /^(?:[a-z]:[\\/]|[^:]*[\\/]|[^:]*::)/i;

export function normalizeGitRemote(remote: string | null): GitRemoteIdentity | null {
  const [host, fullPath] = hostAndPath(remote?.trim() ?? '') ?? [];
  const path = fullPath
    ?.replace(/^\/+/, '')
    .replace(/\.git$/i, '')
    .replace(/(?<!\/)\/+$/, '');
  if (!host || !path) return null;
  return { identity: `${host}/${path}`.toLowerCase(), provider: gitProviderForHost(host) };
}

function hostAndPath(remote: string): (string | undefined)[] | undefined {
  if (!remote.includes('://')) {
    return NO_HOST.test(remote) ? undefined : /^(?:[^@\s]+@)?([^:\s]+):(.+)$/.exec(remote)?.slice(1);
  }
  const url = URL.parse(remote);
  return url && /^(https?|ssh|git):$/.test(url.protocol) ? [url.hostname, url.pathname] : undefined;
}

function gitProviderForHost(host: string): string {
  return PROVIDERS.find(([pattern]) => pattern.test(host.toLowerCase()))?.[1] ?? 'self-hosted';
}
