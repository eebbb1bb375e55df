/** What the user picked by hand for an agent's next tasks, in place of the agent's own model. */
import type { CliSelection, LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';

export interface PickedModel {
  /** What the agent ran on when it was picked. */
  runtime?: string | undefined;
  /** Of a model agent. */
  model?: SavedModelRef | undefined;
  /** Of a CLI agent. */
  cli?: CliSelection | undefined;
}

/** A coding CLI, or a model connection. */
function runtimeOf(agent: LocalAgentDefinition | undefined): string | undefined {
  return agent?.execution?.provider ?? agent?.defaultModel?.endpointId;
}

/** Whoever goes back to the agent's own model has picked nothing, and follows the agent again. */
export function pickOf(agent: LocalAgentDefinition | undefined, { model, cli }: PickedModel): PickedModel {
  const { defaultModel, execution } = agent ?? {};
  const isOwn = model
    ? model.endpointId === defaultModel?.endpointId && model.model === defaultModel.model
    : cli?.model === execution?.model && cli?.effort === execution?.effort;
  return isOwn ? {} : { runtime: runtimeOf(agent), model, cli };
}

/**
 * Nothing once the agent runs on something else, as no runtime may be asked for another's model. Earlier versions did not
 * note a connection, and stored the agent's own model as if it had been picked: theirs count for nothing either.
 */
export function pickFor(agent: LocalAgentDefinition | undefined, picked: PickedModel): PickedModel {
  return picked.runtime && picked.runtime === runtimeOf(agent) ? picked : {};
}
