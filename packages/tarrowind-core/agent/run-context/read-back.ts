/** Reads chosen documents from the service, to prove that each is the task's own and the version that was chosen. */
import type { ContextStage } from '@tarrowind/shared/failures/task-context.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import type { ServiceDocument } from '../../engine/api/operations/documents.ts';
import { type ContextDocument, type ContextKind, MAX_CONTEXT_BYTES } from './context-document.ts';
import { demand } from './reply-checks.ts';

/** Kept set to the stage that the work is in, so that a failure can name it. */
export interface StageMarker {
  stage: ContextStage;
}

export interface ReadingScope {
  api: Pick<ApiClient, 'getDocument'>;
  accountId: string;
  projectId: string;
  signal: AbortSignal;
  /** Fails when the task's identity, access or capture policy is no longer current. */
  check(): Promise<unknown>;
  diagnostic: StageMarker;
}

interface Chosen {
  id: string;
  kind: ContextKind;
  version_number: number;
}

const READ_AT_ONCE = 4;

export async function checkIdentity({ diagnostic, check }: ReadingScope): Promise<void> {
  diagnostic.stage = 'identity';
  await check();
}

/** `accept` runs in the stage "version", and adds the caller's own demands. */
export async function readBack<Entry extends Chosen>(
  scope: ReadingScope,
  chosen: Entry[],
  accept: (entry: Entry, reply: ServiceDocument) => ContextDocument,
  bytesBefore = 0,
): Promise<ContextDocument[]> {
  const { api, accountId, projectId, signal, diagnostic } = scope;
  const documents: ContextDocument[] = [];
  let bytes = bytesBefore;
  for (let start = 0; start < chosen.length; start += READ_AT_ONCE) {
    await checkIdentity(scope);
    const reads = chosen
      .slice(start, start + READ_AT_ONCE)
      .map((entry) => ({ entry, read: api.getDocument(entry.id, { accountId, signal }) }));
    // Judged one by one once all have answered: side by side they would move each other's stage.
    await Promise.allSettled(reads.map(({ read }) => read));
    for (const { entry, read } of reads) {
      diagnostic.stage = 'document';
      const reply = await read;
      diagnostic.stage = 'boundary';
      const isOwn = reply?.id === entry.id && reply.account_id === accountId;
      demand(isOwn && (reply.project_id === null || reply.project_id === projectId), 'The document is not the task’s');
      diagnostic.stage = 'version';
      const isSame = reply.kind === entry.kind && reply.version_number === entry.version_number;
      demand(isSame && typeof reply.content === 'string', 'The document changed after it was chosen');
      documents.push(accept(entry, reply));
      diagnostic.stage = 'contextLimit';
      bytes += Buffer.byteLength(reply.content);
      demand(bytes <= MAX_CONTEXT_BYTES, 'The context is too large');
    }
  }
  await checkIdentity(scope);
  return documents;
}
