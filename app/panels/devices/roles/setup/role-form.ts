/** The form of a new role, and the review that was made from it. */
import { batch, computed } from '@preact/signals';
import type { RoleReviewView } from '@tarrowind/core/devices/requests/roles.ts';
import type { ListedAgent } from '@tarrowind/shared/agent/views/agents.ts';
import type { PersonaChoices } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import { bridge } from '../../../../manager/frame/bridge.ts';
import { act, call } from '../../panel/act.ts';
import { shownProject } from '../../panel/panel-state.ts';

type Persona = PersonaChoices['personas'][number];

interface Form {
  agentId: string;
  persona: Persona | undefined;
  peerDeviceId: string;
  sameHostChildren: boolean;
  /** One for each check of the persona. */
  commandFiles: { check: string; file: string }[];
}

/**
 * Shared by every reset, so it must never be changed in place. Edits spread it into a new object.
 */
const EMPTY: Form = { agentId: '', persona: undefined, peerDeviceId: '', sameHostChildren: false, commandFiles: [] };

export const formOpen = shownProject.state(() => false);
export const readyAgents = shownProject.state<ListedAgent[]>(() => []);
export const workflowPersonas = shownProject.state<Persona[]>(() => []);
export const roleForm = shownProject.state(() => EMPTY);

const prepared = shownProject.state<{ review: RoleReviewView; form: Form } | null>(() => null);
/** A review counts only while its form is unchanged, so what is approved is what is seen. */
export const workflowReview = computed(() => (prepared.value?.form === roleForm.value ? prepared.value.review : null));

export const personaKey = ({ id, revision }: Persona) => `${id}:${revision}`;

/**
 * Busy agents are offered too, but paused ones are not. The form starts afresh, since what was
 * chosen may no longer be on offer, and all three values change in one batch so that nothing
 * renders a mix of old and new.
 */
export function offerChoices(offered: Persona[], agents: ListedAgent[]): void {
  batch(() => {
    workflowPersonas.value = offered;
    readyAgents.value = agents.filter(
      ({ paused, availability }) => !paused && ['ready', 'busy'].includes(availability),
    );
    roleForm.value = EMPTY;
  });
}

export function editRoleForm(change: Partial<Form>): void {
  // Always a new object, even if the value is the same, so any edit ends the current review.
  roleForm.value = { ...roleForm.value, ...change };
}

/**
 * The files and the checkbox belong to the role chosen before, so they start again with one empty
 * file for each check. An unknown key leaves no role chosen.
 */
export function choosePersona(key: string): void {
  const persona = workflowPersonas.value.find((offered) => personaKey(offered) === key);
  const commandFiles = persona?.checks.map((check) => ({ check, file: '' })) ?? [];
  editRoleForm({ persona, commandFiles, sameHostChildren: false });
}

export function reviewRole(): Promise<void> {
  return act(async (cwd) => {
    // Kept from before the request. If the user edits the form while waiting, the answer is stored
    // with this older form and is not shown.
    const form = roleForm.value;
    const { persona, ...choice } = form;
    if (!persona) return;
    const review = await call(
      bridge.nativeDevices.workflowPrepare({
        cwd,
        ...choice,
        personaId: persona.id,
        personaRevision: persona.revision,
        approvalLifetime: 'until_revoked',
      }),
    );
    prepared.value = { review, form };
  });
}

/**
 * Leaves the form alone, so the same choices can be reviewed again.
 */
export function dropRoleReview(): void {
  prepared.value = null;
}
