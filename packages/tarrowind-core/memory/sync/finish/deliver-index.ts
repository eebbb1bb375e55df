/** Tells the agents of this computer what the service now holds. */
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures, openElsewhere } from '@tarrowind/shared/failures/memory.ts';
import { told } from '@tarrowind/shared/failures/told.ts';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { FERYL_HOST_ORDER, memoryHosts, type SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import { ANTIGRAVITY_FOLDERS } from '../../agents/antigravity/folders.ts';
import { applyIndexDelivery, releaseAgentsMd, removeIndexDelivery } from '../../delivery/apply-delivery.ts';
import type { DeliveryPlan } from '../../delivery/delivery-plan.ts';
import { IN_USE } from '../../delivery/edit-file.ts';
import { type AgentsMdTracking, checkAgentsMdTracking, isAgentsMdOurs } from '../../delivery/git-queries.ts';
import { planIndexDelivery } from '../../delivery/plan-delivery.ts';
import { hostReadLimits } from '../../host-files/host-reader.ts';
import { isHostIncluded } from '../../store/state.ts';
import { documentHosts, documentSources, isFrozenDocument } from '../document-metadata.ts';
import { heldDocuments } from '../held-back/held-back.ts';
import type { LiveDocument } from '../live-documents.ts';
import type { Run } from '../run-record.ts';

const HOST_FOLDERS: Record<SyncedHost, string[]> = {
  claude: ['.claude'],
  codex: ['.codex'],
  cursor: ['.cursor'],
  antigravity: ANTIGRAVITY_FOLDERS,
  windsurf: ['.codeium/windsurf', '.devin', '.windsurf'],
};

/** In Codex's settings: what it reads for want of an AGENTS.md. */
const FALLBACKS = /^[ \t]*project_doc_fallback_filenames[ \t]*=[ \t]*\[(?![ \t]*\])/m;

/** The agents that have a folder in the home, and those that the user included. */
export async function findDeliveryHosts({ options, state }: Run): Promise<SyncedHost[]> {
  const isFolder = (path: string) =>
    stat(join(options.home, path)).then(
      (status) => status.isDirectory(),
      () => false,
    );
  const found = await Promise.all(FERYL_HOST_ORDER.map((host) => Promise.all(HOST_FOLDERS[host].map(isFolder))));
  const present = FERYL_HOST_ORDER.filter((_, index) => found[index]?.includes(true));
  return [...new Set([...present, ...memoryHosts.filter((host) => isHostIncluded(state, host))])];
}

export async function deliverIndex(run: Run, hosts: SyncedHost[]): Promise<void> {
  const { mode, dryRun, delivery } = run.report;
  await run.lock?.renew();
  try {
    const refusal = dryRun ? undefined : await refusalOfRelease(run.options.ferylRoot);
    if (mode === 'paid' && !dryRun) {
      delivery.result = await removeIndexDelivery(run.options.ferylRoot);
      delivery.mode = 'removed';
    } else if (mode === 'feryl' && run.pulled) {
      await writeIndex(run, hosts, !refusal);
    }
    if (refusal) throw refusal;
  } catch (error) {
    const sentence = told(run.options.log, 'feryl delivery', error);
    delivery.error = sentence === UNEXPLAINED ? memoryFailures.notShared : sentence;
    if (mode === 'feryl') run.report.errors.push(delivery.error);
  }
}

/** Where `.git` is read-only, an AGENTS.md stays hidden. That is told only once the other files are up to date. */
async function refusalOfRelease(root: string): Promise<unknown> {
  try {
    await releaseAgentsMd(root);
  } catch (failure) {
    if (sentenceOf(failure) === appFailures.notPermitted) return failure;
    throw failure;
  }
}

async function writeIndex(run: Run, detectedHosts: SyncedHost[], isReleased: boolean): Promise<void> {
  const { report } = run;
  const { delivery, dryRun } = report;
  // Their agents read the shared memories here too.
  const elsewhere = run.others.flatMap(({ lastReport }) => lastReport ?? []);
  // Until the user says, AGENTS.md may carry the index only while Git does not share it with others, and hides no rules.
  const decided = run.state.delivery.agentsMd;
  const tracking = decided === null ? await checkAgentsMdTracking(run.options.ferylRoot) : undefined;
  if (tracking) delivery.codexFallsBack = await codexFallsBack(run);
  const mayHideRules = [report, ...elsewhere].some((one) => one.delivery.codexFallsBack);
  const hidesRules = mayHideRules && (await isAgentsMdOurs([run.options.ferylRoot]));
  const agentsMdDelivery = isReleased && (decided ?? (tracking?.enabled === true && !hidesRules));
  delivery.agentsMd = agentsMdDelivery;
  const isHeld = heldDocuments(run);
  const plan = await planIndexDelivery({
    ferylRoot: run.options.ferylRoot,
    detectedHosts: [...detectedHosts, ...elsewhere.flatMap(({ hosts }) => hosts.map(({ host }) => host))],
    agentsMdDelivery,
    paid: false,
    notes: notesByImportance(run)
      .filter((document) => !isHeld(document))
      .map(({ id, title, content, path }) => ({ id, title, body: content, path })),
    plans: run.documents
      .all('plan')
      .filter((document) => !isHeld(document))
      .map((document) => {
        const { id, title, updated_at } = document;
        return { id, title, updatedAt: updated_at, sourceHost: documentHosts(document)[0] ?? null };
      }),
  });
  delivery.hosts = plan.hosts;
  if (tracking) noteQuestion(run, tracking, plan);
  delivery.prompt = run.state.delivery.prompt;
  if (dryRun) return;
  delivery.result = await applyIndexDelivery(plan);
  delivery.mode = 'index';
  for (const { path, reason } of delivery.result.skipped) {
    if (reason === IN_USE.skipped) report.errors.push(openElsewhere.of({ path }));
  }
}

async function codexFallsBack({ options: { home, ferylRoot } }: Run): Promise<boolean> {
  const settings = [home, ferylRoot].map(async (folder) => {
    const file = await realpathOrResolved(join(folder, '.codex/config.toml'));
    return readBoundedFileNoFollow(file, hostReadLimits.settingsFileBytes);
  });
  return (await Promise.all(settings)).some((read) => read.kind === 'ok' && FALLBACKS.test(read.text));
}

/** Whether AGENTS.md may carry the index is a question only if an agent reads that nowhere else. */
function noteQuestion({ state }: Run, { promptUser }: AgentsMdTracking, { hosts }: DeliveryPlan): void {
  const isMissed = hosts.some(({ status }) => status === 'search_only');
  if (state.delivery.prompt !== 'answered') state.delivery.prompt = promptUser && isMissed ? 'pending' : 'none';
}

/**
 * What the user wrote comes first, then what the agents disagree about. It follows from the documents alone: a cloud may
 * carry the agents' files to other computers, which would put them in an order of their own.
 */
function notesByImportance({ documents }: Run): LiveDocument[] {
  const rank = (document: LiveDocument) => {
    if (isRecord(document.custom) && isFrozenDocument(document)) return 0;
    return new Set(documentSources(document).flatMap(({ c }) => c ?? [])).size > 1 ? 1 : 2;
  };
  return documents
    .all('memory')
    .sort((a, b) => rank(a) - rank(b) || compareTexts(a.title, b.title) || compareTexts(a.id, b.id));
}
