/** The evidence on which a persona may recommend a model, and how results are evaluated. */
import { z } from 'zod';
import { areDistinct, closed, int, list, OffsetTimestamp, text, trimmedText, Uuid, unique } from '../../fields.ts';
import { CheckStatus, ExecutionStatus, PinnedDocument } from '../vocabulary.ts';

/**
 * A colon is allowed inside a name, so names joined by colons could not be told apart; protocolKey
 * depends on this.
 */
const ProtocolName = z.string().regex(/^[A-Za-z0-9_.:-]{1,100}$/);

/** The setting in which evidence was observed. */
export const EvidenceConfiguration = closed({
  runtime: z.enum(['cli', 'api', 'local']),
  provider: text(1, 80),
  model: text(1, 200),
  effort: text(0, 30).optional(),
  tools: list(text(1, 100), 0, 32),
  protocol: text(0, 80).optional(),
});
export type EvidenceConfiguration = z.output<typeof EvidenceConfiguration>;

/**
 * The fields are checked one by one, and the rules after the object compare them with each other.
 * Timestamps may carry different offsets, so they are compared as instants through Date.parse and
 * not as strings: 13:00+01:00 equals 12:00Z.
 */
export const EvidenceSource = closed({
  id: Uuid,
  kind: z.enum(['official_provider', 'public_benchmark', 'vextal_evaluation', 'team_outcome']),
  title: text(1, 240),
  url: text(0, 2048).refine(isHttpsWithoutCredentials, 'Use an HTTPS citation without credentials.').optional(),
  source_version: text(1, 200),
  published_at: OffsetTimestamp.optional(),
  retrieved_at: OffsetTimestamp,
  fresh_until: OffsetTimestamp,
  document: PinnedDocument.optional(),
  configuration: EvidenceConfiguration,
  claims: list(text(1, 1000), 1, 8),
  caveats: list(text(1, 1000), 0, 8),
  supersedes: Uuid.optional(),
  evaluation: closed({
    cohort: text(1, 160),
    protocol_ref: text(1, 240),
    samples: int(1, 1_000_000),
    reviewed_samples: int(0, 1_000_000),
  }).optional(),
})
  .refine((source) => source.url || source.document, 'A source URL or pinned document version is required.')
  .refine(
    (source) => !['vextal_evaluation', 'team_outcome'].includes(source.kind) || (source.document && source.evaluation),
    'Team outcomes and reproducible evaluations require a pinned document and cohort/protocol/sample metadata.',
  )
  .refine(
    ({ evaluation }) => !evaluation || evaluation.reviewed_samples <= evaluation.samples,
    'Reviewed samples cannot exceed the cohort.',
  )
  .refine(
    (source) => Date.parse(source.fresh_until) > Date.parse(source.retrieved_at),
    'Freshness must end after retrieval.',
  )
  .refine(
    (source) => !source.published_at || Date.parse(source.published_at) <= Date.parse(source.retrieved_at),
    'Publication cannot follow retrieval.',
  )
  .refine((source) => source.supersedes !== source.id, 'An evidence record cannot supersede itself.');
export type EvidenceSource = z.output<typeof EvidenceSource>;

/**
 * Check names are trimmed before they are compared, so 'Builds' and ' Builds ' count as the same
 * name. The percentage may be a fraction, such as 2.5.
 */
export const EvaluationProtocol = closed({
  task_type: ProtocolName,
  cohort: ProtocolName,
  protocol_version: ProtocolName,
  execution_mode: z.enum(['text_only', 'tools_required', 'visual_required']).optional(),
  minimum_results: int(2, 512),
  required_checks: unique(list(trimmedText(1, 1000), 1, 32), (name) => name, 'Required check names must be unique.'),
  maximum_failed_results_percent: z.number().min(0).max(100),
  maximum_mean_duration_ms: int(1, 2_147_483_647).optional(),
  require_human_acceptance: z.literal(true),
});
export type EvaluationProtocol = z.output<typeof EvaluationProtocol>;

/**
 * The duration must be given, but may be null when there is none to report.
 */
export const EvaluationResult = closed({
  id: text(1, 300),
  status: ExecutionStatus,
  duration_ms: int(0).nullable(),
  checks: list(closed({ check: text(1, 1000), status: CheckStatus }), 0, 32),
});
export type EvaluationResult = z.output<typeof EvaluationResult>;

/**
 * The policy may leave out its protocols, which then count as an empty list and pass the last
 * rule; a list that is given must hold at least one. Each protocol's task type must be among
 * task_types, compared exactly, including case.
 */
export const ResearchPolicy = closed({
  schema_version: z.literal(1),
  mode: z.literal('recommend_only'),
  task_types: list(text(1, 100), 1, 16),
  known_failures: list(text(1, 1000), 0, 16),
  evaluation_protocols: list(EvaluationProtocol, 1, 16).optional(),
  sources: unique(list(EvidenceSource, 1, 32), (source) => source.id, 'Evidence record IDs must be unique.').refine(
    hasNoCycle,
    'Evidence supersession cannot contain a cycle.',
  ),
}).refine(
  ({ task_types, evaluation_protocols = [] }) =>
    areDistinct(evaluation_protocols.map(protocolKey)) &&
    evaluation_protocols.every(({ task_type }) => task_types.includes(task_type)),
  'Evaluation protocols must be unique and use a declared task type.',
);
export type ResearchPolicy = z.output<typeof ResearchPolicy>;

/**
 * A function declaration, like the two below, because the schemas above refer to it while the
 * module is still loading.
 */
function isHttpsWithoutCredentials(address: string): boolean {
  // URL.parse answers null for text that is no URL, where the constructor would throw; the
  // optional chaining below turns that into a refusal.
  const url = URL.parse(address);
  return url?.protocol === 'https:' && !url.username && !url.password;
}

/**
 * Two protocols that differ only in other members, such as minimum_results, have the same key and
 * count as duplicates.
 */
function protocolKey({ task_type, cohort, protocol_version }: EvaluationProtocol): string {
  // The JSON array keeps the borders between the names: ["review","a:b","c"] differs from
  // ["review","a","b:c"].
  return JSON.stringify([task_type, cohort, protocol_version]);
}

/** A link to a source outside the list ends its chain. */
function hasNoCycle(sources: EvidenceSource[]): boolean {
  // Maps each id to the id it supersedes. Both a source without a link and an id outside the list
  // give undefined, which ends the walk.
  const older = new Map(sources.map((source) => [source.id, source.supersedes]));
  for (const source of sources) {
    // Starts anew for each source, since two chains may meet in the same older source without
    // forming a cycle.
    const passed = new Set<string>();
    for (let id: string | undefined = source.id; id; id = older.get(id)) {
      // With 3 superseding 4 and 4 superseding 3, the walk from 3 passes 3 and 4, then meets 3
      // again and fails.
      if (passed.has(id)) return false;
      passed.add(id);
    }
    // No chain is walked twice: the rule also runs on a list that is far too long.
    for (const id of passed) older.delete(id);
  }
  // Each chain has ended, either at a source without a link or an unknown id, or at a source whose
  // link was removed after an earlier walk.
  return true;
}
