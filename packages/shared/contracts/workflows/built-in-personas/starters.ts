/** The plainest personas: one sentence each. */
import { builtInPersona } from './guidance.ts';

/**
 * The `qa-reviewer` id occurs again in role-starters.ts with revision 2, so a lookup by id alone
 * would be ambiguous across the two lists.
 */
const STARTERS = [
  {
    id: 'researcher',
    name: 'Researcher',
    instructions: 'Research the question in primary sources and report what they support.',
  },
  {
    id: 'qa-reviewer',
    name: 'QA reviewer',
    instructions: 'Test the work against its acceptance criteria and report each defect.',
  },
  {
    id: 'documentation-reviewer',
    name: 'Documentation reviewer',
    instructions: 'Compare the documentation with the product and report what is out of date.',
  },
  {
    id: 'developer',
    name: 'Developer',
    instructions: 'Implement the requested change, test it and report what you changed.',
  },
];

const evidence =
  'Return your findings with citations, the checks you completed and the questions that remain unresolved.';

/**
 * `revision` and `evidence` follow the spread, so an entry cannot set its own. Parsing happens on
 * import.
 */
export const starterPersonas = STARTERS.map((starter) => builtInPersona({ ...starter, revision: 1, evidence }));
