/** The project's personas that an agent of this computer can act as. */
import { areDistinct, int, list, open } from '@tarrowind/shared/contracts/fields.ts';
import type { PersonaChoices } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import type { PersonaDefinition } from '@tarrowind/shared/contracts/workflows/steps/personas.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { z } from 'zod';
import { PersonaChoiceView } from '../../../devices/requests/roles.ts';
import { WorkflowAccountApi } from '../../executor/account-api.ts';
import { setupRefusal } from '../../refusals.ts';
import { hasCapability, type RoleApproval, type SkillSnapshot } from '../../role-approval.ts';
import { coverSkills } from '../../skills.ts';
import type { RoleSession } from '../sessions.ts';

/**
 * A persona that asks for anything else, such as `shell`, is neither listed nor accepted. A new
 * capability has to be added here before such personas can become roles.
 */
const CAPABILITIES = ['reasoning', 'vextal_read', 'vextal_write', 'agent_chat', 'agent_delegation'];

type PersonaChoice = PersonaChoices['personas'][number];

/**
 * The shape in which an entry's own snapshots are read before they go into an approval.
 */
const SkillSnapshots = list(
  open({ documentId: z.string(), versionId: z.string(), revision: int(1), body: z.string() }),
);

/**
 * Two sieves: personas that can't be acted are left out silently, those that can't be shown are
 * left out with a warning in the log.
 */
export async function personaChoices(session: RoleSession, log: Logger): Promise<PersonaChoices> {
  const listed = await new WorkflowAccountApi(session.identity, setupRefusal).personaCatalogue();
  // The request takes time, and a sign-out or a stop may have come meanwhile. Authorizing again
  // refuses the list then.
  await session.authorize();
  const choices = listed.flatMap(({ definition }) => (canBeActed(definition) ? choiceOf(definition) : []));
  for (const choice of choices) {
    if (!canBeShown(choice))
      log.warn(`workflows: persona ${choice.id} is not offered, since a window can't show its name or a check`);
  }
  return { personas: choices.filter(canBeShown) };
}

/** With the text of its skills as they are now: a role keeps that, whatever becomes of the documents. */
export async function chosenPersona(
  session: RoleSession,
  personaId: string,
  revision: number,
): Promise<Pick<RoleApproval, 'persona' | 'skillSnapshots'>> {
  const api = new WorkflowAccountApi(session.identity, setupRefusal);
  // The revision must match exactly: if the user chose revision 4 and the service now has 5,
  // nothing is found and the role counts as changed.
  const entry = (await api.persona(personaId)).find(
    ({ definition }) => definition.id === personaId && definition.revision === revision,
  );
  // Tested again although the list was sieved, since the choice comes from the caller and need not
  // have come from that list.
  const isOffered = entry && canBeActed(entry.definition) && canBeShown(choiceOf(entry.definition));
  setupRefusal.need(isOffered, 'NATIVE_WORKFLOW_ROLE_CHANGED');
  const persona = entry.definition;
  // The snapshots are then absent, not an empty list.
  if (persona.skill_bindings.length === 0) return { persona };

  // Snapshots that come with the entry are preferred. Only without them is each bound document
  // read, which gives its present text and version.
  const skillSnapshots = Array.isArray(entry.skill_snapshots)
    ? setupRefusal.read(SkillSnapshots, entry.skill_snapshots)
    : await Promise.all(persona.skill_bindings.map(({ document_id }) => readSkill(api, document_id)));
  // A document edited since it was bound has another version than the binding names, so the
  // persona is refused rather than given a text that it was not bound to.
  setupRefusal.need(coverSkills(skillSnapshots, persona), 'NATIVE_WORKFLOW_SKILL_CHANGED');
  return { persona, skillSnapshots };
}

/**
 * Refuses an answer about another document, one that is no skill, and one that is archived.
 */
async function readSkill(api: WorkflowAccountApi, documentId: string): Promise<SkillSnapshot> {
  const { id, kind, status, version_id, version_number, content } = await api.skillDocument(documentId);
  setupRefusal.need(id === documentId && kind === 'skill' && status !== 'archived', 'NATIVE_WORKFLOW_SKILL_CHANGED');
  return { documentId, versionId: version_id, revision: version_number, body: content };
}

/**
 * `canDelegate` follows the same test by which `draftGrant` accepts or refuses children on this
 * computer.
 */
function choiceOf(persona: PersonaDefinition): PersonaChoice {
  const { id, revision, name, checks } = persona;
  return { id, revision, name, checks, canDelegate: hasCapability({ persona }, 'agent_delegation') };
}

/** One that the windows refuse would hide all others there. */
function canBeShown(choice: PersonaChoice): boolean {
  return PersonaChoiceView.safeParse(choice).success;
}

/**
 * Inline skills are refused, as only bound documents get a snapshot. A document may be bound just
 * once, and a persona without capabilities passes.
 */
function canBeActed({ skills, skill_bindings, capabilities }: PersonaDefinition): boolean {
  return (
    skills.length === 0 &&
    areDistinct(skill_bindings.map(({ document_id }) => document_id)) &&
    capabilities.every((name) => CAPABILITIES.includes(name))
  );
}
