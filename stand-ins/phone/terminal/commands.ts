/** What a person can type at the phone. */
import { configurationsOf } from '@tarrowind/core/devices/peer-requests/workflow-statuses.ts';
import { pairingFingerprint } from '@tarrowind/core/devices/sealed/identity.ts';
import { loadSodium } from '@tarrowind/core/devices/sealed/sodium.ts';
import { CliProvider } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import type { PairedPhone } from '../paired-phone.ts';
import type { PhoneAccessClient } from '../phone-access-client.ts';
import { Choices } from './choices.ts';
import { followedFolderTask, followedStage, followedTask } from './followed.ts';
import type { Follower } from './follower.ts';
import { resultOf, rolesOf } from './requests.ts';

/**
 * The names in `takes` drive both the parsing and the usage line. The terminal gives each name the
 * word at the same place and refuses the line when one is empty, so `run` gets one non-empty text
 * for each name. With `agent` and `task`, the line "start 1 fix the bug" calls `run('1', 'fix the
 * bug')`.
 */
export interface Command {
  /** The words after its name. A last one named "task" takes the rest of the line. */
  takes: string[];
  help: string;
  /** A text that it gives is printed. */
  run(...words: string[]): Promise<unknown>;
}

interface Project {
  id: string;
  name: string;
  folder: string;
}

interface Agent {
  id: string;
  name: string;
  availability: string;
}

/**
 * The groups are spread into one record, so a name used twice would keep only its last command,
 * and their order here is the order of the help text. Commands that start work and those that
 * answer or stop it must share this one follower, since it holds what is followed and the open
 * question.
 */
export function phoneCommands(
  phone: PairedPhone,
  access: PhoneAccessClient,
  follower: Follower,
): Record<string, Command> {
  return {
    ...pairingCommands(phone),
    ...agentCommands(phone, follower),
    ...roleCommands(phone, follower),
    ...folderCommands(access, follower),
    allow: { takes: [], help: 'allows what the running task asks for', run: () => follower.answer('allow') },
    deny: { takes: [], help: 'denies it', run: () => follower.answer('deny') },
    stop: { takes: [], help: 'stops the running task, or cancels the stage’s run', run: () => follower.stop() },
    wait: { takes: [], help: 'waits until it ends or asks something', run: () => follower.wait() },
  };
}

function pairingCommands(phone: PairedPhone): Record<string, Command> {
  // Leaves out revoked devices and this phone itself. As `trust` searches the same list, typing
  // the phone's own fingerprint finds nothing.
  const others = async () =>
    (await phone.client.devices()).filter(({ deviceId, revoked }) => !revoked && deviceId !== phone.identity.deviceId);
  return {
    fingerprint: { takes: [], help: 'this phone’s, to enter on the computer', run: async () => phone.fingerprint },
    devices: {
      takes: [],
      help: 'the account’s other devices',
      async run() {
        const trusted = new Set((await phone.client.listTrustedPeers()).map(({ deviceId }) => deviceId));
        const lines = (await others()).map(
          ({ label, deviceId }) => `  ${label}${trusted.has(deviceId) ? ' (trusted)' : ''}`,
        );
        // An empty list joins to an empty text, which is falsy, so the person gets the sentence
        // and not a blank line.
        return lines.join('\n') || 'There is none. Pair the computer first.';
      },
    },
    trust: {
      takes: ['fingerprint'],
      help: 'trusts the computer that shows this fingerprint, and talks to it',
      async run(fingerprint) {
        const sodium = await loadSodium();
        // The fingerprint is worked out here from each device's listed record and compared as a
        // whole, so a shortened one or one in another case does not match. Nothing is trusted
        // unless a device is found.
        const device = (await others()).find((other) => pairingFingerprint(sodium, other) === fingerprint);
        if (!device)
          throw new Error(
            'No other device of the account has this fingerprint. Copy the one that the computer shows as its own.',
          );
        await phone.trust(device.deviceId, fingerprint);
        return `This phone trusts ${device.label}.`;
      },
    },
  };
}

function agentCommands(phone: PairedPhone, follower: Follower): Record<string, Command> {
  const noProject = 'The computer offers no project. Allow remote access to one there.';
  // Without a project, `catalog` gives the projects. The agents' `load` calls this too and then
  // asks `catalog` once more for each project.
  const loadProjects = async () => (await resultOf<{ projects: Project[] }>(phone, 'catalog')).projects;
  const projects = new Choices({
    name: 'project',
    load: loadProjects,
    label: ({ name, folder }) => `${name} (${folder})`,
    none: noProject,
  });
  const agents = new Choices({
    name: 'agent',
    // Asks one project after the other, so the agents keep the order of the projects. Each agent
    // carries its project along, because `start` is sent to a project and the number that the
    // person types names only the agent. When all projects refuse, the list is empty.
    async load() {
      const found = [];
      for (const project of await loadProjects()) {
        // A project in which the phone only has a role refuses.
        const reply = await phone.ask('catalog', {}, { project: project.id });
        if (reply.ok)
          found.push(...(reply.result as { agents: Agent[] }).agents.map((agent) => ({ ...agent, project })));
      }
      return found;
    },
    // Availability is a code with underscores, which print as spaces.
    label: ({ name, project, availability }) => `${name} in ${project.name}: ${availability.replaceAll('_', ' ')}`,
    none: 'The computer offers no agent. Save one there, and allow remote access to its project.',
  });
  return {
    projects: { takes: [], help: 'the projects that this phone can reach', run: () => projects.list() },
    agents: { takes: [], help: 'their agents', run: () => agents.list() },
    start: {
      takes: ['agent', 'task'],
      help: 'gives an agent a task, and follows it',
      async run(number, task) {
        // The numbers run through the agents of all projects, so the person never names a project.
        // A start that the computer refuses throws in `resultOf`, before `follow`, and so the task
        // followed until then stays followed.
        const { id: agentId, project } = await agents.pick(number);
        const { runId } = await resultOf<{ runId: string }>(phone, 'start', { agentId, task }, project.id);
        follower.follow(followedTask(phone, project.id, runId));
      },
    },
  };
}

function roleCommands(phone: PairedPhone, follower: Follower): Record<string, Command> {
  const roles = new Choices({
    name: 'role',
    // A computer that refuses the request counts as disabled, with no `roles` in the status. The
    // empty list then leads to the `none` sentence and not to an error.
    load: async () => (await rolesOf(phone)).roles ?? [],
    // The filter drops a missing reason, so a role without one ends in its state alone, with no
    // comma after it.
    label: ({ personaName, agentName, state, attentionReason }) =>
      `${personaName} by ${agentName}: ${[state, attentionReason].filter(Boolean).join(', ').replaceAll('_', ' ')}`,
    none: 'There is no role for this phone. Approve one on the computer, with this phone as its paired device.',
  });
  return {
    roles: { takes: [], help: 'the workflow roles that work for this phone', run: () => roles.list() },
    stage: {
      takes: ['role', 'task'],
      help: 'hands a role a stage, and reads its result',
      async run(number, task) {
        const { id } = await roles.pick(number);
        // The picked row only gives the approval's id. `startStage` needs the configuration, which
        // is looked up in a status asked for anew. A role can be listed and still have no
        // configuration, hence the check that follows.
        const role = configurationsOf(await rolesOf(phone)).find(({ approvalId }) => approvalId === id);
        if (!role) throw new Error('This role takes no stage now. "roles" tells why.');
        follower.follow(followedStage(phone, await phone.startStage(role, { task })));
      },
    },
  };
}

function folderCommands(access: PhoneAccessClient, follower: Follower): Record<string, Command> {
  const folders = new Choices({
    name: 'folder',
    // This list comes from `access` and not from the paired phone, so it works while the phone
    // trusts no computer.
    load: async () => (await access.host()).projects,
    label: ({ name }) => name,
    none: 'No folder allows phone access. Switch it on for one on the computer.',
  });
  return {
    folders: { takes: [], help: 'the folders with phone access, which needs no pairing', run: () => folders.list() },
    send: {
      takes: ['folder', 'cli', 'task'],
      help: `gives ${CliProvider.options.join(', ')} a task there, and follows it`,
      async run(number, cli, task) {
        // The name is checked before the folder is picked, so a wrong one fails without a request.
        // `safeParse` gives no data where `parse` would throw, which lets the person read a plain
        // sentence: "send 1 vi say: no" answers with the names to choose from.
        const provider = CliProvider.safeParse(cli).data;
        if (!provider) throw new Error(`Name one of ${CliProvider.options.join(', ')}.`);
        const { workspace_id } = await folders.pick(number);
        follower.follow(followedFolderTask(access, await access.start(provider, task, { workspace_id })));
      },
    },
  };
}
