import { randomUUID } from 'node:crypto';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import type { ModelTool, ToolContext } from '../../agent/run-loop/tool.ts';
import { AgentStore } from '../../agent/store/agent-store.ts';
import { memoryVault } from '../../agent/testing/memory-vault.ts';

export function temporaryStore(): AgentStore {
  return new AgentStore(temporaryFolder(), memoryVault(), 'tests');
}

/** Calls tools as a run does. Arguments that a tool does not take give `{ invalid }`, with what the model is told. */
export function callerOf(tools: readonly ModelTool[]) {
  return async <Result = Record<string, unknown>>(
    name: string,
    input: unknown = {},
    call: Partial<ToolContext> = {},
  ) => {
    const tool = tools.find((other) => other.name === name)!;
    const checked = tool.validate(input as Record<string, unknown>);
    if (!checked.success) return { invalid: checked.error } as Result;
    const context = { runId: 'run', operationId: randomUUID(), signal: new AbortController().signal, ...call };
    return (await tool.execute(checked.data, context)) as Result;
  };
}
