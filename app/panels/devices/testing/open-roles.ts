/*
 * Opens the devices panel with workflow roles served from memory, so that tests can approve, retry
 * and disable them and see the page follow. The answers share one object, `served`: approving and
 * disabling replace its role list, and the status call reads it afresh each time. The page clock
 * starts at a fixed noon unless the options say otherwise, and time moves on when a test asks for
 * it. The helpers then read the workflow section by role and name, as a user would find it.
 */
import type { ActivityView } from '@tarrowind/core/devices/requests/roles.ts';
import type { ListedAgent } from '@tarrowind/shared/agent/views/agents.ts';
import type { PageOptions } from '../../../windows/testing/show-page.ts';
import { agentWithKeys, deviceHost, openDevices } from './open-devices.ts';
import { NOON, type Role, reviewOf, roleNamed, statusOf } from './role-records.ts';

function agentOf(name: string, availability: ListedAgent['availability'], paused = false): ListedAgent {
  return { id: name.toLowerCase(), name, availability, paused, maxConcurrentRuns: 1, activeTasks: [], recentTasks: [] };
}

/** The open panel at noon, its clock stopped. `served` can be changed as the test goes. */
export async function openRoles(roles: Role[] = [], activity: ActivityView[] = [], options: PageOptions = {}) {
  const served = { roles, activity };
  // Reads `served` at the moment of the call, so a test can swap the roles or the activity between
  // two looks. An id that isn't among the roles makes it throw.
  const status = (_cwd?: string, id?: string) => ({ ...statusOf(served.roles, id), activity: served.activity });
  const host = deviceHost();
  host.workflowStatus = status;
  host.workflowRetry = status;
  host.workflowChoices = () => ({
    personas: [
      { id: 'developer', revision: 2, name: 'Developer', checks: ['Unit tests', 'Acceptance'], canDelegate: true },
      { id: 'reviewer', revision: 1, name: 'Reviewer', checks: [] },
    ],
  });
  // The persona id serves as the persona's name here. Preparing "developer" gives a review with
  // the id "developer", which the approval below turns into a role of the same lower-case name.
  host.workflowPrepare = ({ personaId }) => reviewOf(roleNamed(personaId));
  host.workflowApprove = ({ id }) => {
    // A new array is assigned, so the one the test passed in stays unchanged. The status that
    // follows describes the first role, which need not be the one just approved.
    served.roles = [...served.roles, roleNamed(id)];
    return status();
  };
  host.workflowDisable = (_cwd, id) => {
    // Removing the last role leaves an empty list, for which the status is disabled and has no
    // review.
    served.roles = served.roles.filter((role) => role.id !== id);
    return status();
  };
  const agent = agentWithKeys();
  agent.localAgents = () => ({
    agents: [agentOf('Ann', 'ready'), agentOf('Bo', 'busy'), agentOf('Cy', 'busy', true), agentOf('Di', 'needs_setup')],
    deviceConcurrency: { active: 0, limit: 3 },
  });

  // The options are spread after the clock, so a test that passes its own clock wins.
  const shown = await openDevices(host, agent, { clock: NOON, ...options });
  const { page } = shown;
  const section = page.getByRole('region', { name: 'Workflow execution on this computer' });
  /** Returns once the page has every answer that was given so far. */
  const settled = () => page.evaluate('tarrowind.getAutostart().then(() => tarrowind.getAutostart())');
  return {
    ...shown,
    served,
    section,
    settled,
    // Waits rather than asserts: it fails by timing out when the words don't appear.
    says: (text: string | RegExp) => section.getByRole('status').getByText(text, { exact: true }).waitFor(),
    buttons: () => section.getByRole('button').allTextContents(),
    optionsOf: (name: string) => section.getByRole('combobox', { name }).getByRole('option').allTextContents(),
    /** Lets the monitor look once. */
    tick: () => page.clock.runFor(10_000).then(settled),
  };
}
