import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { fileAgeOf } from '@tarrowind/shared/age.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { isSyncTierAccount } from '../../engine/account/edition.ts';
import type { AgentHost } from '../../engine/api/agent-host.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { apiErrorStatus } from '../../engine/api/errors.ts';
import type { PlanDetail } from '../../engine/api/operations/plans.ts';
import { readSyncState, type SyncState } from '../state/sync-state.ts';
import { planFileNames } from './plan-copies.ts';
import { parsePlanFile, planKey } from './plan-file.ts';
import { type PullOptions, writePlans } from './pull-plans.ts';
import { pushPlanFile } from './push-plan-file.ts';

/** An account whose plans are in the folder. */
export interface PlanAccount {
  id: string;
  api: ApiClient;
  projectIds: (string | null)[];
  /** False when the pass is limited to another account: its plans then wait. */
  takesPart: boolean;
}

/** By path and account: the hash of a file's text when that account said that it has no such plan. */
export type MissingPlans = Map<string, string>;

export interface PushPassOptions {
  host: AgentHost;
  /** How long a file must have been quiet; 0 defers none. */
  settleMs: number;
  /** Kept by the caller from pass to pass. */
  missing: MissingPlans;
  onKept: PullOptions['onKept'];
  signal?: AbortSignal | undefined;
}

/** Its texts all begin with the file's name. */
export interface PushPassResult {
  /** The keys of the files that have got a newer version instead. */
  pulled: string[];
  pushed: string[];
  skipped: string[];
  deferred: string[];
  failed: { accountId: string; text: string }[];
}

interface EditedPlan {
  name: string;
  path: string;
  hash: string;
  modifiedAt: number;
  documentId: string;
  syncedVersion: number;
  projectId: string | null;
}

const DEFAULT_SETTLE_MS = 90_000;

/** How long an edited plan stays quiet before it is pushed, so that an agent's many small writes make one version. */
export function planSettleMs(): number {
  const setting = Number(process.env.VEXTAL_PLAN_SETTLE_MS?.trim() || Number.NaN);
  return Number.isFinite(setting) && setting >= 0 ? setting : DEFAULT_SETTLE_MS;
}

/** Sends each edited and settled plan file to the account that owns its plan. An agent's own files stay here. */
export async function pushLocalPlans(accounts: PlanAccount[], options: PushPassOptions): Promise<PushPassResult> {
  const { host, settleMs, signal } = options;
  const result: PushPassResult = { pulled: [], pushed: [], skipped: [], deferred: [], failed: [] };
  const state = await readSyncState();
  // A second file of one plan would wipe out the first one's edit. It waits for the pull, which keeps its edit beside it.
  const sent = new Set<string>();
  let passedOver: Set<PlanAccount> | undefined;
  for (const name of await planFileNames(host)) {
    if (signal?.aborted) break;
    const plan = await readEdit(host, name, state);
    if (plan === 'unreadable') continue;
    if (plan === 'none') result.skipped.push(name);
    else if (sent.has(plan.documentId) || fileAgeOf(plan.modifiedAt) < settleMs) result.deferred.push(name);
    else {
      passedOver ??= await passedOverAmong(accounts);
      const owners = [...possibleOwners(plan, accounts).difference(passedOver)];
      if (await pushToOwner(plan, owners, options, result)) sent.add(plan.documentId);
    }
  }
  return result;
}

async function readEdit(host: AgentHost, name: string, state: SyncState): Promise<EditedPlan | 'none' | 'unreadable'> {
  const entry = state.documents[planKey(name)];
  // Even with a marker: nothing then tells an edit from an old text, which would replace a colleague's newer one.
  if (!entry) return 'none';
  const path = join(host.plansDir(), name);
  const status = await stat(path).catch(() => undefined);
  const contents = status?.isFile() && (await readFile(path).catch(() => undefined));
  if (!status || !contents || contents.length === 0) return 'unreadable';
  const hash = sha256Hex(contents);
  if (entry.content_hash === hash) return 'none';
  // Without its NULs, a file that was saved as UTF-16 still tells its marker.
  const projectId = parsePlanFile(contents.toString().replaceAll('\0', '')).binding?.projectId ?? null;
  const { document_id: documentId, version_number: syncedVersion } = entry;
  return { name, path, hash, modifiedAt: status.mtimeMs, documentId, syncedVersion, projectId };
}

/** The accounts that are not part of this pass, and those whose edition has no plan sync. */
async function passedOverAmong(accounts: PlanAccount[]): Promise<Set<PlanAccount>> {
  const answers = await Promise.all(accounts.map(({ api, takesPart }) => !takesPart || isSyncTierAccount(api)));
  return new Set(accounts.filter((_, index) => answers[index]));
}

/** The account of the marker's project; every account when the plan has no project, or one that is linked no more. */
function possibleOwners({ projectId }: EditedPlan, accounts: PlanAccount[]): Set<PlanAccount> {
  const owners = accounts.filter(({ projectIds }) => projectId !== null && projectIds.includes(projectId));
  return new Set(owners.length > 0 ? owners : accounts);
}

/** Tries the accounts in turn, and tells whether one has the plan. Only when none has are their refusals failures. */
async function pushToOwner(
  plan: EditedPlan,
  accounts: PlanAccount[],
  options: PushPassOptions,
  result: PushPassResult,
): Promise<boolean> {
  const { missing } = options;
  const failures: PushPassResult['failed'] = [];
  for (const { id, api } of accounts) {
    const asked = `${id} ${plan.path}`;
    if (missing.get(asked) === plan.hash) continue;
    try {
      // A read carries no text: only an account that has the plan gets to see the edit.
      const found = await api.getPlan(plan.documentId);
      const pulled = await pullIfNewer(plan, found, options);
      result.pulled.push(...pulled);
      if (pulled.includes(planKey(plan.name))) return true;
      const { unchanged, version_number } = await pushPlanFile(api, plan.path);
      if (unchanged) result.skipped.push(plan.name);
      else result.pushed.push(`${plan.name} (v${version_number})`);
      return !unchanged;
    } catch (error) {
      if (apiErrorStatus(error) === 404) missing.set(asked, plan.hash);
      failures.push({ accountId: id, text: `${plan.name}: ${errorMessage(error)}` });
    }
  }
  if (failures.length === 0) result.skipped.push(plan.name);
  result.failed.push(...failures);
  return false;
}

/** What was written elsewhere since the last sync, unless it says the same, comes before an edit made here. */
async function pullIfNewer(plan: EditedPlan, found: PlanDetail, options: PushPassOptions): Promise<string[]> {
  if (!('version_number' in found) || typeof found.title !== 'string') return [];
  if (found.version_number <= plan.syncedVersion) return [];
  // Without its id, each file that belongs to no plan would pass for a copy of this one.
  const listed = { ...found, document_id: plan.documentId };
  const fetched = { listed, fileName: plan.name, body: found.body };
  return (await writePlans([fetched], await readSyncState(), options)).pulled;
}
