/** The records that cross between the agent panels and the service. A request refuses a key that a reply drops. */
import { isAbsolute } from 'node:path';
import { CLI_SELECTION, CliSelection, parseOrRefuse, plainText } from '@tarrowind/shared/agent/fields.ts';
import { closed, int, list, open, text, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { CliProvider, effortHasModel, ReasoningEffort } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { z } from 'zod';

/** The failure names no member and no value: it is written to the log. */
export function checked<T>(record: z.ZodType<T>, value: unknown): T {
  return parseOrRefuse(record, value, 'Invalid local agent metadata');
}

/**
 * Takes a plain string schema, so length and pattern rules must be chained before this wrapper, as
 * StartRequest does for its task.
 */
export const withoutNul = (base: z.ZodString) => base.refine((value) => !value.includes('\0'));

/**
 * Absolute by the rules of the host platform: 'src/app' fails everywhere, while 'C:\app' passes on
 * Windows only.
 */
export const Folder = plainText(4096).refine(isAbsolute);
export const FolderRequest = closed({ cwd: Folder });
/**
 * The pattern admits no dot and no separator, so a name from the page cannot carry a path.
 * Upper-case hex digits fail too.
 */
export const SavedFileName = z.string().regex(/^file-[0-9a-f]{16}$/);

const modelMembers = { endpointId: Uuid, model: plainText(300) };
export const ModelSelection = closed(modelMembers);

const CliExecution = closed({ kind: z.literal('cli'), provider: CliProvider, ...CLI_SELECTION }).refine(effortHasModel);

/**
 * Shared by the agent as it is saved, returned and listed, so a change here alters all three.
 * Spreading these members does not carry a refinement along: each record has to add runsOneWay
 * itself.
 */
const agentMembers = {
  id: Uuid,
  name: plainText(80),
  defaultModel: ModelSelection.exactOptional(),
  execution: CliExecution.exactOptional(),
  cliTimeLimitMinutes: int(1, 10_080).exactOptional(),
  memoryMode: z.enum(['read', 'read-write']).exactOptional(),
  paused: z.boolean(),
  maxConcurrentRuns: int(1, 3),
};

/**
 * An agent runs either on a CLI or on a model, never on both or neither. With an execution, a
 * defaultModel is refused and a time limit is allowed. Without one, a defaultModel is required and
 * a limit of, say, 30 minutes is refused, since it applies to CLI runs only.
 */
function runsOneWay(agent: { defaultModel?: object; execution?: object; cliTimeLimitMinutes?: number }): boolean {
  if (agent.execution) return !agent.defaultModel;
  return agent.defaultModel !== undefined && agent.cliTimeLimitMinutes === undefined;
}

/**
 * The two differ only in how they treat unknown keys: the page may not send one, while the
 * service's reply may hold more than the panels use.
 */
export const AgentToSave = closed(agentMembers).refine(runsOneWay);
export const SavedAgent = open(agentMembers).refine(runsOneWay);

export const TaskSummary = open({
  runId: Uuid,
  awaitingApproval: z.boolean().exactOptional(),
  state: z.enum(['starting', 'running', 'completed', 'limited', 'aborted', 'needs_attention', 'error']),
  label: plainText(120).exactOptional(),
  createdAt: text(1, 32, z.iso.datetime()).exactOptional(),
  model: open({ ...modelMembers, reasoningEffort: ReasoningEffort.exactOptional() }).exactOptional(),
  execution: CliExecution.exactOptional(),
  continueFromRunId: Uuid.exactOptional(),
  conversationRootId: Uuid.exactOptional(),
  canContinue: z.boolean().exactOptional(),
});

const ListedAgent = open({
  ...agentMembers,
  availability: z.enum(['ready', 'paused', 'busy', 'needs_setup']),
  readinessMessage: plainText(500).exactOptional(),
  activeTasks: list(TaskSummary, 0, 8),
  recentTasks: list(TaskSummary, 0, 5),
}).refine(runsOneWay);

/**
 * One unsound agent or count fails the whole list: with limit 2 and active 3, listAgents throws. A
 * save of a CLI agent reads this list first, so it would fail as well.
 */
export const AgentList = open({
  agents: list(ListedAgent, 0, 32),
  deviceConcurrency: open({ limit: int(1, 8), active: int(0) }).refine(({ active, limit }) => active <= limit),
});

/**
 * Used in both directions, as the state that the page saves and as the state that it gets back, so
 * a stored view with an unknown key is refused on reading as well.
 */
export const ViewState = closed({
  selectedAgentId: Uuid.nullable().exactOptional(),
  selectedRunId: Uuid.nullable().exactOptional(),
  draft: withoutNul(text(0, 30_000)),
  draftMode: z.enum(['new', 'continue']),
  featureId: Uuid.exactOptional(),
  continueFromRunId: Uuid.exactOptional(),
  model: ModelSelection.exactOptional(),
  cli: CliSelection.exactOptional(),
});

export const Readiness = open({
  state: z.enum([
    'ready',
    'sign-in-required',
    'project-required',
    'account-mismatch',
    'project-unavailable',
    'project-conflict',
    'server-unavailable',
    'server-update-required',
    'private-mode',
    'unavailable',
  ]),
  message: plainText(500),
  context: open({
    currentAccountName: plainText(200),
    projectAccountName: plainText(200).exactOptional(),
    projectName: plainText(200).exactOptional(),
    capturePolicy: z.enum(['private', 'read_only']).exactOptional(),
    captureAccountNames: list(plainText(200), 1, 2).exactOptional(),
  }).exactOptional(),
});
