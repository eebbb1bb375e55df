import { join } from 'node:path';
import { flushFolder } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import { assertFeatureNotGated, isGatedFeatureError } from '../../engine/account/edition.ts';
import type { AgentHost } from '../../engine/api/agent-host.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { apiErrorStatus } from '../../engine/api/errors.ts';
import type { ListedPlan } from '../../engine/api/operations/plans.ts';
import {
  PLAN_KEY_PREFIX,
  readSyncState,
  type SyncedDocumentEntry,
  type SyncState,
  updateSyncState,
} from '../state/sync-state.ts';
import { type PlanCopy, planFilesByDocument, readPlanCopies } from './plan-copies.ts';
import { type PlanFile, parsePlanFile, planFileName, renderPlanFile, withMarkersOf } from './plan-file.ts';
import { overwritePlan, readIfPresent } from './write-plan.ts';

export interface PullOptions {
  host: AgentHost;
  projectId: string | null;
  /** Without it the pull is full, and also forgets the plans that are gone. */
  since?: string | undefined;
  /** Whether other accounts' plans share the folder. A plan without a project may then be anybody's. */
  severalAccounts: boolean;
  onKept: (kept: KeptText) => void;
  signal?: AbortSignal | undefined;
}

/** What only a file here held, an unsent edit or a key, when the service's text took its place. */
export interface KeptText {
  documentId: string;
  title: string;
  /** The copy that holds it. */
  path: string;
}

export interface PullResult {
  pulled: string[];
  unchanged: string[];
  /** False when plans were withheld, out of reach or left for later, so that the same period must be asked for again. */
  complete: boolean;
}

interface FetchedPlan {
  listed: ListedPlan;
  fileName: string;
  body: string;
}

/** Replies that say nothing about the plan that was asked for, only that now is a bad time. */
const PASSING_STATUSES = [401, 408, 429, 502, 503, 504];

/** Writes the plans of one account and project into the host's plans folder. It never deletes a file. */
export async function pullPlans(api: ApiClient, options: PullOptions): Promise<PullResult> {
  const listing = await listUnlessGated(api, options);
  if (!listing) return { pulled: [], unchanged: [], complete: false };
  const { plans, complete } = await fetchPlans(api, listing, options.signal);

  await ensureFolder(options.host.plansDir());
  const state = await readSyncState();
  const vanished = options.since ? [] : await vanishedKeys(api, state, listing, options);
  const written = await writePlans(plans, state, options, vanished);
  return { ...written, complete: complete && !options.signal?.aborted };
}

/** Puts the service's texts in the files of their plans, and forgets the vanished ones. */
export async function writePlans(
  plans: FetchedPlan[],
  state: SyncState,
  { host, onKept, signal }: Pick<PullOptions, 'host' | 'onKept' | 'signal'>,
  vanished: string[] = [],
): Promise<Omit<PullResult, 'complete'>> {
  const files = plans.length > 0 ? await planFilesByDocument(host, state) : undefined;
  const written: SyncState['documents'] = {};
  const unchanged: string[] = [];
  try {
    for (const plan of plans) {
      const { document_id: documentId, title } = plan.listed;
      // Every copy follows, or an edit of one that was left behind would be pushed over newer text.
      const copies = await readPlanCopies(host, state, plan.fileName, files?.get(documentId) ?? []);
      // A quit waits for the plan in hand, and for one with an edit, which it would else send over this newer text.
      if (signal?.aborted && !copies.some(isEdited)) continue;
      for (const copy of copies) {
        const { text, redacted, losesKeys } = textFor(copy, plan);
        const entry = pulledEntry(plan.listed, text, redacted);
        const isQueued = Object.hasOwn(state.plan_push_queue ?? {}, copy.path);
        if (isQueued || isUpToDate(copy, entry, text)) unchanged.push(copy.key);
        else {
          // A key that was never sent is nowhere else, so its file is kept beside even if nobody has edited it.
          const isOnlyCopy = copy.synced?.redacted && losesKeys;
          const syncedHash = isOnlyCopy ? undefined : copy.synced?.content_hash;
          // At once, since a later plan may fail.
          for (const path of await overwritePlan(copy.path, text, syncedHash)) onKept({ documentId, title, path });
          written[copy.key] = entry;
        }
      }
    }
  } finally {
    // Also after a failure: a written file with its old entry would count as an edit and be pushed.
    await recordPull(host, written, vanished);
  }
  return { pulled: Object.keys(written), unchanged };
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
    const { document_id: documentId, title } = listed;
    const fileName = typeof title === 'string' && planFileName(documentId, title);
    if (!fileName) continue;
    const detail = await api.getPlan(documentId, { signal }).catch((error) => {
      const status = apiErrorStatus(error);
      if (status === undefined || PASSING_STATUSES.includes(status)) complete = false;
    });
    signal?.throwIfAborted();
    if (typeof detail?.body !== 'string') continue;
    plans.push({ listed, fileName, body: detail.body });
  }
  return { plans, complete };
}

/** The service's text for a copy, with the keys that were redacted when the copy's own was sent. */
function textFor({ contents }: PlanCopy, { listed, body }: FetchedPlan) {
  const own = contents?.toString();
  const binding = { documentId: listed.document_id, projectId: listed.project_id };
  const render = (plan: Pick<PlanFile, 'title' | 'body'>) =>
    renderPlanFile(plan.title, plan.body, listed.status, binding);
  const text = render({ title: listed.title, body });
  if (!own || !redactSecrets(own).changed) return { text, redacted: false, losesKeys: false };

  const ownLines = linesAsSent(render(parsePlanFile(own)));
  const lines = text.split('\n').map((line) => ownLines.get(line)?.shift() ?? line);
  const withKeys = lines.join('\n');
  const losesKeys = ownLines.entries().some(([sent, left]) => left.some((line) => line !== sent));
  return { text: withKeys, redacted: withKeys !== text, losesKeys };
}

/** By the line that each is sent as. A key of several lines is sent as one. */
function linesAsSent(text: string): Map<string, string[]> {
  const found = new Map<string, string[]>();
  const own = text.split('\n');
  for (const sent of redactSecrets(text).redacted.split('\n')) {
    let line = own.shift() ?? '';
    while (line !== sent && own.length > 0 && redactSecrets(line).redacted !== sent) line += `\n${own.shift()}`;
    const alike = found.get(sent);
    if (alike) alike.push(line);
    else found.set(sent, [line]);
  }
  return found;
}

/**
 * A version that the file already had differs at most in form, as when the agent wrote it without markers. That is
 * not worth displacing an edit, nor touching a file under a former name. Nor is a new status worth an edit.
 */
function isUpToDate(copy: PlanCopy, pulled: SyncedDocumentEntry, text: string): boolean {
  const { synced, contents, isFormer } = copy;
  if (synced?.content_hash === pulled.content_hash) return true;
  if (!synced) return false;
  if (synced.version_number === pulled.version_number) return isFormer || isEdited(copy);
  if (!contents || !isEdited(copy)) return false;
  return sha256Hex(withMarkersOf(contents.toString(), text)) === synced.content_hash;
}

function isEdited({ synced, contents }: PlanCopy): boolean {
  return synced !== undefined && contents !== undefined && sha256Hex(contents) !== synced.content_hash;
}

/** The entries that a full pull may drop. Those of other projects and accounts share the state, and must stay. */
async function vanishedKeys(api: ApiClient, state: SyncState, listing: ListedPlan[], options: PullOptions) {
  const { host, projectId, severalAccounts, signal } = options;
  const listedIds = new Set(listing.map((plan) => plan.document_id));
  const speaksForProject = projectId !== null || !severalAccounts;
  const keys: string[] = [];
  for (const [key, entry] of Object.entries(state.documents)) {
    if (!key.startsWith(PLAN_KEY_PREFIX) || listedIds.has(entry.document_id)) continue;
    const isOurs = (found: Buffer) =>
      speaksForProject && parsePlanFile(found.toString()).binding?.projectId === projectId;
    const isVanished = await readIfPresent(join(host.homeDir(), key)).then(
      (found) => !found || (isOurs(found) && isDeleted(api, entry.document_id, signal)),
      () => false,
    );
    if (isVanished) keys.push(key);
  }
  return keys;
}

/** A plan that was only moved is missing from the listing too. Without its entry, no edit of it would be pushed. */
function isDeleted(api: ApiClient, documentId: string, signal: AbortSignal | undefined): Promise<boolean> {
  return api.getPlan(documentId, { signal }).then(
    () => false,
    (error) => apiErrorStatus(error) === 404,
  );
}

function pulledEntry(
  { document_id, version_number, scope }: ListedPlan,
  text: string,
  redacted: boolean,
): SyncedDocumentEntry {
  return {
    document_id,
    version_id: '',
    version_number,
    content_hash: sha256Hex(text),
    last_synced_at: new Date().toISOString(),
    scope: scope || 'personal',
    kind: 'plan',
    ...(redacted && { redacted }),
  };
}

async function recordPull(host: AgentHost, written: SyncState['documents'], vanished: string[]): Promise<void> {
  if (Object.keys(written).length === 0 && vanished.length === 0) return;
  // Or a power cut could leave the entries and take the files: the old text would then count as an edit.
  await flushFolder(host.plansDir());
  await updateSyncState(({ documents }) => {
    for (const key of vanished) delete documents[key];
    Object.assign(documents, written);
  });
}
