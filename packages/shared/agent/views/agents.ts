/** Saved agents, the coding CLIs behind them, and the lists of their tasks. */
import { z } from 'zod';
import { codingCliIds } from '../../coding-agents.ts';
import { closed, int, list, open, text, Uuid, unique } from '../../contracts/fields.ts';
import {
  CliEffort,
  CliModelName,
  CliProvider,
  effortHasModel,
  ReasoningEffort,
} from '../../contracts/workflows/model-settings.ts';
import { optional, plainText, StrictUuid } from '../fields.ts';
import { SavedModelRef } from './models.ts';

/**
 * Shared by the two schemas below that spread it. A spread copies the members but not a
 * refinement, so each of them has to apply `effortHasModel` itself.
 */
const cliSelection = { model: optional(CliModelName), effort: optional(CliEffort) };
/** An effort stands only beside a model. */
export const CliSelection = closed(cliSelection).refine(effortHasModel);
export type CliSelection = z.output<typeof CliSelection>;

/**
 * Runs the full schema, refinement included, and keeps only the verdict: a malformed value gives
 * false instead of throwing. The caller goes on with the value it passed in, not with the parsed
 * output.
 */
export function isCliOverride(value: unknown): value is CliSelection {
  return CliSelection.safeParse(value).success;
}

const CliExecution = closed({ kind: z.literal('cli'), provider: CliProvider, ...cliSelection }).refine(effortHasModel);
export type CliExecution = z.output<typeof CliExecution>;

const CliStatus = open({
  provider: CliProvider,
  state: z.enum(['ready', 'missing', 'sign-in-required', 'unavailable']),
  message: plainText(500),
});
export type CliStatus = z.output<typeof CliStatus>;

const CliRuntime = CliStatus.extend({
  /** How well tasks of a coding CLI work on this operating system. */
  support: z.enum(['supported', 'limited', 'unsupported']),
});
export type CliRuntime = z.output<typeof CliRuntime>;
/**
 * Uniqueness looks at the provider alone, so two entries for one CLI fail even if their states
 * differ. With the upper bound taken from `codingCliIds`, a CLI added there raises the limit by
 * itself. An empty list passes.
 */
export const CliRuntimes = unique(
  list(CliRuntime, 0, codingCliIds.length),
  ({ provider }) => provider,
  'must be distinct',
);

/**
 * Efforts are plain texts here and are not checked against `CliEffort`, so a listed effort can
 * still fail as a selection.
 */
export const CliModel = open({ id: plainText(200), label: plainText(200), efforts: list(plainText(30), 0, 20) });
export type CliModel = z.output<typeof CliModel>;

/**
 * Stored definitions and listed agents both spread these members, so a change here reaches both.
 * The longest CLI time limit, 10,080 minutes, is seven days.
 */
const agentMembers = {
  id: StrictUuid,
  name: plainText(80),
  defaultModel: optional(SavedModelRef),
  execution: optional(CliExecution),
  cliTimeLimitMinutes: optional(int(1, 10_080)),
  /** Absent means "read". */
  memoryMode: optional(z.enum(['read', 'read-write'])),
  paused: z.boolean(),
  maxConcurrentRuns: int(1, 3),
};

/** On a saved model or through a coding CLI, never both. */
function runsOneWay(agent: { defaultModel?: object; execution?: object; cliTimeLimitMinutes?: number }): boolean {
  // A time limit is allowed here but not required: `execution` with 60 minutes passes, and adding
  // a `defaultModel` makes it fail.
  if (agent.execution) return !agent.defaultModel;
  // An agent with neither way of running fails here, and so does a saved model with a time limit,
  // which belongs to CLI agents only.
  return agent.defaultModel !== undefined && agent.cliTimeLimitMinutes === undefined;
}

export const LocalAgentDefinition = closed(agentMembers).refine(runsOneWay);
export type LocalAgentDefinition = z.output<typeof LocalAgentDefinition>;

/**
 * `RunResult` takes its final statuses from this list by excluding "starting" and "running", so a
 * further state that is not final must be excluded there too.
 */
const RunState = z.enum(['starting', 'running', 'completed', 'limited', 'aborted', 'needs_attention', 'error']);
export type RunState = z.output<typeof RunState>;

const TaskModel = open({
  endpointId: Uuid,
  model: plainText(300),
  reasoningEffort: ReasoningEffort.exactOptional(),
});
export type TaskModel = z.output<typeof TaskModel>;

const LocalTaskSummary = open({
  runId: Uuid,
  awaitingApproval: z.boolean().exactOptional(),
  state: RunState,
  label: plainText(120).exactOptional(),
  createdAt: text(1, 32, z.iso.datetime()).exactOptional(),
  model: TaskModel.exactOptional(),
  execution: CliExecution.exactOptional(),
  continueFromRunId: Uuid.exactOptional(),
  conversationRootId: Uuid.exactOptional(),
  canContinue: z.boolean().exactOptional(),
});
export type LocalTaskSummary = z.output<typeof LocalTaskSummary>;

/**
 * The refinement of `LocalAgentDefinition` does not come along with the spread members, hence its
 * repetition at the end.
 */
const ListedAgent = open({
  ...agentMembers,
  availability: z.enum(['ready', 'paused', 'busy', 'needs_setup']),
  readinessMessage: plainText(500).exactOptional(),
  activeTasks: list(LocalTaskSummary, 0, 8),
  /** The five newest of those that are not running. */
  recentTasks: list(LocalTaskSummary, 0, 5),
}).refine(runsOneWay);
export type ListedAgent = z.output<typeof ListedAgent>;

/**
 * Active tasks may equal the limit but not exceed it: 2 of 2 passes, while 3 of 2 makes the whole
 * list invalid, agents included.
 */
export const LocalAgentList = open({
  agents: list(ListedAgent, 0, 32),
  deviceConcurrency: open({ limit: int(1, 8), active: int(0) }).refine(({ active, limit }) => active <= limit),
});
export type LocalAgentList = z.output<typeof LocalAgentList>;

/**
 * `nextCursor` may be null but not left out, even on a page without tasks.
 */
export const TaskHistoryPage = open({ tasks: list(LocalTaskSummary, 0, 50), nextCursor: Uuid.nullable() });
export type TaskHistoryPage = z.output<typeof TaskHistoryPage>;

/** A running task, of whichever folder. */
export const ActiveTaskEntry = open({
  cwd: z.string(),
  projectName: z.string().exactOptional(),
  agentId: z.string(),
  agentName: z.string(),
  runId: z.string(),
  label: z.string().exactOptional(),
  awaitingApproval: z.boolean(),
  cli: z.boolean(),
});
export type ActiveTaskEntry = z.output<typeof ActiveTaskEntry>;

export const ProjectFeature = open({ id: Uuid, title: plainText(1000) });
export type ProjectFeature = z.output<typeof ProjectFeature>;
