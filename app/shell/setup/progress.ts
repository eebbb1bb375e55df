/** The rules by which the first-run setup moves on, and back when the world has changed. */
import { isAbsolute } from 'node:path';
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { setupFailures } from '@tarrowind/shared/failures/setup.ts';
import { isKeyOf, isRecord } from '@tarrowind/shared/json.ts';
import type { SetupProgress, SetupStep } from '../../windows/bridge/records/setup.ts';
import { refuse } from '../gate/refusal.ts';

/**
 * Saved steps are checked against this list, so a step missing here would send its users back to
 * the start when their progress is read.
 */
const STEPS: readonly SetupStep[] = ['welcome', 'agents', 'projects', 'review', 'complete'];

export type AgentFacts = Pick<IntegrationInspection, 'hostId' | 'detected' | 'vextalInstalled' | 'inspectionError'>;

/**
 * The caller gathers these beforehand; the rules themselves look at neither disk nor agents.
 */
export interface SetupFacts {
  agents: readonly AgentFacts[];
  linkedRootValid: boolean;
}

export function defaultSetupProgress(): SetupProgress {
  return { version: 1, step: 'welcome', deferredHosts: [], projectDeferred: false, linkedRoot: null };
}

/** The progress in a saved value; one that breaks a rule starts setup over. */
export function readSetupProgress(saved: unknown): SetupProgress {
  // Progress of another version is dropped whole, not converted.
  if (!isRecord(saved) || saved.version !== 1) return defaultSetupProgress();
  const { deferredHosts, projectDeferred, linkedRoot } = saved;
  const step = STEPS.find((known) => known === saved.step);
  if (!step || typeof projectDeferred !== 'boolean') return defaultSetupProgress();
  // One unknown agent is enough to reject the list, and all the progress with it.
  if (!Array.isArray(deferredHosts) || !deferredHosts.every((host) => isKeyOf(codingAgentNames, host))) {
    return defaultSetupProgress();
  }
  // Built key by key, so unknown keys in the file are not carried along. A bad folder loses only
  // the link, and revalidation can later ask for a project again.
  return { version: 1, step, deferredHosts, projectDeferred, linkedRoot: isFolder(linkedRoot) ? linkedRoot : null };
}

/** @param request a `SetupAction` as a window sent it, still unchecked */
export function applySetupAction(progress: SetupProgress, request: Record<string, unknown>): SetupProgress {
  const { action, root, host } = request;
  switch (action) {
    case 'restart':
      return defaultSetupProgress();
    case 'start':
      return { ...progress, step: 'agents' };
    case 'agents-done':
    case 'back-projects':
      return { ...progress, step: 'projects' };
    case 'defer-project':
      // The flag and the folder change together here and in `project-linked`, so that a project is
      // not both put off and linked.
      return { ...progress, step: 'review', projectDeferred: true, linkedRoot: null };
    case 'project-linked':
      if (!isFolder(root)) refuse('Choose a local folder.');
      return { ...progress, step: 'review', projectDeferred: false, linkedRoot: root };
    case 'complete':
      // The one action that depends on the current step; the others are accepted from anywhere.
      if (progress.step !== 'review') throw new Failure(setupFailures.notReviewed);
      return { ...progress, step: 'complete' };
    case 'defer-host':
    case 'include-host': {
      if (!isKeyOf(codingAgentNames, host)) return refuse('Unknown agent.');
      // Taken out for both actions, so that putting an agent off twice leaves it in the list once,
      // at the end.
      const others = progress.deferredHosts.filter((deferred) => deferred !== host);
      return { ...progress, deferredHosts: action === 'defer-host' ? [...others, host] : others };
    }
    default:
      return refuse('Unknown setup action.');
  }
}

/** Whether the step rests on facts that may have changed since it was saved. */
export function needsRevalidation({ step }: SetupProgress): boolean {
  // `agents` is already the earliest step that revalidation returns to, and `complete` is final
  // until a restart.
  return step === 'projects' || step === 'review';
}

export function revalidateSetupProgress(progress: SetupProgress, facts: SetupFacts): SetupProgress {
  if (!needsRevalidation(progress)) return progress;
  // Agents come before the project, as in setup itself. The link is kept, and is checked again
  // once the user is back at `review`.
  if (hasUnresolvedAgent(progress, facts.agents)) return { ...progress, step: 'agents' };
  // Checked only at `review`: at `projects` the user is still choosing, so a missing link is no
  // loss.
  const lostProject = progress.step === 'review' && !progress.projectDeferred && !facts.linkedRootValid;
  return lostProject ? { ...progress, step: 'projects', linkedRoot: null } : progress;
}

/** Whether an agent on this computer has no working plugin, and the user has not put it off. */
export function hasUnresolvedAgent({ deferredHosts }: SetupProgress, agents: readonly AgentFacts[]): boolean {
  // An unknown plugin state (`null`) counts as missing, and an inspection error counts even when
  // the plugin was reported as installed. An agent that is not detected never holds setup up, and
  // an empty list leaves nothing unresolved.
  return agents.some(
    ({ hostId, detected, vextalInstalled, inspectionError }) =>
      detected && (vextalInstalled !== true || inspectionError) && !deferredHosts.includes(hostId),
  );
}

/**
 * A relative path would mean another folder whenever the working directory differs. Whether the
 * folder exists is not asked here.
 */
function isFolder(value: unknown): value is string {
  return typeof value === 'string' && isAbsolute(value);
}
