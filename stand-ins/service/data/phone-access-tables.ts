/** What the service keeps of the computers that a phone may steer, and of their tasks. */
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { accountId, anyRecord, id, textOrNull, texts } from './columns.ts';

export const offeredProject = z.object({ workspace_id: z.string(), project_id: z.string(), name: z.string().max(160) });

export const taskEvent = z.looseObject({ id: z.string(), kind: z.string(), text: z.string().max(8000) });

export const taskApproval = z.looseObject({ id: z.string(), tool: z.string(), summary: z.string() });

export const ownChat = z.strictObject({
  workspace_id: z.string(),
  project_id: z.string(),
  provider: z.enum(['codex', 'claude-code', 'cursor']),
  local_ref: z.string(),
  title: z.string().max(200),
  status: z.string(),
  latest_message: z.string().max(8000).nullable(),
  activity_at: z.iso.datetime(),
});

export const phoneAccessTables = {
  /** The id is the computer's own. The lists are the last that it sent. */
  hosts: z.strictObject({
    id,
    account_id: accountId,
    user_id: z.string(),
    name: z.string(),
    token_hash: z.string(),
    projects: z.array(offeredProject).default([]),
    capabilities: texts,
    own_chats: z.array(ownChat).default([]),
  }),
  phoneCommands: z.strictObject({
    id,
    host_id: z.string(),
    session_id: z.string(),
    /** The rest of the command, unchecked, so that the service can be made to lie. */
    fields: anyRecord,
    lease_token: z.string().default(() => randomBytes(24).toString('base64url')),
    result: z.enum(['succeeded', 'failed']).nullable().default(null),
    offered_after_result: z.boolean().default(false),
  }),
  /** The id is the session's. */
  phoneTasks: z.strictObject({
    id,
    host_id: z.string(),
    status: z.string().default('starting'),
    turn_id: textOrNull,
    approval: taskApproval.nullable().default(null),
    events: z.array(taskEvent).default([]),
    /** The request ids of the batches taken. */
    batches: texts,
  }),
  /** The id is the chat's reference. It is asked for with every snapshot, until there is a detail. */
  chatDetails: z.strictObject({
    id,
    host_id: z.string(),
    level: z.enum(['compact', 'full']),
    detail: anyRecord.nullable().default(null),
  }),
};
