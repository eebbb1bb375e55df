/** What all built-in personas have in common. */
import { PersonaDefinition } from '../steps/personas.ts';

type Guidance = Pick<PersonaDefinition, 'id' | 'revision' | 'name' | 'instructions' | 'evidence'> & {
  checks?: string[];
};

export function builtInPersona(guidance: Guidance): PersonaDefinition {
  return PersonaDefinition.parse({
    skills: [],
    checks: [],
    capabilities: ['reasoning'],
    cadence: { debounce_seconds: 30, followup_seconds: 0, max_attempts: 2 },
    ...guidance,
  });
}

export function paragraphs(...blocks: string[]): string {
  return blocks.join('\n\n');
}

export function bulleted(heading: string, items: string[]): string {
  return [heading, ...items.map((item) => `- ${item}`)].join('\n');
}

/** What only a person can judge is guidance. As a required check it could never pass, for no command answers it. */
export function humanReviewCriteria(criteria: string[]): string {
  return bulleted('Human review criteria:', criteria);
}
