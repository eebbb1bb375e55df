/** Shares this computer's questions with the service, and takes over those that other computers raised. */
import { posix, win32 } from 'node:path';
import type { MemorySyncSuggestion } from '@tarrowind/shared/app-records/memory-sync.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import type { ServiceSuggestion } from '../../../engine/api/operations/feryl.ts';
import { lastComponent } from '../../host-files/display-paths.ts';
import { isEndpointUnsupported } from '../../store/service-refusals.ts';
import { isKnownHost, normalizeDocumentTitle } from '../document-metadata.ts';
import { isAnswered, sameSuggestion, suggestionKey, textsSharedAgain } from '../questions.ts';
import { excerptOf } from '../report.ts';
import { itemsRead, type Run } from '../run-record.ts';

const MOST_SENT = 100;

export async function exchangeSuggestions(run: Run): Promise<void> {
  const { report, options, state } = run;
  // Where nothing told which texts are held back, a new question may be about another one.
  const asked = run.pulled ? report.suggestions : state.suggestions;
  const distinct = Array.from(Map.groupBy(asked, suggestionKey).values(), (same) => same.slice(0, 1));
  report.suggestions = distinct.flat().filter((suggestion) => !isAnswered(run, suggestion));
  if (report.suggestionSync !== 'ok') return;
  try {
    const sendable = report.suggestions.filter(
      ({ content_hash }) => /^[0-9a-f]{64}$/.test(content_hash) && !(content_hash in state.undecided),
    );
    // A question quotes its source, which may be one that the user forgot or left out.
    const knowsWhatIsUnwanted = run.pulled && run.suppressions && !state.damaged && !options.signal?.aborted;
    if (sendable.length > 0 && !report.dryRun && report.blocked !== 'private_mode' && knowsWhatIsUnwanted) {
      const suggestions = sendable.slice(0, MOST_SENT).map(toServiceSuggestion);
      await options.api.reportFerylSuggestions({ project_id: report.project_id, suggestions });
    }
    const open = await options.api.listFerylSuggestions('open');
    if (Array.isArray(open) && open.length > 0) takeOver(run, open);
  } catch (error) {
    report.suggestionSync = isEndpointUnsupported(error) ? 'unsupported' : 'failed';
  }
}

function takeOver(run: Run, open: ServiceSuggestion[]): void {
  const { report, state } = run;
  // About its own items this computer knows best whether there is still a question.
  const ownKeys = new Set<unknown>([...Object.entries(state.keys.memory), ...Object.entries(state.keys.plan)].flat());
  const ownTexts = textsSharedAgain(run).union(new Set(itemsRead(run).map(({ content_hash }) => content_hash)));
  const isOwn = ({ item_key, note_key, content_hash }: ServiceSuggestion) =>
    ownKeys.has(item_key) || ownKeys.has(note_key) || ownTexts.has(content_hash) || content_hash in state.heldTexts;
  const forgotten = new Set(run.suppressions?.map(({ id }) => id));
  // The service does not take it for an answer that the user has shared the forgotten text again.
  const isSettled = ({ suppression_id: id }: ServiceSuggestion) => run.suppressions && id && !forgotten.has(id);
  for (const served of open) {
    const same = report.suggestions.find((local) => sameSuggestion(local, served));
    if (same) {
      same.id = served.id;
    } else if (!isOwn(served) && !isSettled(served)) {
      const local = fromServiceSuggestion(served);
      if (!state.dismissed.includes(suggestionKey(local))) report.suggestions.push(local);
    }
  }
}

export function toServiceSuggestion(suggestion: MemorySyncSuggestion): object {
  const { kind, reason, content_hash, host, item_key, key, document_id, suppression_id, displayPath, excerpt } =
    suggestion;
  // What the user had forgotten is mostly still in the changed text, and the service knows no more than its key.
  const tells = reason !== 'suppressed_changed';
  const title = tells ? suggestion.title : lastComponent(item_key ?? '');
  const showsPath = tells && displayPath && !posix.isAbsolute(displayPath) && !win32.isAbsolute(displayPath);
  return {
    kind,
    reason,
    content_hash,
    title: normalizeDocumentTitle(title),
    ...(isKnownHost(host) && { host }),
    ...(item_key && { item_key: firstUnits(item_key, 512) }),
    ...(key && { note_key: firstUnits(key, 256) }),
    ...(document_id && { document_id }),
    ...(suppression_id && { suppression_id }),
    ...(showsPath && { display_path: firstUnits(displayPath, 512) }),
    ...(tells && excerpt && { excerpt: excerptOf(redactSecrets(excerpt).redacted) }),
  };
}

export function fromServiceSuggestion(served: ServiceSuggestion): MemorySyncSuggestion {
  const { id, title, content_hash, host, item_key, note_key, document_id, suppression_id, display_path, excerpt } =
    served;
  return {
    reason: served.reason as MemorySyncSuggestion['reason'],
    kind: served.kind as MemorySyncSuggestion['kind'],
    title,
    content_hash,
    id,
    origin: 'server',
    ...(host && { host }),
    ...(item_key && { item_key }),
    ...(note_key && { key: note_key }),
    ...(document_id && { document_id }),
    ...(suppression_id && { suppression_id, suppression_ids: [suppression_id] }),
    ...(display_path && { displayPath: display_path }),
    ...(excerpt && { excerpt }),
  };
}
