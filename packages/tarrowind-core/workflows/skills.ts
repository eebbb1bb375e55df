/*
 * Decides whether the skill texts stored with a role are the ones its persona binds, looking only
 * at the two lists it is given.
 */
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import type { PersonaDefinition } from '@tarrowind/shared/contracts/workflows/steps/personas.ts';
import type { SkillSnapshot } from './role-approval.ts';

const MAX_SKILLS = 8;
const MAX_SKILL_LENGTH = 16_000;

/** Whether there is exactly one snapshot of each skill that the persona binds, at the bound version. */
export function coverSkills(snapshots: readonly SkillSnapshot[], { skill_bindings }: PersonaDefinition): boolean {
  const isBound = ({ documentId, versionId, revision, body }: SkillSnapshot) =>
    body.length > 0 &&
    body.length <= MAX_SKILL_LENGTH &&
    skill_bindings.some(
      (bound) => bound.document_id === documentId && bound.version_id === versionId && bound.revision === revision,
    );
  // Equal counts and distinct documents make the match one to one: with A and B bound, the
  // snapshots A and A have the right count but fail as duplicates.
  return (
    snapshots.length <= MAX_SKILLS &&
    snapshots.length === skill_bindings.length &&
    areDistinct(snapshots.map(({ documentId }) => documentId)) &&
    snapshots.every(isBound)
  );
}
