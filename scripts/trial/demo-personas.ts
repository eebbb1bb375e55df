/** No built-in persona talks, delegates or has a check, so the trial's account gets three of its own. */
import type { PersonaDefinition } from '@tarrowind/shared/contracts/workflows/steps/personas.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';

/**
 * Spread first into each persona, so that a field written after it wins: the careful developer's
 * one check replaces the empty list here.
 */
const common = {
  revision: 1,
  skills: [],
  skill_bindings: [],
  checks: [],
  evidence: 'Say what you did, and what you could not verify.',
  cadence: { debounce_seconds: 0, followup_seconds: 0, max_attempts: 1 },
};

/**
 * The capabilities make the difference: the first two have `agent_chat`, only the team lead adds
 * `agent_delegation`, and the careful developer has neither but brings a check.
 */
const PERSONAS: PersonaDefinition[] = [
  {
    ...common,
    id: 'pair-programmer',
    name: 'Pair programmer (talks)',
    instructions: 'Do the task, and ask the person when a choice is theirs.',
    capabilities: ['reasoning', 'vextal_read', 'agent_chat'],
  },
  {
    ...common,
    id: 'team-lead',
    name: 'Team lead (talks and delegates)',
    instructions: 'Split the task, hand its parts to other roles, and sum up what they return.',
    capabilities: ['reasoning', 'vextal_read', 'agent_chat', 'agent_delegation'],
  },
  {
    ...common,
    id: 'careful-developer',
    name: 'Careful developer (has a check)',
    instructions: 'Do the task without changing the tests.',
    checks: ['The tests pass'],
    capabilities: ['reasoning', 'vextal_read'],
  },
];

/**
 * Each record's `id` is taken from its definition, so the two cannot drift apart when a persona is
 * renamed.
 */
export async function addDemoPersonas(standIn: StandInControl): Promise<void> {
  await standIn.seedMany(
    'personas',
    PERSONAS.map((definition) => ({ id: definition.id, definition })),
  );
}
