/** The tools of a task's model. Their order enters the journal's digests. */
import { isRecord } from '@tarrowind/shared/json.ts';
import { CodingActionTool } from '../../../coding/coding-action.ts';
import { snapshotWorktree } from '../../../coding/worktree-changes.ts';
import { worktreesFolder } from '../../../coding/worktrees-folder.ts';
import { DELEGATION_TOOL } from '../../../run-loop/delegated-checkpoint.ts';
import type { ModelTool } from '../../../run-loop/tool.ts';
import { OperationJournal } from '../../../store/operation-journal.ts';
import { recordSavedFiles } from '../../records/saved-files.ts';
import type { ModelRun } from './model-run.ts';
import { parkingObservations } from './observe-child.ts';

const KEPT_COMMANDS = 10;

/**
 * `write_memory` stays unwrapped because `services.context.tools` is handed `begin` for it;
 * wrapping it as a reading tool would enter its operation id a second time.
 */
export function toolsOf(model: ModelRun): ModelTool[] {
  const { run, frozen, services } = model;
  const memoryTools = services.context.tools(run, frozen, (operationId) => begin(model, operationId));
  return [
    ...memoryTools.map((tool) => (tool.name === 'write_memory' ? tool : readingTool(model, tool))),
    ...(run.attempt.workflowTools ?? []).map((tool) =>
      workflowTool(model, tool.name === DELEGATION_TOOL ? parkingObservations(model, tool) : tool),
    ),
    ...(run.localAgent && process.platform !== 'win32' ? [codingTool(model)] : []),
  ];
}

/**
 * Callers await this before they act, so a rejection from either step keeps the effect from
 * happening.
 */
function begin(model: ModelRun, operationId: string): Promise<void> {
  return model.beforehand(operationId, () => model.beforeEffect(operationId));
}

/** It has no effect at all. */
function readingTool(model: ModelRun, tool: ModelTool): ModelTool {
  return {
    ...tool,
    // The tool runs inside `beforehand` and skips `beforeEffect`, which is for operations that
    // change something.
    execute: (data, call) => model.beforehand(call.operationId, async () => tool.execute(data, call)),
  };
}

function workflowTool(model: ModelRun, tool: ModelTool): ModelTool {
  // Looking for pending work takes time, so the run is checked on both sides: a list that was
  // fetched while things changed is not returned.
  const pendingWork = async () => {
    await model.current();
    const pending = (await tool.pendingWork?.()) ?? [];
    await model.current();
    return pending;
  };
  return {
    ...tool,
    ...(tool.pendingWork && { pendingWork }),
    // The operation is entered first and the run checked last, right before the tool acts.
    async execute(data, call) {
      await begin(model, call.operationId);
      await model.current();
      return tool.execute(data, call);
    },
  };
}

function codingTool(model: ModelRun): CodingActionTool['tool'] {
  const { run, route } = model;
  const { snapshot } = run;
  const { signal } = run.attempt.controller;
  const journal = new OperationJournal(run.store, route.modelRunId);
  const { ground, records, taskApprovals, commandRuntime } = model.services;
  const { tool } = new CodingActionTool({
    repository: run.cwd,
    parentDirectory: worktreesFolder(ground.directory),
    runId: route.modelRunId,
    previous: run.localAgent?.conversation?.codingWorkspace,
    store: run.store,
    commandRuntime,
    current: () => model.current(),
    approve(request) {
      // A call that outlived its execution must not unsay what the next one has begun.
      signal.throwIfAborted();
      return journal.awaitApproval(request.operationId, () => taskApprovals.approveCoding(run, request));
    },
    beforeEffect: (operationId) => model.beforeEffect(operationId),
    commandResult(result) {
      // A result that comes again for the same operation replaces the earlier one and moves to the
      // end. With ten others kept, an eleventh pushes out the oldest.
      const others = (snapshot.codingCommands ?? []).filter(({ operationId }) => operationId !== result.operationId);
      snapshot.codingCommands = [...others, result].slice(-KEPT_COMMANDS);
      return records.save(run);
    },
    workspace(record) {
      snapshot.codingWorkspace = record;
      return records.save(run);
    },
  });

  return {
    ...tool,
    async execute(data, call) {
      await begin(model, call.operationId);
      // A command does not say which files it changes, so the folder is compared with a snapshot
      // that must be taken before it runs. Without a recorded folder there is nothing to compare.
      const root = data.action === 'command' ? snapshot.codingWorkspace?.root : undefined;
      const changedFiles = root ? await snapshotWorktree(root) : undefined;
      const result = await tool.execute(data, call);
      if (changedFiles) await recordSavedFiles(records, run, (await changedFiles()) ?? [], 'command');
      // An edit names its file itself. It is recorded only if the result carries a hash; any other
      // result goes back to the model without a record of a saved file.
      if (data.action === 'edit' && isRecord(result) && typeof result.sha256 === 'string') {
        await recordSavedFiles(records, run, [String(result.path)], 'edit', result.sha256);
      }
      return result;
    },
  };
}
