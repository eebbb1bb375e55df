/** How the runtime of an agent or a task is named, wherever it is. */

import type { CliExecution, TaskModel } from '@tarrowind/shared/agent/views/agents.ts';
import type { EndpointKind, ModelEndpoint, SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { rowOf } from '../../../windows/copy/row-of.ts';
import { creditFunded } from '../../task-answer/credit.ts';

export type ModelSource = 'api' | 'local';

type Connections = readonly ModelEndpoint[];

/**
 * A connection of one of these kinds counts as local even without `localInference`.
 */
const LOCAL_SERVERS: EndpointKind[] = ['lmstudio', 'ollama', 'mlx', 'openllm', 'vllm', 'llamacpp', 'exo'];

export function cliName(provider: CodingCliId): string {
  // A provider that has no name in the table still gets a readable one.
  return rowOf(codingAgentNames, provider) ?? 'Coding agent';
}

export function modelSource({ endpointId }: SavedModelRef, connections: Connections): ModelSource {
  const connection = connections.find(({ id }) => id === endpointId);
  // A connection that is not in the list counts as `api`, since nothing shows that it is local.
  return connection && (connection.localInference || LOCAL_SERVERS.includes(connection.kind)) ? 'local' : 'api';
}

export function modelLabel(model: TaskModel | undefined, connections: Connections): string {
  if (!model) return 'Model not configured';
  const connection = connections.find(({ id }) => id === model.endpointId);
  // Comes before the source is looked at: such a connection shows its name and the model only,
  // without a kind or a requested effort.
  if (creditFunded(connection)) return dotted(connection?.name, model.model);
  const kind = modelSource(model, connections) === 'local' ? 'Local model' : 'Direct API';
  // A known connection might read `Local model · Desk · large · requested effort: high`. One that
  // is not in the list gives `Model · Saved connection · large`.
  return dotted(
    connection ? kind : 'Model',
    connection?.name ?? 'Saved connection',
    model.model,
    model.reasoningEffort && `requested effort: ${model.reasoningEffort}`,
  );
}

export function cliLabel({ provider, model, effort }: Omit<CliExecution, 'kind'>): string {
  // An empty model reads as the provider default too, which `??` would let through as an empty
  // part.
  return dotted(`${cliName(provider)} CLI`, model || 'Provider default', effort);
}

export function runtimeLabel(
  { execution, defaultModel }: { execution?: CliExecution | undefined; defaultModel?: TaskModel | undefined },
  connections: Connections,
): string {
  // The CLI wins if both are given; with neither, the label says that no model is configured.
  return execution ? cliLabel(execution) : modelLabel(defaultModel, connections);
}

/** One line of those parts that there are. */
export function dotted(...parts: (string | false | undefined)[]): string {
  // Empty strings are dropped like missing parts, so no separator is left over: `dotted('a', '',
  // 'b')` gives `a · b`.
  return parts.filter(Boolean).join(' · ');
}
