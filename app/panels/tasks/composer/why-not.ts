/** Whether a task can be started, and what the line under the composer says about it. */
import type { ListedAgent, LocalAgentList } from '@tarrowind/shared/agent/views/agents.ts';
import type { TaskState } from '../workspace/run-states.ts';

export interface ComposerFacts {
  /** Why the folder is not ready; null when it is. */
  notReady: string | null;
  agent: ListedAgent | undefined;
  /** Of a model agent's next task. */
  model: 'none-saved' | 'none-chosen' | 'without-tools' | 'usable';
  hydrating: boolean;
  /** A task of this agent is being started or resumed. */
  submitting: boolean;
  /** How many unfinished tasks of this agent the window holds. The roster may lag behind it. */
  liveHere: number;
  capacity: LocalAgentList['deviceConcurrency'];
  selected: { id: string; state: TaskState; startRefused: boolean; canContinue: boolean } | undefined;
  continueFromRunId: string | null;
}

export interface ComposerRule {
  status: string;
  /** The status is a reason against starting. */
  hindered: boolean;
  canType: boolean;
  canStart: boolean;
}

export function composerRule(facts: ComposerFacts): ComposerRule {
  const { hydrating, selected, continueFromRunId } = facts;
  const closed = whyNoTyping(facts);
  const hindrance = closed ?? whyNoStart(facts);
  const lostItsConversation =
    continueFromRunId !== null && !(selected?.id === continueFromRunId && selected.canContinue);
  return {
    status: hindrance ?? whatStartDoes(facts),
    hindered: hindrance !== null,
    canType: closed === null && !hydrating,
    canStart: hindrance === null && !hydrating && !lostItsConversation,
  };
}

function whyNoTyping({ notReady, agent, model }: ComposerFacts): string | null {
  if (notReady !== null) return notReady;
  if (!agent) return 'Choose an agent to start a task.';
  if (agent.paused) return 'Paused for new tasks. Current tasks can finish.';
  if (agent.execution && agent.availability === 'needs_setup') {
    return agent.readinessMessage || 'Set up this coding agent CLI, then refresh.';
  }
  return !agent.execution && model === 'none-saved' ? 'Choose a model to start.' : null;
}

function whyNoStart({ agent, model, submitting, selected, liveHere, capacity }: ComposerFacts): string | null {
  if (!agent?.execution && model === 'none-chosen') return 'Choose a model for this task.';
  if (!agent?.execution && model === 'without-tools') {
    return 'This model does not support tool calls, which Vextal Agent tasks need. Choose another model, or open Models and use Check connection if the model server changed.';
  }
  if (submitting) return 'Starting your task…';
  if (selected?.state === 'uncertain') {
    return selected.startRefused
      ? 'Not started: a folder or task slot is in use. Retry this same task or choose New task.'
      : 'Start unconfirmed. Retry this same task or choose New task.';
  }
  if (agent && Math.max(agent.activeTasks.length, liveHere) >= agent.maxConcurrentRuns) {
    return 'This agent is working. Wait for a task to finish.';
  }
  return capacity.active >= capacity.limit ? 'This computer is at its task limit.' : null;
}

function whatStartDoes({ continueFromRunId, selected }: ComposerFacts): string {
  if (continueFromRunId === null) return 'Starts a new task with fresh project context.';
  if (selected?.state === 'limited') {
    return 'Continues the partial answer with fresh context and new task limits. Earlier work is not repeated.';
  }
  return `Continues the selected ${selected?.state === 'completed' ? 'completed ' : ''}conversation.`;
}
