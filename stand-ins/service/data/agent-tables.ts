/** What the service keeps of the tasks that local agents run. */
import { z } from 'zod';
import { accountId, anyRecord, id, textOrNull, timestamp } from './columns.ts';

const count = z.int().min(0).nullable();

export const agentTables = {
  features: z.strictObject({
    id,
    account_id: accountId,
    project_id: z.string(),
    title: z.string(),
    status: z.string().default('active'),
  }),
  /** The model connections that an account shares. The id is the definition's. */
  endpoints: z.strictObject({ id, account_id: accountId, definition: anyRecord }),
  sessions: z.strictObject({
    id,
    account_id: accountId,
    user_id: z.string(),
    project_id: z.string(),
    feature_id: textOrNull,
    context_manifest_hash: z.hash('sha256'),
    created_at: timestamp,
  }),
  /** The document versions that a session was bound to. The id is the bundle's. */
  contexts: z.strictObject({
    id,
    session_id: z.string(),
    receipt_id: z.string(),
    audit_id: id,
    generation: z.int().positive(),
    document_versions: z.array(z.strictObject({ document_id: z.string(), version_id: z.string() })),
  }),
  /** One admitted model call or CLI task. The id is the invocation's. */
  turns: z.strictObject({
    id,
    session_id: z.string(),
    run_id: z.string(),
    context_bundle_id: z.string(),
    provider: z.string(),
    model: z.string(),
    funding_mode: z.enum(['local', 'byok', 'credits', 'cli']),
    endpoint_id: z.string().optional(),
    execution: anyRecord.optional(),
  }),
  /** What one turn used. The id is the invocation's. */
  usage: z.strictObject({
    id,
    session_id: z.string(),
    response_status: z.enum(['ok', 'limited', 'aborted', 'error']),
    input_tokens: count,
    output_tokens: count,
    cached_input_tokens: count.optional(),
    reasoning_tokens: count.optional(),
    cost_usd: z.number().min(0).nullable(),
    duration_ms: z.number().min(0).optional(),
    execution_usage: anyRecord.optional(),
  }),
  /** One model call through the credit gateway. The id is the invocation's. */
  creditCalls: z.strictObject({
    id,
    account_id: accountId,
    session_id: z.string(),
    run_id: z.string(),
    request_hash: z.hash('sha256'),
    state: z.enum(['held', 'settled', 'uncertain', 'released']).default('held'),
    held_usd: z.number(),
    actual_usd: z.number().nullable().default(null),
    input_tokens: count.default(null),
    output_tokens: count.default(null),
    uncertain_reason: textOrNull,
  }),
  /** A file on its way into the library; with a `version_id` it has arrived. The id is the upload's. */
  uploads: z.strictObject({
    id,
    account_id: accountId,
    project_id: textOrNull,
    file_name: z.string(),
    title: z.string(),
    mime_type: z.string(),
    sha256: z.hash('sha256'),
    token: id,
    base64: z.base64().nullable().default(null),
    resource_id: id,
    version_id: textOrNull,
  }),
};
