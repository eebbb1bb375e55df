/** How a saved agent is given a workflow role: choose a persona, review, approve. */
import { z } from 'zod';
import { closed, int, list, oneOf, Sha256Hex, text, UtcTimestamp, Uuid } from '../../fields.ts';
import { CliProvider, ModelProvider, ReasoningEffort } from '../model-settings.ts';

/**
 * Optional wherever it is used, in the prepare action, the review and the role's status, so
 * readers must cope with its absence.
 */
export const ApprovalLifetime = z.enum(['24_hours', 'until_revoked']);
export type ApprovalLifetime = z.output<typeof ApprovalLifetime>;

/**
 * The list may be empty. Its bounds, 32 entries of 200 characters, match those of the command
 * lists, so each check can have a command.
 */
const CheckNames = list(text(1, 200), 0, 32);
const Path = text(1, 4096);
/**
 * Zero is valid, for a model that costs nothing, and so are fractions such as 0.5.
 */
const Dollars = z.number().min(0);

/**
 * "approve" and "inspect" send the same pair, id and actionHash, that a RoleReview carries, which
 * ties the answer to the very content that was shown. "prepare" names the persona with its
 * revision for the same reason: the id alone would not say which version was chosen. Its
 * commandFiles may be left out by the sender but are an array after parsing.
 */
export const WorkflowSetupAction = oneOf('action', {
  choices: {},
  prepare: {
    agentId: Uuid,
    personaId: text(1, 100),
    personaRevision: int(1),
    commandFiles: list(closed({ check: text(1, 200), file: Path }), 0, 32).default([]),
    sameHostChildren: z.boolean().optional(),
    approvalLifetime: ApprovalLifetime.optional(),
  },
  approve: { id: Uuid, actionHash: Sha256Hex },
  inspect: { id: Uuid, actionHash: Sha256Hex },
});
export type WorkflowSetupAction = z.output<typeof WorkflowSetupAction>;

/**
 * The id and revision of the chosen entry go back in "prepare" as personaId and personaRevision.
 */
export const PersonaChoices = closed({
  personas: list(
    closed({
      id: text(1, 100),
      revision: int(1),
      name: text(1, 200),
      checks: CheckNames,
      canDelegate: z.boolean().optional(),
    }),
    0,
    256,
  ),
});
export type PersonaChoices = z.output<typeof PersonaChoices>;

/** What the user sees, and approves, before an agent takes a role. */
export const RoleReview = closed({
  approvalLifetime: ApprovalLifetime.optional(),
  id: Uuid,
  actionHash: Sha256Hex,
  expiresAt: UtcTimestamp,
  projectId: Uuid,
  agentId: Uuid,
  folder: Path,
  agentName: text(1, 200),
  personaName: text(1, 200),
  personaId: text(1, 100),
  personaRevision: int(1),
  agentChat: z.boolean().optional(),
  reviewedChildren: z.boolean().optional(),
  reviewedSameHostChildren: z.boolean().optional(),
  provider: z.enum([...CliProvider.options, ...ModelProvider.options]),
  model: text(0, 300).nullable(),
  effort: text(0, 30).nullable(),
  memoryWrites: z.boolean(),
  peer: closed({ accountId: Uuid, deviceId: Uuid, publicKey: text(1, 512), epoch: int(0) }),
  checks: CheckNames,
  commands: list(
    closed({ check: text(1, 200), file: Path, sha256: Sha256Hex, executable: Path, executableSha256: Sha256Hex }),
    0,
    32,
  ).optional(),
  modelPolicy: closed({
    kind: z.enum(['local', 'api']),
    endpointId: Uuid,
    destination: text(1, 4096),
    funding: z.literal('personal'),
    tools: z.literal('supported'),
    contextWindow: int(1),
    inputUsdPerMillion: Dollars,
    outputUsdPerMillion: Dollars,
    maxOutputTokens: int(1),
    reasoningEffort: ReasoningEffort.optional(),
    budget: closed({ maxTurns: int(1), maxTokens: int(1), maxCostUsd: Dollars }),
  }).optional(),
});
/**
 * Null and absent differ here: model and effort are always present but may be null, while
 * commands, modelPolicy and the lifetime may be missing.
 */
export type RoleReview = z.output<typeof RoleReview>;

/**
 * "absent" is an ordinary state, not an error, and it too must carry the id and the hash.
 */
export const RoleApprovalState = closed({
  id: Uuid,
  actionHash: Sha256Hex,
  state: z.enum(['prepared', 'approving', 'recorded', 'absent']),
});
export type RoleApprovalState = z.output<typeof RoleApprovalState>;
