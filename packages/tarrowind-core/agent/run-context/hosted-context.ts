/** The context of a coding CLI's task: chosen by the service's resolver, then proven document by document. */

import { contextStageError, resolverFailure } from '@tarrowind/shared/agent/context-failures.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { jsonBytes } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import type { ServiceDocument } from '../../engine/api/operations/documents.ts';
import { CONTEXT_KINDS, type ContextDocument, MAX_CONTEXT_BYTES, MAX_CONTEXT_DOCUMENTS } from './context-document.ts';
import { type ReadingScope, readBack, type StageMarker } from './read-back.ts';
import { demand } from './reply-checks.ts';
import { type DeliveredDocument, deliveredDocuments } from './resolver-receipt.ts';

/**
 * The caller gives no `diagnostic`: each call makes its own, so runs side by side cannot overwrite
 * each other's stage.
 */
export interface HostedContextRequest extends Omit<ReadingScope, 'diagnostic'> {
  api: Pick<ApiClient, 'resolveV2' | 'getDocument'>;
  provider: CodingCliId;
  runId: string;
  cwd: string;
  task: string;
  maxTokens: number;
}

export interface HostedContext {
  bundle: ResolvePayload;
  documents: ContextDocument[];
  /** The resolver ran out of time, and its fast payload stands in for the full one. */
  limitedEnrichment: boolean;
}

type Scope = HostedContextRequest & ReadingScope;

/**
 * Counted as string length, not as bytes or tokens.
 */
const MAX_TASK_LENGTH = 32_000;
const DEADLINE_MS = 30_000;
/**
 * Five seconds longer than the deadline given to the resolver, which leaves it time to report
 * DEADLINE_EXCEEDED itself. That event is what allows the fast payload to be used.
 */
const STREAM_TIMEOUT_MS = 35_000;
const FEWEST_TOKENS = 256;
const MOST_TOKENS = 16_000;

/** A failure is a coded one that names its stage. */
export async function resolveHostedContext(request: HostedContextRequest): Promise<HostedContext> {
  // One object, changed in place by every step that follows. When something throws, it still names
  // the step that was under way.
  const diagnostic: StageMarker = { stage: 'resolve' };
  const check = async () => {
    await request.check();
    // Comes after the awaited check, so a stop that arrives during it is noticed too.
    request.signal.throwIfAborted();
  };
  // `check` must follow the spread, or the request's own would replace it and the signal would no
  // longer be looked at.
  const scope = { ...request, check, diagnostic };
  try {
    const { payload, limitedEnrichment } = await askResolver(scope);
    diagnostic.stage = 'resolveReceipt';
    demand(payload, 'The resolver delivered nothing');
    const delivered = deliveredDocuments(payload.bundle);
    diagnostic.stage = 'contextLimit';
    const bytes = jsonBytes(payload);
    // Checked before reading back, so an oversized context costs no document requests.
    demand(delivered.length <= MAX_CONTEXT_DOCUMENTS && bytes <= MAX_CONTEXT_BYTES, 'The context is too large');
    return { bundle: payload, documents: await readBack(scope, delivered, provenDocument, bytes), limitedEnrichment };
  } catch (failure) {
    const { stage } = diagnostic;
    // Only a failure of the resolver call itself is translated into a resolver failure; later
    // stages keep their own cause.
    throw contextStageError(stage, stage === 'resolve' ? resolverFailure(failure) : failure);
  }
}

/** The client sees to it that the events are this turn's, and that at most one fast one comes before the last. */
async function askResolver(scope: Scope): Promise<{ payload?: ResolvePayload; limitedEnrichment: boolean }> {
  const { api, accountId, projectId, provider, runId, task, signal, diagnostic } = scope;
  // Comes before the first await and before any request, so an overlong task is never sent.
  demand(task.length <= MAX_TASK_LENGTH, 'The task is too long');
  await scope.check();
  // The `resolve_id` depends on the run id alone, so asking again for the same run gives the same
  // id. Token budgets are forced into range: 100 becomes 256, 50,000 becomes 16,000.
  const question = {
    resolve_id: sha256Hex(`native-cli-context:${runId}`),
    turn_id: runId,
    task,
    host: provider,
    project_id: projectId,
    workspace_signals: { cwd: scope.cwd },
    deadline_at: new Date(Date.now() + DEADLINE_MS).toISOString(),
    max_tokens: Math.min(Math.max(scope.maxTokens, FEWEST_TOKENS), MOST_TOKENS),
    kinds: CONTEXT_KINDS,
    invocation_source: 'internal',
  };
  const options = { accountId, agentKind: provider, signal, requestTimeoutMs: STREAM_TIMEOUT_MS, asksAgain: true };
  let hot: ResolvePayload | undefined;
  for await (const event of api.resolveV2(question, options)) {
    // Holds for the ownership check only and is set back below. Otherwise a stream that breaks
    // while the next event is awaited would be reported as a boundary failure.
    diagnostic.stage = 'resolveBoundary';
    await scope.check();
    demand(event.account_id === accountId && event.project_id === projectId, 'The context is another project’s');
    diagnostic.stage = 'resolve';
    if (event.type === 'failed') {
      // Needs a fast payload from an earlier event. Without one, running out of time is a failure
      // like any other.
      if (hot && event.error.code === 'DEADLINE_EXCEEDED') return { payload: hot, limitedEnrichment: true };
      throw Object.assign(new Error('The resolver failed'), { code: event.error.code });
    }
    if (event.type === 'full') return { payload: event.payload, limitedEnrichment: false };
    // Kept in reserve while the loop waits for the full payload.
    hot = event.payload;
  }
  // The stream ended with neither a full payload nor a failure. A fast payload alone is dropped
  // here, and the caller refuses the missing one.
  return { limitedEnrichment: false };
}

/** An optional document may have been delivered cut short; the run gets the service's whole text. */
function provenDocument(delivered: DeliveredDocument, reply: ServiceDocument): ContextDocument {
  const { id, kind, required, updated_at: updatedAt } = delivered;
  const { version_id: versionId, title, content: body, path, version_number: version } = reply;
  // A required document must match the delivered text exactly, because the bundle and `documents`
  // would otherwise state two versions of the same rule.
  demand(isUuid(versionId) && (!required || body === delivered.body), 'The document is not the one delivered');
  return { id, versionId, kind, title, body, path, version, updatedAt, required };
}
