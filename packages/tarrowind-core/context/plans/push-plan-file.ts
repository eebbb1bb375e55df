/*
 * Sends a plan file to the service and records the hash of the file in the sync state, by which
 * later pushes and pulls tell whether it has been edited. The service is asked first, then the
 * file's binding marker is rewritten, and the hash is taken last, since the marker is part of the
 * hashed text. The keys that are redacted from what is sent stay in the file.
 */
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import { assertFeatureNotGated } from '../../engine/account/edition.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import type { SavedVersion } from '../../engine/api/operations/documents.ts';
import { readSyncState, updateSyncState } from '../state/sync-state.ts';
import { resolveFolderProject } from '../workspaces/project-resolution.ts';
import { decodePlan, NOT_UTF8, type PlanFile, parsePlanFile, planKey } from './plan-file.ts';
import { currentGitBranch, planPushContext } from './session-feature.ts';
import { rewritePlanBindingMarker } from './write-plan.ts';

/** All but the account matter only for a plan that the service does not have yet. */
export interface PushOptions {
  accountId?: string;
  projectId?: string | null;
  sessionId?: string;
  cwd?: string;
  /**
   * Null says that there is no branch, while undefined has it looked up in the folder.
   */
  gitBranch?: string | null;
  gitRemote?: string | null;
}

export interface PushResult extends SavedVersion {
  created: boolean;
  /** Nothing was sent. */
  unchanged: boolean;
}

/**
 * Sends a plan file, without its keys, as a new version of its document, or as a new plan when it has none. The last
 * push wins.
 */
export async function pushPlanFile(api: ApiClient, path: string, options: PushOptions = {}): Promise<PushResult> {
  const text = decodePlan(await readFile(path));
  if (text === undefined) throw new Error(NOT_UTF8);
  const plan = parsePlanFile(text);
  // Thrown before any request, so a file that was emptied cannot replace the service's text.
  if (!plan.body) throw new Error('plan body is empty');
  const entry = (await readSyncState()).documents[planKey(basename(path))];
  // The hash covers the file as it is on the disk, with its keys, and not the redacted text.
  if (entry?.document_id && entry.content_hash === sha256Hex(text)) {
    return { document_id: entry.document_id, version_number: entry.version_number, created: false, unchanged: true };
  }

  await assertFeatureNotGated(api, 'plans', options.accountId);
  // The entry wins over the marker, which serves a file that the state does not know.
  const target = entry?.document_id || plan.binding?.documentId;
  // Redacts the whole text before parsing, so the title is covered too. "changed" ends up in the
  // entry, where it tells a pull that this file may hold the only copy of a key.
  const { redacted, changed } = redactSecrets(text);
  const sent = parsePlanFile(redacted);
  const saved = target ? await sendUpdate(api, target, sent, options) : await sendNew(api, sent, options);
  // At once: a new plan that is not on record would be created a second time.
  if (!target) await recordPush(path, saved, sha256Hex(text), changed);
  await rewritePlanBindingMarker(path, { documentId: saved.document_id, projectId: saved.project_id });
  await recordPush(path, saved, await syncedPlanHash(path, text, plan), changed);
  return { document_id: saved.document_id, version_number: saved.version_number, created: !target, unchanged: false };
}

interface SavedPlan extends SavedVersion {
  project_id: string | null;
}

async function sendUpdate(api: ApiClient, id: string, plan: PlanFile, { accountId }: PushOptions): Promise<SavedPlan> {
  const changes = { body: plan.body, title: plan.title, commit_message: 'edit from claude-code' };
  const { document_id, version_number } = await api.updatePlan(id, changes, { accountId });
  // The project is taken from the file's marker, and a plan without one gets null, which is
  // written back as "project=none".
  return { document_id, version_number, project_id: plan.binding?.projectId ?? null };
}

async function sendNew(api: ApiClient, { title, body }: PlanFile, options: PushOptions): Promise<SavedPlan> {
  const { accountId, cwd, sessionId = process.env.VEXTAL_SESSION_ID } = options;
  let projectId = options.projectId ?? null;
  // The folder is asked only if the caller names no project and session, folder and account are
  // all known. If the lookup fails, the plan is still sent, without a project.
  if (!projectId && sessionId && cwd && accountId) {
    const resolved = await resolveFolderProject(api, cwd, null).catch(() => undefined);
    // A folder may belong to another account, whose project must not be given to this one's plan.
    if (resolved?.account_id === accountId) projectId = resolved.project_id;
  }
  const gitBranch = options.gitBranch === undefined ? await currentGitBranch(cwd ?? process.cwd()) : options.gitBranch;
  const context = await planPushContext({ accountId, projectId, sessionId, gitBranch });
  return api.pushPlan(
    { title, body, cwd: cwd ?? null, git_remote: options.gitRemote ?? null, ...context },
    { accountId },
  );
}

/** The rewritten marker must not count as an edit, but an edit made during the push must. */
async function syncedPlanHash(path: string, pushedText: string, pushed: PlanFile): Promise<string> {
  // If the file can no longer be read, the text that was pushed stands in for it.
  const text = await readFile(path, 'utf8').catch(() => pushedText);
  const { title, body } = parsePlanFile(text);
  // If a line was added during the push, the bodies differ and the old text's hash is stored, so
  // the file still counts as edited. If only the markers differ, the current text's hash is
  // stored.
  return sha256Hex(title === pushed.title && body === pushed.body ? text : pushedText);
}

async function recordPush(path: string, saved: SavedPlan, contentHash: string, redacted: boolean): Promise<void> {
  const key = planKey(basename(path));
  await updateSyncState(({ documents }) => {
    // Replaces the whole entry but carries over version_id and scope. A "redacted" from an earlier
    // push goes away once the file has no keys.
    documents[key] = {
      document_id: saved.document_id,
      version_id: documents[key]?.version_id ?? '',
      version_number: saved.version_number,
      content_hash: contentHash,
      last_synced_at: new Date().toISOString(),
      scope: documents[key]?.scope ?? (saved.project_id ? 'project' : 'personal'),
      kind: 'plan',
      ...(redacted && { redacted }),
    };
  });
}
