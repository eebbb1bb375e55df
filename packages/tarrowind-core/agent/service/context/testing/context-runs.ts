import { randomUUID } from 'node:crypto';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import type { FolderIdentity } from '../../../../engine/identity/folder-identity.ts';
import { identityRequests } from '../../../../engine/identity/identity-requests.ts';
import { demoScope } from '../../../run-context/testing/demo-scope.ts';
import { memoryVault } from '../../../testing/memory-vault.ts';
import { openGround } from '../../access/ground.ts';
import { LiveAuthority } from '../../access/live-authority.ts';
import { RunRecords } from '../../records/run-records.ts';
import { TaskApprovals } from '../../records/task-approvals.ts';
import { TaskSummaries } from '../../records/task-summaries.ts';
import { type NativeRun, type NativeRunRequest, newAttempt, ownerOf } from '../../run/run.ts';
import { createRunContext } from '../create-run-context.ts';

type RunKind = 'local agent' | 'CLI agent' | 'ad hoc';

/** Runs in a project of the stand-in service, with nothing that executes them: the test plays the model. */
export async function contextRuns() {
  const { scope, ...service } = await demoScope();
  const { accountId, projectId, api } = scope;
  const { access_token } = await service.standIn.grant();
  const identity: FolderIdentity = {
    accountId,
    projectId,
    api,
    loginAccountId: accountId,
    subject: service.standIn.demo.subject,
    captureMode: 'normal',
    capturePolicyScopes: [],
    context: { projectName: 'Kiosk', projectAccountName: 'Robin' } as FolderIdentity['context'],
    authorizeLiveStop: async () => true,
    assertDeviceSession: async () => {},
    workflowClient: (getCredential) => ({ baseUrl: buildSettings.apiBaseUrl, accountId, getCredential }),
    request: identityRequests({ baseUrl: buildSettings.apiBaseUrl, accountId, checkedToken: async () => access_token }),
  };
  const log = recordingLogger();
  const ground = openGround({
    log,
    directory: temporaryFolder(),
    vault: memoryVault(),
    identity: async () => identity,
  });
  const authority = new LiveAuthority(ground, 0);
  const records = new RunRecords(ground, authority, new TaskSummaries(ground));
  const context = createRunContext(log, records, authority);
  const approvals = new TaskApprovals(records, authority);
  const folder = await ground.folders.open(temporaryFolder());
  const { cwd, store } = folder;

  const defaultModel = { endpointId: randomUUID(), model: 'any' };
  // Holds no memory mode. The mode is added only to the saved copy, so code that reads it from the
  // run's own definition would find none.
  const definition = { id: randomUUID(), name: 'Ada', defaultModel, paused: false, maxConcurrentRuns: 1 };
  // Replaces the whole list of saved agents in this folder with the one agent, under the same id
  // that the run refers to.
  const setMemoryMode = (memoryMode: string) => store.write(folder.scope, [{ ...definition, memoryMode }]);
  // Has to be awaited before a run starts, or the agent would not yet be saved when its permission
  // is looked up.
  await setMemoryMode('read-write');
  const localAgent = {
    definition,
    scope: folder.scope,
    startHash: '',
    createdAt: '',
    displayContext: identity.context,
  };

  // An ad hoc run gets no local agent, and a CLI agent gets both the agent and the CLI record.
  // Where a condition is false, spreading it adds no field. `changes` comes last in the request
  // and so wins over the defaults, for example another task text.
  const newRun = (kind: RunKind = 'local agent', changes: Partial<NativeRunRequest> = {}): NativeRun => ({
    ...ownerOf(identity),
    ...(kind !== 'ad hoc' && { localAgent }),
    ...(kind === 'CLI agent' && {
      cli: { provider: 'codex', workspaceRoot: cwd, launchAttempted: false, dispatched: false },
    }),
    cwd,
    store,
    snapshot: { id: randomUUID(), state: 'starting', text: '', results: [] },
    request: {
      cwd,
      task: 'Fix the login',
      models: [],
      budget: { maxTurns: 9, maxTokens: 9000, maxCostUsd: 1 },
      allowMemoryWrites: true,
      ...changes,
    },
    childIds: [],
    destinations: [],
    artifacts: [],
    attempt: newAttempt(),
  });

  /** A run whose context is frozen, and a way to call its tools. */
  const startRun = async (...order: Parameters<typeof newRun>) => {
    // A fresh run with its own id and attempt, so stopping one run leaves the others alone.
    const run = newRun(...order);
    const admitted: string[] = [];
    // The context is frozen before the tools are made from it. The callback notes the operation
    // ids that were admitted, in order, for tests to inspect.
    const tools = context.tools(run, await context.freeze(run), async (operationId) => admitted.push(operationId));
    const call = async (name: string, input: Record<string, unknown>, operationId: string = randomUUID()) => {
      const tool = tools.find((offered) => offered.name === name)!;
      const checked = tool.validate(input);
      // Invalid input gives the validation text as the result and does not throw, so a test has to
      // look at the value returned.
      if (!checked.success) return checked.error;
      // The tool gets the attempt's own signal, so aborting the run reaches calls that are under
      // way.
      return tool.execute(checked.data, { runId: run.snapshot.id, operationId, signal: run.attempt.controller.signal });
    };
    // The state is set first because `finishMemories` reads it to decide whether the notes are
    // saved or abandoned.
    const end = (state: NativeRun['snapshot']['state']) => {
      run.snapshot.state = state;
      return context.finishMemories(run);
    };
    return { run, tools, admitted, call, end };
  };
  return { ...service, identity, context, approvals, cwd, store, newRun, startRun, setMemoryMode };
}
