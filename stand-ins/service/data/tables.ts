/** Every table of the service with the shape of its rows. A new kind of data is one more entry here. */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { agentTables } from './agent-tables.ts';
import { accountId, anyRecord, id, textOrNull, texts, timestamp } from './columns.ts';
import { demo } from './demo-ids.ts';
import { deviceTables } from './device-tables.ts';
import { phoneAccessTables } from './phone-access-tables.ts';
import { workflowTables } from './workflow-tables.ts';

export const tables = {
  ...agentTables,
  ...deviceTables,
  ...phoneAccessTables,
  ...workflowTables,
  users: z.strictObject({
    id,
    subject: z.string().default(() => `stand-in|${randomUUID()}`),
    email: z.string(),
    display_name: z.string().default('Sam Reed'),
    default_account_id: textOrNull,
    /** While false, the API answers 403 "no_profile". */
    setup_finished: z.boolean().default(true),
  }),
  accounts: z.strictObject({
    id,
    name: z.string(),
    kind: z.string().default('organization'),
    tier: z.string().default('team'),
    /** Roles by user id. Anybody else gets 403 "not_member". */
    members: z.record(z.string(), z.string()).default({ [demo.userId]: 'owner' }),
    private_until: textOrNull,
    private_level: z.enum(['private', 'read_only']).default('private'),
    private_allowed: z.boolean().default(true),
    /** With "credits" its model calls may go through the gateway, until they have cost `credit_usd`. */
    access_mode: z.enum(['byok', 'credits']).default('byok'),
    credit_usd: z.number().default(10),
    enforce_done_deployed: z.boolean().default(false),
    feryl: z
      .object({
        enrolled: z.boolean(),
        /** False: the project is still there, on a paid plan without quotas. */
        active: z.boolean(),
        project_id: textOrNull,
        /** Used in the period, which ends with the month unless `resets_at` is given. */
        writes: z.int().default(0),
        resets_at: z.iso.datetime().optional(),
      })
      .nullable()
      .default(null),
  }),
  projects: z.strictObject({
    id,
    account_id: accountId,
    name: z.string(),
    kind: z.string().default('code'),
    git_remote: textOrNull,
    github_repos: texts,
    local_paths: texts,
    sources: z.array(anyRecord).default([]),
  }),
  documents: z.strictObject({
    id,
    account_id: accountId,
    /** A document without a project belongs to the whole account. */
    project_id: textOrNull,
    kind: z.enum(['memory', 'skill', 'goal', 'schema', 'decision', 'plan', 'contract']),
    title: z.string(),
    body: z.string(),
    /** A memory that is "rejected" cannot be remembered again. Only an "active" document is resolved. */
    status: z.string().default('active'),
    path: textOrNull,
    /** Part of every context, whatever the task: as required core, or as a pin. */
    required: z.boolean().default(false),
    pinned: z.boolean().default(false),
    source: z.enum(['seed', 'remember', 'native', 'sync', 'task']).default('seed'),
    author_id: textOrNull,
    /** The free metadata of memory sync. */
    custom: anyRecord.optional(),
    /** The service's own metadata, such as the task that left the note. */
    metadata: anyRecord.optional(),
    /** Whether the sources that it cites have changed, as the inventory tells it. */
    source_currency: anyRecord.optional(),
    version_number: z.int().positive().default(1),
    updated_at: timestamp,
  }),
  versions: z.strictObject({
    id,
    document_id: z.string(),
    version_number: z.int(),
    title: z.string(),
    body: z.string(),
    commit_message: textOrNull,
    created_at: timestamp,
  }),
  /** Who may write one agent's documents of the memory-sync edition. */
  leases: z.strictObject({
    id,
    account_id: accountId,
    host: z.string(),
    device_id: z.string(),
    holder: z.string(),
    fencing_token: z.int(),
    expires_at: z.number(),
  }),
  /** Who may change a file, or with "**" the whole project. The id is the intent's; rows stay after their release. */
  editLeases: z.strictObject({
    id,
    project_id: z.string(),
    session_id: z.string(),
    path: z.string(),
    /** Of the proposed content, or of the command. */
    change_hash: textOrNull,
    /** Set by the completion. */
    result_hash: textOrNull,
    released: z.boolean().default(false),
    expires_at: z.number(),
  }),
  suppressions: z.strictObject({
    id,
    account_id: accountId,
    project_id: z.string(),
    host: z.enum(['claude', 'codex', 'cursor', 'antigravity', 'windsurf', 'devin']),
    item_key: z.string().min(1).max(512),
    content_hash: z.hash('sha256'),
    note_key: textOrNull,
    reason: z.string().default('forget'),
  }),
  suggestions: z.strictObject({
    id,
    account_id: accountId,
    status: z.enum(['open', 'accepted', 'dismissed']).default('open'),
    reason: z.enum(['suppressed_changed', 'source_drift']),
    kind: z.enum(['memory', 'plan', 'skill']),
    title: z.string(),
    content_hash: z.hash('sha256'),
    host: textOrNull,
    item_key: textOrNull,
    note_key: textOrNull,
    document_id: textOrNull,
    suppression_id: textOrNull,
    display_path: textOrNull,
    excerpt: textOrNull,
  }),
  /** What a device last reported of one agent. */
  syncedAgents: z.strictObject({
    id,
    account_id: accountId,
    host: z.string(),
    device_id: z.string(),
    status: z.string(),
    items: anyRecord,
    reported_at: timestamp,
  }),
  /** What others are doing in a project: one entry of a context's lane, such as "work_in_flight". */
  activity: z.strictObject({ id, project_id: z.string(), lane: z.string(), entry: anyRecord }),
  feeds: z.strictObject({ id, account_id: accountId, name: z.string().default('Updates'), unread: z.int() }),
  resolutions: z.strictObject({
    id,
    account_id: accountId,
    user_id: z.string(),
    project_id: textOrNull,
    turn_id: z.string(),
    session_id: z.string(),
    trace_id: z.string(),
    started_at: z.number(),
    /** In order, each with the time after the start at which it is ready. */
    events: z.array(z.object({ after_ms: z.number(), event: anyRecord })),
  }),
  /** What arrived from each scan of a local source, unpacked. */
  scans: z.strictObject({ id, source_id: z.string(), payload: anyRecord, created_at: timestamp }),
  audits: z.strictObject({ id, account_id: accountId, tokens_saved: z.int(), created_at: timestamp }),
  deliveries: z.strictObject({
    id,
    resolve_id: z.string(),
    turn_id: z.string(),
    session_id: textOrNull,
    outcome: z.string(),
    latency_ms: z.number(),
    visible_document_ids: texts,
    detail: anyRecord,
  }),
  /** The id is the SHA-256 of the device code. */
  deviceCodes: z.strictObject({
    id,
    user_code: z.string(),
    state: z.enum(['pending', 'approved', 'denied']).default('pending'),
    user_id: textOrNull,
    expires_at: z.number(),
    polled_at: z.number().default(0),
  }),
  /** The id is the SHA-256 of the token. */
  refreshTokens: z.strictObject({ id, user_id: z.string() }),
  /** The id is the agent's. One without a row has a sound 1.0.0. */
  pluginReleases: z.strictObject({
    id,
    version: z.string().default('1.0.0'),
    /** "other-key" and "expired" spoil the catalog, and so also the release of the other agent in it. */
    fault: z.enum(['wrong-byte', 'other-key', 'expired', 'unlisted']).nullable().default(null),
    /** Texts that are added to the bundle or replace its own, by path; null takes a file out. */
    files: z.record(z.string(), z.string().nullable()).default({}),
  }),
  /** The id is the channel. A fault spoils the files; the manifest and the feed stay sound. */
  appReleases: z.strictObject({
    id,
    version: z.string().default('1.0.0'),
    size: z.int().positive().default(300_000),
    publishedAt: z.string().default(() => new Date().toISOString()),
    fault: z.enum(['wrong-byte', 'extra-byte', 'missing-byte']).nullable().default(null),
  }),
  /** The id is the file's path on the site and on the update host. */
  downloads: z.strictObject({ id, content_type: z.string().default('application/octet-stream'), base64: z.base64() }),
};

export type TableName = keyof typeof tables;
export type Row<Name extends TableName> = z.output<(typeof tables)[Name]>;
/** A row whose fields with a default may be left out. */
export type NewRow<Name extends TableName> = z.input<(typeof tables)[Name]>;
