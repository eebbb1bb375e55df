/** Where a task runs, for whom and with what, in one line. */
import type { CliExecution, TaskModel } from '@tarrowind/shared/agent/views/agents.ts';
import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import type { ReadinessContext } from '@tarrowind/shared/agent/views/readiness.ts';
import type { LocalTaskView } from '@tarrowind/shared/agent/views/run-status.ts';
import { captureModeOf } from '../../models/folder/project-context.ts';
import { cliName, dotted, modelLabel } from '../workspace/runtime-labels.ts';

export interface ContextFacts {
  /** How this computer is called until a task's record names it. */
  device: string;
  root: string;
  folder: ReadinessContext | undefined;
  connections: readonly ModelEndpoint[];
  agentName: string | undefined;
  /** What the window knows of the runtime: of the selected task, or of the next one. */
  runtime: { execution?: CliExecution | undefined; model?: TaskModel | undefined };
  /** Null while no task is selected; its record is absent until it has been read. */
  task: { record: LocalTaskView | undefined } | null;
}

/** A task is described as it was started, whatever has changed since. */
export function contextLabel({ device, root, folder, connections, agentName, runtime, task }: ContextFacts): string {
  const record = task?.record;
  const project = task ? record : folder;
  const execution = record?.execution ?? runtime.execution;
  const model = record?.model ?? runtime.model;
  const otherLogin = !task && folder && folder.currentAccountName !== folder.projectAccountName;
  return dotted(
    record?.executionDevice || device,
    project?.projectAccountName,
    project?.projectName || record?.cwd || root,
    otherLogin && `Default login: ${folder.currentAccountName}`,
    record?.agentName || agentName || 'Agent',
    execution ? `${cliName(execution.provider)} CLI` : model && modelLabel(model, connections),
    captureModeOf(folder),
  );
}
