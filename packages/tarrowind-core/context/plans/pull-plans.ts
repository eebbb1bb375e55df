import { join } from 'node:path';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { assertFeatureNotGated, isGatedFeatureError } from '../../engine/account/edition.ts';
import type { AgentHost } from '../../engine/api/agent-host.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { apiErrorStatus } from '../../engine/api/errors.ts';
import type { ListedPlan } from '../../engine/api/operations/plans.ts';
import { readSyncState, type SyncedDocumentEntry, type SyncState, updateSyncState } from '../state/sync-state.ts';
import { PLAN_KEY_PREFIX, parsePlanFile, planFileName, planKey, renderPlanFile } from './plan-file.ts';
import { overwritePlan, readIfPresent } from './write-plan.ts';

export interface PullOptions {
  host: AgentHost;
  projectId: string | null;
  /** Without it the pull is full, and also forgets the plans that are gone. */
  since?: string | undefined;
  /** Whether other accounts' plans share the folder. A plan without a project may then be anybody's. */
  severalAccounts: boolean;
  signal?: AbortSignal | undefined;
}

export interface PullResult {
  pulled: string[];
  unchanged: string[];
  /** The paths of the copies that hold unsent edits which this pull replaced. */
  kept: string[];
  /** False when plans were withheld or out of reach, so that the same period must be asked for again. */
  complete: boolean;
}

interface FetchedPlan {
  listed: ListedPlan;
  fileName: string;
  text: string;
}

/** Writes the plans of one account and project into the host's plans folder. It never deletes a file. */
export async function pullPlans(api: ApiClient, options: PullOptions): Promise<PullResult> {
  const listing = await listUnlessGated(api, options);
  if (!listing) return { pulled: [], unchanged: [], kept: [], complete: false };
  const { plans, complete } = await fetchPlans(api, listing, options.signal);

  await ensureFolder(options.host.plansDir());
  const state = await readSyncState();
  const vanished = options.since ? [] : await vanishedKeys(state, listing, options);
  const written: SyncState['documents'] = {};
  const unchanged: string[] = [];
  const kept: string[] = [];
  try {
    for (const { listed, fileName, text } of plans) {
      const key = planKey(fileName);
      const path = join(options.host.plansDir(), fileName);
      const syncedHash = state.documents[key]?.content_hash;
      const entry = pulledEntry(listed, text);
      if (syncedHash === entry.content_hash || Object.hasOwn(state.plan_push_queue ?? {}, path)) {
        unchanged.push(key);
        continue;
      }
      kept.push(...(await overwritePlan(path, text, syncedHash)));
      written[key] = entry;
    }
  } finally {
    // Also after a failure: a written file without its entry would count as an edit and be pushed.
    await recordPull(written, vanished);
  }
  return { pulled: Object.keys(written), unchanged, kept, complete };
}

async function listUnlessGated(
  api: ApiClient,
  { projectId, since, signal }: PullOptions,
): Promise<ListedPlan[] | undefined> {
  try {
    await assertFeatureNotGated(api, 'plans');
    const listing = await api.listPlans({ project_id: projectId, updated_after: since }, { signal });
    return listing.filter((plan) => isRecord(plan) && typeof plan.document_id === 'string');
  } catch (error) {
    if (isGatedFeatureError(error)) return undefined;
    throw error;
  }
}

/** One after another, to stay light beside the agents' own requests. A plan without a usable detail is left out. */
async function fetchPlans(api: ApiClient, listing: ListedPlan[], signal: AbortSignal | undefined) {
  const plans: FetchedPlan[] = [];
  let complete = true;
  for (const listed of listing) {
    const { document_id: documentId, project_id: projectId, title, status } = listed;
    const fileName = typeof title === 'string' && planFileName(documentId, title);
    if (!fileName) continue;
    const detail = await api.getPlan(documentId, { signal }).catch((error) => {
      if (apiErrorStatus(error) === undefined) complete = false;
    });
    signal?.throwIfAborted();
    if (typeof detail?.body !== 'string') continue;
    plans.push({ listed, fileName, text: renderPlanFile(title, detail.body, status, { documentId, projectId }) });
  }
  return { plans, complete };
}

/** The entries that a full pull may drop. Those of other projects and accounts share the state, and must stay. */
async function vanishedKeys(state: SyncState, listing: ListedPlan[], options: PullOptions): Promise<string[]> {
  const { host, projectId, severalAccounts } = options;
  const listedIds = new Set(listing.map((plan) => plan.document_id));
  const speaksForProject = projectId !== null || !severalAccounts;
  const keys: string[] = [];
  for (const [key, entry] of Object.entries(state.documents)) {
    if (!key.startsWith(PLAN_KEY_PREFIX) || listedIds.has(entry.document_id)) continue;
    const isVanished = await readIfPresent(join(host.homeDir(), key)).then(
      (found) => !found || (speaksForProject && parsePlanFile(found.toString()).binding?.projectId === projectId),
      () => false,
    );
    if (isVanished) keys.push(key);
  }
  return keys;
}

function pulledEntry({ document_id, version_number, scope }: ListedPlan, text: string): SyncedDocumentEntry {
  return {
    document_id,
    version_id: '',
    version_number,
    content_hash: sha256Hex(text),
    last_synced_at: new Date().toISOString(),
    scope: scope || 'personal',
    kind: 'plan',
  };
}

async function recordPull(written: SyncState['documents'], vanished: string[]): Promise<void> {
  if (Object.keys(written).length === 0 && vanished.length === 0) return;
  await updateSyncState(({ documents }) => {
    for (const key of vanished) delete documents[key];
    Object.assign(documents, written);
  });
}
