/** The personas that carry a feature from research to a working build, in all their revisions. */
import type { PersonaDefinition } from '../steps/personas.ts';
import { builtInPersona, humanReviewCriteria, paragraphs } from './guidance.ts';

/**
 * One role is the source of two or three persona revisions, so a change to a member reaches each
 * revision that uses it, the older ones included.
 */
interface DeliveryRole {
  /**
   * Shared by all revisions of the role. The catalogue keys its map by it, which is how a later
   * revision replaces an earlier one.
   */
  id: string;
  name: string;
  /**
   * The whole instructions of revision 1, and the opening of the later ones.
   */
  purpose: string;
  /**
   * Passed as checks in revision 1 alone. From revision 2 on they are part of the instructions, as
   * criteria for human review.
   */
  criteria: string[];
  /**
   * Handed on unchanged to each revision, apart from the instructions.
   */
  evidence: string;
  /** What the role does in a project flow, where that differs. */
  inProjectFlows?: string;
}

/**
 * The order here carries through to the catalogue. The four roles yield ten revisions: two each
 * for the product researcher and the backend engineer, three each for the UX designer and the
 * frontend engineer, which have text for project flows.
 */
const ROLES: DeliveryRole[] = [
  {
    id: 'product-researcher',
    name: 'Product researcher',
    purpose:
      'Find out who has the problem, how they solve it today and what a better outcome would be. Read the project’s memory, feedback and earlier decisions before outside sources. Keep observed facts apart from assumptions, and give the source and date of each fact. End with a brief that states scope, non-goals and testable acceptance criteria.',
    criteria: [
      'Every finding cites a source or is marked as an assumption.',
      'The brief states the user, the problem and the non-goals.',
      'Each acceptance criterion can be observed and tested.',
    ],
    evidence:
      'Return the brief, the sources behind each finding, the acceptance criteria and the assumptions that still need testing.',
  },
  {
    id: 'ux-designer',
    name: 'UX designer',
    purpose:
      'Design the flow that meets the approved brief, using the project’s design system before inventing anything. Show how a user enters, completes and leaves the task, with its loading, empty, error and approval states. Write the real interface text, and cover keyboard use, focus order, contrast and small screens. Explain the trade-off behind each choice that matters.',
    criteria: [
      'The design covers every acceptance criterion of the brief.',
      'Loading, empty, error and approval states are all shown.',
      'Keyboard use, focus order and contrast are accounted for.',
    ],
    evidence:
      'Return the saved designs, the states they cover, how they meet each acceptance criterion and the decisions left to a person.',
    inProjectFlows:
      'In a project flow, save at least two different versions of the design, differing in layout or interaction and not in styling alone. Return the exact reference of each saved version in both `artifacts` and `design_alternatives`. Also save a versioned project record that maps every alternative to the acceptance criteria it meets or misses, with the trade-offs that it makes. A person selects the version to use, so do not present any of them as chosen. If you cannot save an artifact, report that as a gap and never invent a reference for it.',
  },
  {
    id: 'frontend-engineer',
    name: 'Frontend engineer',
    purpose:
      'Build the approved design with the project’s existing components, tokens and conventions. Connect it to real data and handle its loading, empty, error and permission states. Keep it usable by keyboard, with a screen reader and on small screens. Add tests for the behaviour you change, run them, and say where the result departs from the design and why.',
    criteria: [
      'The interface matches the approved design in every state.',
      'It works by keyboard, with a screen reader and on small screens.',
      'The changed behaviour is covered by tests that were run.',
    ],
    evidence:
      'Return the changed files, the tests you ran with their results, captures of each state and any departures from the design.',
    inProjectFlows:
      'In a project flow, `human_design_selections` carries the exact artifact versions that a person selected. Implement those versions, even when newer ones exist, and name each of them in your final report. Alternatives that were not chosen are context for comparison only: take nothing from them. If a selection that the task needs is missing, report it as a gap and do not choose a design by your own judgment.',
  },
  {
    id: 'backend-data-engineer',
    name: 'Backend & data engineer',
    purpose:
      'Build the services and data changes that the approved brief needs, within the project’s existing architecture. Validate input and enforce authorization on the server. Keep interfaces compatible, make retries safe, and give every migration a way back that loses no data. Test the failure paths as well as the main one, and never touch production data without explicit approval.',
    criteria: [
      'Input is validated and access is enforced on the server.',
      'Migrations keep existing data and have a stated way back.',
      'Main and failure paths are covered by tests that were run.',
    ],
    evidence:
      'Return the changed interfaces and schemas, the migration and rollback steps, the test results and the risks that remain.',
  },
];

/**
 * Must stay above `deliveryPersonaRevisions`: that constant calls `revisionsOf` while the module
 * loads, and reading this one before it is initialized would throw. The text ends revision 2, but
 * in revision 3 the paragraph on project flows comes after it.
 */
const CLOSING =
  'Report your evidence and any unresolved criteria for human review. Finishing a task does not record human acceptance. Add project-specific executable checks separately, once their commands can be reviewed.';

/** Role by role, the oldest revision first. */
export const deliveryPersonaRevisions = ROLES.flatMap(revisionsOf);

/**
 * Takes purpose, criteria and inProjectFlows out of the role, so that `...role` spreads just the
 * id, name and evidence into each persona. As a function declaration it is hoisted, which lets the
 * constant above call it.
 */
function revisionsOf({ purpose, criteria, inProjectFlows, ...role }: DeliveryRole): PersonaDefinition[] {
  // Built once and used by revisions 2 and 3, so that the later text begins with exactly the
  // earlier one. The catalogue's test depends on that.
  const reviewed = paragraphs(purpose, humanReviewCriteria(criteria), CLOSING);
  // Revision 2 passes no checks, because a person has to judge these criteria; the catalogue's
  // test expects its personas to have none.
  const revisions = [
    builtInPersona({ ...role, revision: 1, instructions: purpose, checks: criteria }),
    builtInPersona({ ...role, revision: 2, instructions: reviewed }),
  ];
  // An empty text counts as none, and the role then stops at revision 2.
  if (!inProjectFlows) return revisions;
  // Adds to the reviewed text without rewording it, so whoever moves from revision 2 to 3 loses no
  // instruction.
  return [...revisions, builtInPersona({ ...role, revision: 3, instructions: paragraphs(reviewed, inProjectFlows) })];
}
