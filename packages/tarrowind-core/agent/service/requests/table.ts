/** The requests of the agent panels with their replies. Each is declared here alone; `request-names.ts` holds its name. */
import { isAbsolute } from 'node:path';
import { filterCreditEndpoints, filterCreditUsage } from '@tarrowind/shared/agent/credit-views.ts';
import type { Exchange, Sent } from '@tarrowind/shared/agent/exchange.ts';
import { optional, plainText, StrictUuid, TaskText } from '@tarrowind/shared/agent/fields.ts';
import {
  ActiveTaskEntry,
  CliModel,
  CliRuntimes,
  CliSelection,
  LocalAgentDefinition,
  LocalAgentList,
  ProjectFeature,
  TaskHistoryPage,
} from '@tarrowind/shared/agent/views/agents.ts';
import { LocalViewState, SavedView } from '@tarrowind/shared/agent/views/drafts.ts';
import {
  type EndpointDraft,
  type EndpointHealth,
  type ListedEndpoint,
  type ModelEndpoint,
  type ModelPreference,
  ProviderKeyStatus,
  SavedModelRef,
} from '@tarrowind/shared/agent/views/models.ts';
import { AgentReadiness, type AgentWorkspace } from '@tarrowind/shared/agent/views/readiness.ts';
import type { RunStatus, SavedFileCheck } from '@tarrowind/shared/agent/views/run-status.ts';
import { closed, int, list, open, passing, Sha256Hex, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { CliProvider } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { z } from 'zod';
import type { agentRequests } from './request-names.ts';

/** The refusal of what is not as declared here. It names no member and no value: it is written to the log. */
export const INVALID = 'Invalid local agent metadata';

const True = z.literal(true);
const Nothing = closed({}).optional();

const Folder = plainText(4096).refine(isAbsolute);
const InFolder = closed({ cwd: Folder });
export const anyFolder = { cwd: z.string() };
const OfCli = InFolder.extend({ provider: CliProvider });

const OfDraft = InFolder.extend({ agentId: optional(Uuid) });
const OfRun = closed({ runId: Uuid, cwd: optional(Folder) });
const Run = open({ runId: Uuid });

/** The service checks these itself, so they pass unread. */
const AnyInFolder = z.custom<{ cwd: string }>();
const AnyOfEndpoint = z.custom<{ cwd: string; endpointId: string }>();
const Endpoints = z.custom<{ endpoints: ListedEndpoint[] }>().transform(filterCreditEndpoints);

/** What the user is asked about. A line break in its name would let it pose as the dialog's own words. */
const Destination = passing({
  name: plainText(100),
  baseUrl: z.string(),
  privateNetwork: z.boolean(),
  localInference: optional(z.boolean()),
});
const fits = (record: z.ZodType) => (value: unknown) => record.safeParse(value).success;

/**
 * The service reads these too, since others send them as well: the control socket, paired devices and workflow roles.
 * It checks the folder itself when it opens it, so it reads them with `anyFolder`.
 */
export const agentTable = {
  available: { takes: Nothing, gives: open({ available: z.boolean() }) },
  readiness: { takes: InFolder, gives: AgentReadiness },
  projectCatalog: {
    takes: Nothing,
    gives: open({
      defaultAccountId: z.string().nullable(),
      accounts: list(open({ id: plainText(128), name: plainText(200) })),
      catalogError: z.custom<Sentence>().exactOptional(),
    }),
  },
  workspaces: { takes: Nothing, gives: z.custom<AgentWorkspace[]>() },
  selectedWorkspace: { takes: Nothing, gives: open({ root: Folder.nullable() }) },
  selectWorkspace: { takes: InFolder, gives: open({ saved: True }) },

  localFeatures: { takes: InFolder, gives: open({ features: list(ProjectFeature, 0, 100) }) },
  localAgents: { takes: InFolder, gives: LocalAgentList },
  saveLocalAgent: {
    takes: InFolder.extend({ agent: LocalAgentDefinition }),
    // Not saved means that the user declined the dialog.
    gives: z.discriminatedUnion('saved', [
      open({ saved: True, agent: LocalAgentDefinition.strip() }),
      open({ saved: z.literal(false) }),
    ]),
  },
  localModels: { takes: OfCli, gives: open({ models: list(CliModel, 0, 500) }) },
  localRuntimes: {
    takes: InFolder.extend({ recheck: optional(CliProvider) }),
    gives: open({ runtimes: CliRuntimes }),
  },
  signInLocalRuntime: { takes: OfCli, gives: open({ opened: z.boolean() }) },

  getLocalView: { takes: OfDraft, gives: SavedView },
  saveLocalView: {
    takes: OfDraft.extend({ state: LocalViewState, expectedRevision: int(0), expectedScopeKey: Sha256Hex }),
    gives: open({ saved: True, revision: int(1) }),
  },
  localHistory: {
    takes: InFolder.extend({ agentId: StrictUuid, beforeRunId: optional(StrictUuid), limit: optional(int(1, 50)) }),
    gives: TaskHistoryPage,
  },
  startLocalAgent: {
    takes: InFolder.extend({
      agentId: StrictUuid,
      task: TaskText.refine((task) => task.trim() !== ''),
      /** Becomes the run's id, so that the same request sent again starts nothing. */
      clientRequestId: StrictUuid,
      modelOverride: optional(SavedModelRef),
      cliOverride: optional(CliSelection),
      featureId: optional(StrictUuid),
      continueFromRunId: optional(StrictUuid),
    }),
    gives: Run,
  },
  resumeLocalAgent: { takes: InFolder.extend({ agentId: StrictUuid, runId: StrictUuid }), gives: Run },
  activeTasks: { takes: Nothing, gives: open({ tasks: list(ActiveTaskEntry) }) },
  status: {
    takes: z.custom<{ runId: string; cwd: string }>(),
    gives: z.custom<RunStatus>().transform(filterCreditUsage),
  },
  answerApproval: {
    takes: open({
      cwd: Folder,
      runId: StrictUuid,
      approvalId: StrictUuid,
      turnId: plainText(200),
      decision: z.enum(['allow', 'deny']),
    }),
    gives: open({ accepted: True }),
  },
  cancel: {
    takes: closed({ runId: Uuid }),
    gives: open({ cancelled: z.boolean(), state: optional(z.enum(['requested', 'stopped'])) }),
  },
  revealSavedFile: {
    takes: OfRun.extend({ name: z.string().regex(/^file-[0-9a-f]{16}$/) }),
    gives: open({ revealed: True }),
  },
  checkSavedFiles: { takes: OfRun, gives: z.custom<{ files: SavedFileCheck[] }>() },

  preferences: { takes: AnyInFolder, gives: z.custom<{ preferences: ModelPreference[] }>() },
  savePreference: {
    takes: z.custom<{ cwd: string; preference: ModelPreference }>(fits(passing(InFolder.shape))),
    gives: z.custom<{ saved: true }>(),
  },
  endpoints: { takes: AnyInFolder, gives: Endpoints },
  sync: { takes: AnyInFolder, gives: Endpoints },
  discover: {
    takes: AnyInFolder,
    gives: z.custom<{ endpoints: ModelEndpoint[] }>().transform(filterCreditEndpoints),
  },
  publish: { takes: AnyOfEndpoint, gives: z.custom<{ synced: true }>() },
  probe: { takes: AnyOfEndpoint, gives: z.custom<EndpointHealth>() },
  // This one and `setupKey` are closed, so that neither an intent nor a key can come from the page.
  approve: {
    takes: InFolder.extend({ endpoint: z.custom<EndpointDraft>(fits(Destination)) }),
    gives: open({ approved: z.boolean() }),
  },
  keyStatus: { takes: AnyOfEndpoint, gives: ProviderKeyStatus },
  /** Never carries a key: the shell asks for it in a prompt of its own. */
  setupKey: { takes: InFolder.extend({ endpointId: z.string() }), gives: ProviderKeyStatus },
} satisfies Record<keyof typeof agentRequests, Exchange>;
export type AgentTable = typeof agentTable;

export type LocalStartRequest = Sent<AgentTable['startLocalAgent']>;
export type ApprovalAnswer = Sent<AgentTable['answerApproval']>;
