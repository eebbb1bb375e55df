/*
 * Builds step executions for tests without running an agent; the accounting is worked out from no
 * invocations against the budget exported here.
 */
import { randomUUID } from 'node:crypto';
import type { PersonaDefinition } from '@tarrowind/shared/contracts/workflows/steps/personas.ts';
import { executionAccounting } from '../accounting.ts';
import type { StepExecution } from '../execution.ts';

export const budget = { maxTurns: 2, maxTokens: 100, maxCostUsd: 1 };

export const persona: PersonaDefinition = {
  id: 'developer',
  revision: 1,
  name: 'Developer',
  instructions: '',
  skills: [],
  skill_bindings: [],
  checks: [],
  evidence: '',
  capabilities: [],
  cadence: { debounce_seconds: 0, followup_seconds: 0, max_attempts: 1 },
};

/** A completed run, with only the members of its status that a result is made from. */
export function executionOf(text: string, toolCalls = 0): StepExecution {
  // The text stands both at the top and in the single result, and the id prefixes each
  // operationId: with toolCalls 2 these end in :tool:0 and :tool:1. The cast is needed because the
  // other members are absent, so code that reads one gets undefined.
  const value = { id: randomUUID(), state: 'completed', text, results: [{ status: 'completed', text }] };
  return {
    status: 'completed',
    value: value as unknown as StepExecution['value'],
    evidence: Array.from({ length: toolCalls }, (_, call) => ({
      id: randomUUID(),
      kind: 'tool',
      value: { operationId: `${value.id}:tool:${call}`, output: 'what the tool read' },
    })),
    invocationIds: [],
    accounting: executionAccounting([], budget, 'guided-cli'),
  };
}
