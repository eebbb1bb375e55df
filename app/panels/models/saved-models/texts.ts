/** How a saved model is named and described. `connection` is the listed one that it belongs to, if any. */
import type { ModelEndpoint, ModelPreference } from '@tarrowind/shared/agent/views/models.ts';
import { creditFunded } from '../../task-answer/credit.ts';

export function savedModelLabel({ model }: ModelPreference, connection: ModelEndpoint | undefined): string {
  return `${connection?.name ?? 'Model'} · ${model.model}`;
}

export function savedModelDetail(saved: ModelPreference, connection: ModelEndpoint | undefined): string {
  const { budget, model } = saved;
  const paid = creditFunded(connection)
    ? `Paid with Vextal credits · $${budget.maxCostUsd.toFixed(2)} cost limit per task`
    : 'Approved model connection';
  return [
    saved.localOnly ? 'Local inference only' : paid,
    `${budget.maxTokens.toLocaleString()} tokens per task`,
    `${model.maxOutputTokens.toLocaleString()} output tokens per turn`,
    `${budget.maxTurns} turns`,
    ...(model.reasoningEffort ? [`requested effort: ${model.reasoningEffort}`] : []),
  ].join(' · ');
}

/** Where a task with this model goes, and what it may cost. */
export function routeNote({ localOnly, budget }: ModelPreference, connection: ModelEndpoint | undefined): string {
  const paid = creditFunded(connection) ? 'Paid with Vextal credits' : 'Using your approved model connection';
  return `${localOnly ? 'Local inference only' : paid} · $${budget.maxCostUsd.toFixed(2)} per-task limit`;
}

/** Stands for a saved model in a list or chooser. Its position would not do: the list changes under an open chooser. */
export function savedModelKey({ endpointId, model }: ModelPreference): string {
  return `${endpointId} ${model.model}`;
}
