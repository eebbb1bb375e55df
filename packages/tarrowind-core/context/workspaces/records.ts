/** What each piece of news makes of a workspace's record. Fields that are not named pass through. */
import { isDeepStrictEqual } from 'node:util';
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import type { WorkspaceLookup } from './lookup.ts';
import type { LocalBinding } from './topology.ts';

const NO_PROJECT = { account_id: null, project_id: null, project_name: null, reason: 'none', hazard: 'none' } as const;

export function newRecord(root: string, host: string, lastSeenAt = new Date().toISOString()): WorkspaceRecord {
  return {
    root,
    host,
    explicitly_bound: false,
    binding_root: null,
    ...NO_PROJECT,
    last_seen_at: lastSeenAt,
    last_resolved_at: null,
  };
}

/** A project that the service found for a folder that never was bound outlives the news that it has no binding. */
export function withBinding(record: WorkspaceRecord, binding: LocalBinding | undefined): WorkspaceRecord {
  if (!binding) return record.explicitly_bound ? withBindingRemoved(record) : { ...record, binding_root: null };
  return {
    ...record,
    explicitly_bound: true,
    binding_root: binding.root,
    account_id: binding.account_id,
    project_id: binding.project_id,
    project_name: binding.project_id === record.project_id ? record.project_name : null,
    reason: 'config',
    hazard: 'none',
  };
}

function withBindingRemoved(record: WorkspaceRecord): WorkspaceRecord {
  return { ...record, explicitly_bound: false, binding_root: null, ...NO_PROJECT, last_resolved_at: null };
}

/**
 * A record without its account drops out of plan sync, contract sync and remote control. So an outage changes only what
 * the binding file says, and a bound folder that the service does not recognise keeps the account it is bound to.
 */
export function withLookup(record: WorkspaceRecord, lookup: WorkspaceLookup): WorkspaceRecord {
  const { resolution, binding, outcome } = lookup;
  if (outcome === 'unanswered') return bindingChanged(record, lookup) ? withBinding(record, binding) : record;
  if (binding?.project_id && binding.project_id !== resolution.project_id) {
    // The link decides, as it does for the hooks. That the service matches another project is for the user to review.
    const hazard = resolution.hazard === 'block' ? 'block' : 'warn';
    const { reason, resolved_at } = resolution;
    return { ...withBinding(record, binding), reason, hazard, last_resolved_at: resolved_at };
  }
  const matchedByBindingAlone = binding && !resolution.account_id && outcome === 'answered';
  const known = matchedByBindingAlone ? withBinding(record, binding) : resolution;
  return {
    ...record,
    explicitly_bound: binding !== undefined,
    binding_root: binding?.root ?? null,
    account_id: known.account_id,
    project_id: resolution.project_id,
    project_name: resolution.project_name ?? known.project_name,
    reason: resolution.reason,
    hazard: resolution.hazard,
    last_resolved_at: resolution.resolved_at,
  };
}

function bindingChanged(record: WorkspaceRecord, { binding, bindingTime }: WorkspaceLookup): boolean {
  if (!binding) return record.explicitly_bound;
  if (binding.root !== record.binding_root) return true;
  if (binding.account_id === record.account_id && binding.project_id === record.project_id) return false;
  // The service may have found a project for a binding that names none; that stands until the file is written again.
  return !record.last_resolved_at || (bindingTime ?? 0) > Date.parse(record.last_resolved_at);
}

/** Whether the lookup would change nothing but the time of the last resolution. */
export function onlyConfirms(record: WorkspaceRecord, lookup: WorkspaceLookup): boolean {
  const { last_resolved_at } = record;
  return (
    !bindingChanged(record, lookup) && isDeepStrictEqual(record, { ...withLookup(record, lookup), last_resolved_at })
  );
}
