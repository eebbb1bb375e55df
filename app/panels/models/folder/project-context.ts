/*
 * Turns readiness states and folder records into what the screens show: the way out of a trouble,
 * an entry in the chooser and the line of context. The functions work from their arguments alone
 * and read no signals.
 */
import type { AgentReadiness, AgentWorkspace, ReadinessContext } from '@tarrowind/shared/agent/views/readiness.ts';
import { workspaceName } from '../../../manager/projects/model/names.ts';
import type { Entry } from '../../../windows/look/controls/Chooser.tsx';

/**
 * The states that a review of the project link may mend. Others, such as private mode or an
 * outage, get no button from `projectActionFor`.
 */
const LINK_TROUBLES: AgentReadiness['state'][] = [
  'project-required',
  'account-mismatch',
  'project-unavailable',
  'project-conflict',
];

export function projectActionFor(state: AgentReadiness['state']): 'review-link' | 'sign-in' | null {
  if (state === 'sign-in-required') return 'sign-in';
  return LINK_TROUBLES.includes(state) ? 'review-link' : null;
}

function projectNameOf(folder: AgentWorkspace): string {
  // An empty project name falls back to the folder's name too, not only a missing one.
  return folder.project_name || workspaceName(folder.root);
}

/** How a project folder stands in a list. */
export function projectEntry(folder: AgentWorkspace): Entry {
  return { value: folder.root, label: `${projectNameOf(folder)} · ${folder.root}` };
}

/** Whose project this is and under which mode it stands, in one line. */
export function projectContext(folder: AgentWorkspace | undefined, context: Partial<ReadinessContext> = {}): string {
  const { projectName, projectAccountName, currentAccountName } = context;
  // Missing parts are falsy and filtered out before joining, so no stray separator is left. With
  // Harbor as both accounts, the default login is not repeated.
  const parts = [
    folder && `Project: ${projectName || projectNameOf(folder)}`,
    projectAccountName && `Project account: ${projectAccountName}`,
    currentAccountName && currentAccountName !== projectAccountName && `Default login: ${currentAccountName}`,
    captureModeOf(context),
  ];
  return parts.filter(Boolean).join(' · ');
}

/** The mode and the accounts that impose it; empty when there is none. */
export function captureModeOf({ capturePolicy, captureAccountNames = [] }: Partial<ReadinessContext> = {}): string {
  if (!capturePolicy || captureAccountNames.length === 0) return '';
  // Any policy other than private reads as read-only: read_only with Robin and Harbor gives
  // "Read-only mode: Robin, Harbor".
  return `${capturePolicy === 'private' ? 'Private mode' : 'Read-only mode'}: ${captureAccountNames.join(', ')}`;
}
