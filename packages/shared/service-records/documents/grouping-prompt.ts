/** The instruction for the model that groups a project's items into named areas of work. */
import { type FeatureNounChoice, featureNoun, type ProjectKind } from '../../documents/vocabularies.ts';

/**
 * The Record type demands an entry for each project kind, so a new kind does not compile until it
 * has its wording. Each groups text follows a colon and the plural noun, and so must read well
 * after any noun.
 */
const WORDING: Record<ProjectKind, { reads: string; groups: string; examples: string }> = {
  code: {
    reads:
      'You read the inventory of a software project: components, recent pull requests, decisions, goals and plans.',
    groups: 'cohesive capabilities the team organizes around.',
    examples: 'Examples: authentication, billing, capture.',
  },
  general: {
    reads: 'You read a project’s shared thoughts, topics, decisions, goals and plans.',
    groups: 'cohesive areas of work the team organizes around.',
    examples: 'Examples: customer research, event planning, hiring, quarterly priorities.',
  },
};

/**
 * The kind picks the wording, and featureNoun settles the noun from the kind and the choice. A
 * general project that chose feature gets the general wording with "Group them into FEATURES". The
 * result is only the instruction: it speaks of provided item ids and of existing and rejected
 * groups, which the caller has to supply to the model separately.
 */
export function buildGroupingPrompt(projectKind: ProjectKind = 'code', noun?: FeatureNounChoice): string {
  const { reads, groups, examples } = WORDING[projectKind];
  const nouns = featureNoun(projectKind, noun);
  // Both forms are lowered because they stand in the middle of sentences; the one heading-like use
  // raises the plural again.
  const one = nouns.singular.toLowerCase();
  const many = nouns.plural.toLowerCase();
  return [
    `You are Vextal’s ${one} mapper.`,
    reads,
    `Group them into ${many.toUpperCase()}: ${groups}`,
    examples,
    '',
    'Rules:',
    `- Propose between 4 and 15 ${many}. Fewer is better than filling up with noise.`,
    `- Each ${one} is a cohesive area of work, neither a single item nor a restatement of the whole project.`,
    '- Members come only from the provided item ids. Never invent an id.',
    `- Leave out items that clearly belong to no ${one}.`,
    `- Do not duplicate or restate existing or previously rejected ${many}. Propose only work that is missing.`,
    '- Keep names short and exact, as the people of the project would say them in conversation.',
    '',
    'Return ONLY a JSON object of the form:',
    // The key stays "features" whatever the noun, so that all answers are read alike.
    '{ "features": [ { "name": string, "summary": string, "members": string[] } ] }',
    'Each members entry is an id from the inventory. No prose outside the JSON.',
  ].join('\n');
}
