/** The workflow roles as the panel gets them. Stricter than what peers exchange: a word that is not known is refused. */

import { plainText } from '@tarrowind/shared/agent/fields.ts';
import { int, list, open, Sha256Hex, Uuid, unique } from '@tarrowind/shared/contracts/fields.ts';
import { CliProvider, ModelProvider, ReasoningEffort } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import {
  ACCESS_CHANGES,
  ATTENTION_REASONS,
  attentionFitsPhase,
  CheckCounts,
  ENDED_PHASES,
  GUARD_LIMITS,
  NOTICE_KINDS,
  RUNNING_PHASES,
  STOP_REASONS,
  stopFitsPhase,
} from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import { ApprovalLifetime } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import { WindowRoles, WorkflowRoleConfigurations } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import { Identifier } from '@tarrowind/shared/contracts/workflows/vocabulary.ts';
import { z } from 'zod';
import { isBareWebAddress } from '../../agent/providers/base-address.ts';
import { DeviceIdentityView, listOf, ShownName, shownText, Timestamp } from './fields.ts';

const MAX_CHECK = 1000;
const ShownCheck = shownText(MAX_CHECK);
const ShownRole = shownText(200);
const Path = plainText(4096);
const Dollars = z.number().min(0);
/** The role's records are read as they lie, so they may hold a word of a later version. It is refused here. */
const known = <const Word extends string>(words: readonly Word[]) => z.string().pipe(z.enum(words));

export const PersonaChoiceView = open({
  id: Identifier,
  revision: int(1),
  name: plainText(200),
  checks: listOf(plainText(MAX_CHECK)),
  canDelegate: z.boolean().optional(),
});
export const PersonaChoicesView = open({ personas: listOf(PersonaChoiceView) });

const ModelPolicy = open({
  destination: plainText(2048).refine((address) => URL.canParse(address) && isBareWebAddress(new URL(address))),
  kind: z.enum(['local', 'api']),
  endpointId: Uuid,
  funding: z.literal('personal'),
  tools: z.literal('supported'),
  contextWindow: int(1),
  maxOutputTokens: int(128, 8192),
  inputUsdPerMillion: Dollars,
  outputUsdPerMillion: Dollars,
  reasoningEffort: ReasoningEffort.optional(),
  budget: open({ maxTurns: int(1, 100), maxTokens: int(1), maxCostUsd: Dollars }),
}).refine(({ maxOutputTokens, contextWindow }) => maxOutputTokens <= contextWindow);

export const RoleReviewView = open({
  id: Uuid,
  actionHash: Sha256Hex,
  expiresAt: Timestamp,
  approvalLifetime: ApprovalLifetime.optional(),
  projectId: Uuid,
  folder: Path,
  agentName: ShownName,
  personaName: ShownRole,
  personaId: Identifier,
  personaRevision: int(1),
  agentChat: z.boolean().optional(),
  reviewedChildren: z.boolean().optional(),
  reviewedSameHostChildren: z.boolean().optional(),
  provider: z.enum([...CliProvider.options, ...ModelProvider.options]),
  modelPolicy: ModelPolicy.optional(),
  model: plainText(300).nullable(),
  effort: plainText(30).nullable(),
  memoryWrites: z.boolean(),
  peer: DeviceIdentityView,
  checks: listOf(ShownCheck),
  commands: listOf(
    open({ check: ShownCheck, file: Path, sha256: Sha256Hex, executable: Path, executableSha256: Sha256Hex }),
  ).optional(),
}).refine(({ provider, modelPolicy, model, effort }) =>
  CliProvider.safeParse(provider).success ? !modelPolicy : modelPolicy && model !== null && effort === null,
);
export type RoleReviewView = z.output<typeof RoleReviewView>;

const Limit = known(GUARD_LIMITS);

const StopCause = open({
  reason: known(STOP_REASONS),
  limit: Limit.optional(),
  detail: z.enum(ACCESS_CHANGES).optional().catch(undefined),
})
  .refine(({ reason, limit }) => !limit || reason === 'guard_limit')
  .transform(({ reason, limit, detail }) => ({
    reason,
    ...(limit && { limit }),
    ...(reason === 'access_changed' && detail && { detail }),
  }));

const ActivityNotice = open({
  kind: known(NOTICE_KINDS),
  limit: Limit.optional(),
  count: int(0, 1_000_000).optional(),
  percent: int(0, 100).optional(),
  at: Timestamp,
});

const ActivityView = open({
  handoffId: Uuid,
  runId: Uuid.nullable(),
  task: open({ agentId: Uuid, runId: Uuid }).optional(),
  conversation: open({ approvalId: Uuid, name: ShownRole }).optional(),
  phase: z.enum([...RUNNING_PHASES, ...ENDED_PHASES]),
  attentionReason: known(ATTENTION_REASONS).optional(),
  stopCause: StopCause.optional(),
  notices: list(ActivityNotice, 0, 8).optional(),
  updatedAt: Timestamp,
  guardCheckedAt: Timestamp.nullable(),
  leaseExpiresAt: Timestamp.nullable(),
  checks: CheckCounts.nullable(),
})
  .refine(attentionFitsPhase)
  .refine(stopFitsPhase);
export type ActivityView = z.output<typeof ActivityView>;

export const WorkflowStatusView = open({
  configurations: WorkflowRoleConfigurations.optional(),
  roles: WindowRoles.optional(),
  peerChat: z.boolean().optional(),
  enabled: z.boolean(),
  state: z.enum(['disabled', 'ready', 'working', 'needs_attention']),
  credentialExpiresAt: Timestamp.nullable(),
  review: RoleReviewView.nullable(),
  activity: unique(list(ActivityView, 0, 10), (entry) => entry.handoffId, 'Duplicate workflow activity').optional(),
});
export type WorkflowStatusView = z.output<typeof WorkflowStatusView>;
