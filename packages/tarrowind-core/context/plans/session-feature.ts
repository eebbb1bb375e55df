/** What a new plan is told about where it came from: the agent's session, the git branch and the feature at work. */
import { ageOf } from '@tarrowind/shared/age.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { askGit } from '@tarrowind/shared/workspace/ask-git.ts';
import { readSyncState } from '../state/sync-state.ts';
import { normaliseBranchName } from '../workspaces/git-remote.ts';

export interface PlanOrigin {
  accountId: string | undefined;
  projectId: string | null;
  sessionId: string | undefined;
  gitBranch: string | null;
}

export interface PlanPushContext {
  session_id?: string;
  git_branch?: string;
  feature_id?: string;
}

const MAX_SESSION_ID_LENGTH = 256;
const MAX_BRANCH_LENGTH = 300;
const GIT_TIMEOUT_MS = 2000;
const FEATURE_LIFETIME_MS = 14 * 24 * 60 * 60_000;
const UUID_FORM = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export async function planPushContext(origin: PlanOrigin): Promise<PlanPushContext> {
  const { sessionId = '' } = origin;
  const session = sessionId.length <= MAX_SESSION_ID_LENGTH && sessionId;
  const branch = normaliseBranchName(origin.gitBranch);
  const feature = session && sessionFeatureFor((await readSyncState()).session_features?.[session], origin);
  return {
    ...(session && { session_id: session }),
    ...(branch && { git_branch: branch }),
    ...(feature && { feature_id: feature }),
  };
}

/** The feature branch that is checked out in a folder; null on a main line and on any failure. */
export async function currentGitBranch(folder: string): Promise<string | null> {
  const { code, stdout } = await askGit(folder, ['rev-parse', '--abbrev-ref', 'HEAD'], { timeoutMs: GIT_TIMEOUT_MS });
  const name = stdout.trim();
  return code === 0 && name.length <= MAX_BRANCH_LENGTH ? normaliseBranchName(name) : null;
}

/** The id of the feature that another program recorded for a session, if it still applies. */
function sessionFeatureFor(recorded: unknown, { accountId, projectId, gitBranch }: PlanOrigin): string | undefined {
  if (!isRecord(recorded) || !accountId || !projectId) return undefined;
  const { account_id, project_id, feature_id, via, at, git_branch } = recorded;
  if (account_id !== accountId || project_id !== projectId) return undefined;
  if (typeof feature_id !== 'string' || !UUID_FORM.test(feature_id)) return undefined;
  if (typeof at !== 'number' || ageOf(at) >= FEATURE_LIFETIME_MS) return undefined;
  const isSameBranch = Boolean(git_branch) && git_branch === normaliseBranchName(gitBranch);
  return via === 'pin' || via === 'handoff' || (via === 'branch' && isSameBranch) ? feature_id : undefined;
}
