/** The service's side: what was forgotten, the documents, and the user's answers to questions. */
import type { SyncKind } from '@tarrowind/shared/app-records/memory-sync.ts';
import { mapWithRests } from '@tarrowind/shared/async/rest.ts';
import type { ListedDocument } from '../../engine/api/operations/documents.ts';
import { compareNewestFirst } from '../consolidation/clusters.ts';
import { KeptValues } from '../host-files/kept-values.ts';
import { contentHash } from '../host-files/text-identity.ts';
import { isEndpointUnsupported } from '../store/service-refusals.ts';
import { customOf, customText } from './document-metadata.ts';
import { type LiveDocument, LiveDocuments } from './live-documents.ts';
import { addError, type Run } from './run-record.ts';

/**
 * Outlives a single pass, so a document is hashed again only when its version or update time has
 * changed.
 */
const textHashes = new KeptValues<string>();

/**
 * The order matters: the documents are searched for forgotten texts by the suppressions, and a
 * failed load of the answers adds to that same list. Each step catches its own errors, so a later
 * one runs even after an earlier one failed.
 */
export async function loadService(run: Run): Promise<void> {
  const projectId = run.report.project_id;
  if (!projectId) return;
  await loadSuppressions(run, projectId);
  await pullDocuments(run, projectId);
  await loadAnswers(run);
}

/** Without them nothing is uploaded: it might be something that the user had forgotten. */
async function loadSuppressions(run: Run, projectId: string): Promise<void> {
  try {
    // An entry without a project counts for every project. On failure the list stays as it was,
    // which the other steps read as no suppressions known.
    run.suppressions = (await run.options.api.listFerylSuppressions())
      .filter(({ project_id }) => !project_id || project_id === projectId)
      .map(({ id, host, item_key, content_hash, reason }) => ({ id, host, item_key, content_hash, reason }));
  } catch (error) {
    run.report.blocked = 'suppressions_unavailable';
    addError(run, 'suppressions', error);
  }
}

async function pullDocuments(run: Run, projectId: string): Promise<void> {
  const kinds: SyncKind[] = run.report.mode === 'paid' ? ['memory', 'plan', 'skill'] : ['memory', 'plan'];
  try {
    const live: LiveDocument[][] = [];
    for (const kind of kinds) {
      const listed = await run.options.api.listDocuments({ kinds: [kind], project_id: projectId });
      // A document that names no project is taken as this one's.
      const ours = listed.filter(
        (document) => document.kind === kind && (document.project_id ?? projectId) === projectId,
      );
      noteForgotten(run, ours);
      if (kind === 'plan') noteDeletedElsewhere(run, ours);
      live.push(
        await mapWithRests(
          ours.filter(({ status }) => status !== 'archived'),
          withHashes,
        ),
      );
    }
    // Set only once every kind has been listed. If one listing fails, the pass keeps its earlier
    // documents and unconfirmed writes, and findRewordings finds nothing because run.pulled was
    // not set here.
    run.documents = new LiveDocuments(live.flat());
    confirmWrites(run);
    run.pulled = true;
  } catch (error) {
    // Keeps an earlier reason, such as suppressions_unavailable.
    run.report.blocked ??= 'pull_failed';
    addError(run, 'pull', error);
  }
}

/** Archived or not: a forgotten memory's document tells which text was meant. */
function noteForgotten({ suppressions, forgottenElsewhere }: Run, documents: readonly ListedDocument[]): void {
  const forgotten = new Set(suppressions?.map(({ content_hash }) => content_hash));
  if (forgotten.size === 0) return;
  for (const document of documents) {
    const hash = customText(document, 'vextal_content_hash') ?? '';
    // The recorded hash must also fit the content: a document that was edited on the service no
    // longer holds the forgotten text.
    if (!forgotten.has(hash) || contentHash(document.content) !== hash) continue;
    forgottenElsewhere.set(hash, document.content);
  }
}

/** Unless the user has since archived another that was made of the same plan. */
function noteDeletedElsewhere({ deletedElsewhere }: Run, documents: readonly ListedDocument[]): void {
  const isMarked = (document: ListedDocument) => customOf(document).vextal_deleted === true;
  const archived = documents.filter(({ status }) => status === 'archived');
  for (const ofOnePlan of Map.groupBy(archived, ({ path }) => path).values()) {
    const [last] = ofOnePlan.toSorted((a, b) => compareNewestFirst(a.updated_at, b.updated_at));
    // The newest archived document of a path decides. If it is marked, each marked one of that
    // path is added; if the newest is unmarked and an older one marked, none is.
    if (last && isMarked(last)) for (const { id } of ofOnePlan.filter(isMarked)) deletedElsewhere.add(id);
  }
}

/** What got no reply may have arrived all the same. Of a write the text tells, also when the source has changed since. */
function confirmWrites({ state, documents }: Run): void {
  for (const { kind, key, record } of state.unconfirmed) {
    // Compares the recorded hash, not that of the text, so a write is found even if the document
    // was edited on the service afterwards.
    const document = documents
      .all(kind)
      .find(({ path, recordedHash }) => path === record.path && recordedHash === record.content_hash);
    if (document) state.docs[kind][key] = { ...record, document_id: document.id, version: document.version_number };
  }
  // Found or not, a write is looked for in one successful pull only.
  state.unconfirmed = [];
  // Comes after the confirmed writes, whose records then have their document's id. The documents
  // hold no archived ones, so a plan archived or removed on the service is missing here.
  for (const record of Object.values(state.docs.plan))
    if (record.archived === false && !documents.get(record.document_id)) record.archived = true;
}

function withHashes(document: ListedDocument): LiveDocument {
  const { id, version_number, updated_at, content } = document;
  const textHash = textHashes.getOrMake(`${id} ${version_number} ${updated_at}`, () => contentHash(content));
  // Without a recorded hash the document counts as unedited.
  return { ...document, textHash, recordedHash: customText(document, 'vextal_content_hash') ?? textHash };
}

async function loadAnswers(run: Run): Promise<void> {
  const { api } = run.options;
  try {
    const lists = await Promise.all([api.listFerylSuggestions('accepted'), api.listFerylSuggestions('dismissed')]);
    const [accepted = [], dismissed = []] = lists.map((list) => (Array.isArray(list) ? list : []));
    run.answers = { accepted, dismissed };
    run.report.suggestionSync = 'ok';
  } catch (error) {
    run.report.suggestionSync = isEndpointUnsupported(error) ? 'unsupported' : 'failed';
    // Must not run for an endpoint that is merely unsupported, where no answers are to be expected
    // later in the pass.
    if (run.report.suggestionSync === 'failed') keepReworded(run);
  }
}

/** If a "yes" has taken a forgotten text off the list, only the answers tell which of its later wordings was meant. */
function keepReworded({ state, suppressions }: Run): void {
  const listed = new Set(suppressions?.map(({ content_hash }) => content_hash));
  // If text B is held as a later wording of A and A is no longer listed, A is added again.
  // Otherwise dropLifted would delete B from the held texts, and B would no longer be held back.
  for (const [hash, { of, left_out }] of Object.entries(state.heldTexts))
    if (of !== hash && !left_out && !listed.has(of)) suppressions?.push({ host: '', item_key: '', content_hash: of });
}
