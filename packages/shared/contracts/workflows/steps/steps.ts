/** A step of a workflow, and the receipt that its executor returns. */
import { z } from 'zod';
import { FeedKey, FeedSourceConfig } from '../../feed-sources.ts';
import { AnyMap, closed, int, list, open, text, trimmedText, Uuid } from '../../fields.ts';
import { Identifier } from '../vocabulary.ts';
import { CliBinding, ExecutorBinding, ModelBinding, ModelInvocation, WorkerBinding } from './bindings.ts';
import { PersonaDefinition } from './personas.ts';

/** One step of a workflow, as it reaches this device inside a claimed handoff. */
export const WorkflowStep = closed({
  id: Identifier,
  kind: z.enum(['trigger', 'research', 'task', 'condition', 'parallel', 'join', 'approval', 'save', 'handoff']),
  title: text(1, 160),
  instructions: text(0, 8000).default(''),
  execution: z.enum(['model', 'external', 'collector']).default('model'),
  model_binding: ModelBinding.optional(),
  cli_binding: CliBinding.optional(),
  executor_binding: ExecutorBinding.optional(),
  worker_binding: WorkerBinding.optional(),
  web_research_binding: ModelBinding.optional(),
  research_collection: FeedSourceConfig.optional(),
  project_context: closed({ days: int(1, 90), repository: z.enum(['off', 'summary', 'diff']).optional() }).optional(),
  research_history: closed({
    mode: z.enum(['new_since_saved', 'saved_digest']),
    workflow_id: Uuid.optional(),
    days: int(1, 90),
  }).optional(),
  result_email: closed({
    to: trimmedText(0, 254).pipe(z.email()),
    subject: trimmedText(1, 160).regex(/^[^\r\n]*$/, 'must be one line'),
    attach_pdf: z.boolean(),
    review: z.literal('each_run'),
  }).optional(),
  result_learning: closed({ source_id: Uuid }).optional(),
  result_document: closed({
    title: trimmedText(1, 240),
    scope: z.enum(['personal', 'project']).default('personal'),
    update: closed({ document_id: Uuid, expected_version: int(1) }).optional(),
  }).optional(),
  result_feed: closed({ feed_key: FeedKey }).optional(),
  output_contract: z.enum(['result_v1', 'ai_change_entries_v1', 'design_standard_entries_v1']).optional(),
  feed_history: closed({ feed_key: FeedKey, days: int(1, 31) }).optional(),
  collector_output: closed({ max_findings: int(1, 20), compact: z.boolean() }).optional(),
  persona: PersonaDefinition.nullable().default(null),
  sources: list(z.enum(['memory', 'web', 'github', 'slack', 'feeds', 'catalog', 'updates']), 0, 7).default([]),
  condition: closed({
    step_id: Identifier,
    field: Identifier,
    equals: z.union([text(0, 1000), z.number(), z.boolean()]),
    any_of: list(Identifier, 0, 8).optional(),
  }).optional(),
  recipient: closed({ persona_id: Identifier, persona_revision: int(1) }).optional(),
  max_attempts: int(1, 5).default(2),
});
/**
 * The type after parsing: instructions, execution, persona, sources and max_attempts are always
 * there, because they have defaults. The bindings stay optional whatever execution says, so code
 * that needs one must check for it.
 */
export type WorkflowStep = z.output<typeof WorkflowStep>;

/**
 * The source names are close to those of a step's sources but not the same: a step reads 'feeds',
 * while a citation names 'feed'. The revision is required, the title may be empty, and a url must
 * be absolute if it is given, so '/relative' fails.
 */
export const Citation = closed({
  source: z.enum(['memory', 'skill', 'web', 'github', 'slack', 'work_item', 'catalog', 'feed', 'repository']),
  id: text(1, 2048),
  revision: text(1, 240),
  title: text(0, 500),
  url: z.url().optional(),
});
export type Citation = z.output<typeof Citation>;

/**
 * A bare set of fields, not yet a schema, so that the receipt can wrap it once as closed and once
 * as open.
 */
const tokenCounts = { input_tokens: int(0), output_tokens: int(0) };

/**
 * Only the output is required, and missing citations become an empty list. The two usages treat
 * additional members differently: research_usage refuses them, while usage accepts them and drops
 * them from the result, so { input_tokens: 1, output_tokens: 0, cached: 1 } comes out with the
 * first two alone.
 */
export const StepReceipt = closed({
  output: AnyMap,
  citations: list(Citation, 0, 100).default([]),
  invocation: ModelInvocation.optional(),
  research_invocation: ModelInvocation.optional(),
  research_usage: closed(tokenCounts).optional(),
  usage: open(tokenCounts).optional(),
});
/**
 * In a parsed receipt citations is always a list; the invocations and both usages may be
 * undefined.
 */
export type StepReceipt = z.output<typeof StepReceipt>;

/** A receipt that breaks the contract. */
export class WorkflowContractError extends Error {
  /**
   * Replaces the inherited 'Error', so that logs and stack traces can tell this error apart;
   * readonly also narrows its type to this one string.
   */
  override readonly name = 'WorkflowContractError';
  /**
   * Lets callers tell failures apart without reading the message. It is a plain string, so the
   * compiler does not check it against a list of codes.
   */
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}
