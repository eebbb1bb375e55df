import type { PersonaDefinition } from '../steps/personas.ts';
import { deliveryPersonaRevisions } from './delivery.ts';
import { designPersonas } from './design.ts';
import { roleStarterPersonas } from './role-starters.ts';
import { starterPersonas } from './starters.ts';

const allRevisions = [...starterPersonas, ...roleStarterPersonas, ...deliveryPersonaRevisions, ...designPersonas(2)];

// In a map, a later revision takes the place of the first.
const latest = new Map(allRevisions.map((persona) => [persona.id, persona]));

/** The personas that every project has, each at its latest revision. They are copies, which a reader may change. */
export const builtInPersonas: PersonaDefinition[] = structuredClone([...latest.values()]);
