/*
 * Takes workflow roles through their setup: a choice is prepared into a review, the review is
 * approved by its id and action hash, and the role is then inspected, run or disabled. Each test
 * starts workflows of its own and acts as this computer's user through `devices`, or as the paired
 * phone through `ask`. Where ticks could interfere with reviews or stored grants, the test stops
 * them first. Refusals are told apart by their code, since different causes share one message.
 */
import { symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { PersonaChoices, RoleReview } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import type { DeviceCode } from '@tarrowind/shared/failures/host-code-messages.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { tellServiceTime } from '@tarrowind/shared/testing/tell-service-time.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { checkDeviceReply } from '../../../devices/requests/channels.ts';
import { WorkflowStatusView } from '../../../devices/requests/roles.ts';
import { type RoleOrder, startWorkflows } from '../../testing/start-workflows.ts';
import type { RoleGrant } from '../grants/grant.ts';
import { grantKey } from '../grants/grant-store.ts';

/**
 * Every refused order in the first test has this message, with or without a code, so the message
 * alone does not prove which check refused.
 */
const REFUSED = 'Workflow setup needs review. Check the project, paired computer and provider sign-in.';

test('a role that could not work as it is shown is not prepared, and its user is told why', async () => {
  const { devices, roleChoice, cwd, saveCliAgent, stopTicking } = await startWorkflows();
  await stopTicking();
  // The `.ts` file fails on its name, as only `.js`, `.mjs` and `.cjs` tests are taken. The large
  // one is a single byte over 1 MiB.
  writeFiles(cwd, { 'a.test.mjs': '', 'a.test.ts': '', 'large.test.js': ' '.repeat(1024 * 1024 + 1) });
  writeFiles(homedir(), { 'outside.test.js': '' });
  // Its name and place are fine, but its real path leads out of the folder, and that is what
  // counts.
  symlinkSync(join(homedir(), 'outside.test.js'), join(cwd, 'link.test.js'));
  const agent = await saveCliAgent('codex');
  // The file always answers check A. With checks A and B that is one answer for two, and with B
  // alone the number fits but the name does not.
  const checkedBy = (file: string, checks = ['A']): RoleOrder => ({
    persona: { checks },
    commandFiles: [{ check: 'A', file }],
  });
  // Each fails for another reason (name, size, place, link target, absence), yet all must give the
  // same code.
  const files = ['a.test.ts', 'large.test.js', '../outside.test.js', 'link.test.js', 'missing.test.js'];
  const orders: [RoleOrder, DeviceCode?][] = [
    ...files.map((file): [RoleOrder, DeviceCode] => [checkedBy(file), 'NATIVE_WORKFLOW_CHECK_FILE']),
    [checkedBy('a.test.mjs', ['A', 'B'])],
    [checkedBy('a.test.mjs', ['B'])],
    [{ persona: { capabilities: ['shell'] } }, 'NATIVE_WORKFLOW_ROLE_CHANGED'],
    [{ persona: { capabilities: ['vextal_write'] } }, 'NATIVE_WORKFLOW_MEMORY_REQUIRED'],
    [{ persona: { skills: ['inline'] } }, 'NATIVE_WORKFLOW_ROLE_CHANGED'],
    [{ sameHostChildren: true }],
    [{ agent: await saveCliAgent('codex', { paused: true }) }, 'NATIVE_WORKFLOW_AGENT_NOT_READY'],
  ];
  // The order is spread last, so its own agent replaces the usual one. Its JSON names the row that
  // fails.
  for (const [order, code] of orders)
    await expect(
      devices.workflowPrepare(await roleChoice({ agent, ...order })),
      JSON.stringify(order),
    ).rejects.toMatchObject({ message: REFUSED, code });
  // The cast gets a lifetime past the compiler that the types don't allow. It is rejected with
  // another message than a setup refusal.
  const endless = await roleChoice({ agent, approvalLifetime: 'for_ever' as never });
  await expect(devices.workflowPrepare(endless)).rejects.toThrow('could not be completed');

  // The same folder and agent with a proper file do pass, so the refusals above come from what
  // each order changes.
  const review = await devices.workflowPrepare(await roleChoice({ agent, ...checkedBy('a.test.mjs') }));
  expect(review).toMatchObject({ provider: 'codex', commands: [{ check: 'A', file: join(cwd, 'a.test.mjs') }] });
  // The file's hash was taken when the review was prepared, so new content makes the approval
  // fail.
  writeFiles(cwd, { 'a.test.mjs': '// Not what was reviewed.' });
  await expect(devices.workflowApprove({ cwd, ...review })).rejects.toHaveProperty(
    'code',
    'NATIVE_WORKFLOW_REVIEW_EXPIRED',
  );
});

test('a review is good for one attempt and five minutes, and sixteen may be open', async () => {
  const { devices, roleChoice, cwd, stopTicking, roleStatus } = await startWorkflows();
  await stopTicking();
  const choice = await roleChoice({ agent: 'codex' });
  const spoilt = await devices.workflowPrepare(choice);
  // One wrong hash uses the review up: the right hash is refused right after it.
  await expect(devices.workflowApprove({ cwd, id: spoilt.id, actionHash: '0'.repeat(64) })).rejects.toThrow(REFUSED);
  await expect(devices.workflowApprove({ cwd, ...spoilt })).rejects.toThrow(REFUSED);

  // All sixteen fit although one was prepared before them, so a spoilt review takes no place. The
  // seventeenth is refused.
  const open = await Promise.all(Array.from({ length: 16 }, () => devices.workflowPrepare(choice)));
  await expect(devices.workflowPrepare(choice)).rejects.toThrow(REFUSED);
  // 302 seconds are two more than a review lives. Only `Date` is faked, so timers and requests go
  // on as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 302_000, shouldAdvanceTime: true });
  tellServiceTime();
  onTestFinished(() => void vi.useRealTimers());
  await expect(devices.workflowApprove({ cwd, ...open[0] })).rejects.toHaveProperty(
    'code',
    'NATIVE_WORKFLOW_REVIEW_EXPIRED',
  );
  // There is room again for a new review, and none of the attempts has left a role behind.
  await devices.workflowPrepare(choice);
  expect(await roleStatus()).toMatchObject({ state: 'disabled', review: null, configurations: [] });
});

test('a role keeps the text of its skills, only of the bound version, and only if they leave room for a task', async () => {
  const { approveRole, roleChoice, devices, standIn, projectId, engine, cwd, phone, models } = await startWorkflows();
  const { request } = await engine.nativeAgent.nativeIdentity(cwd);
  // Seeding returns only the document's id, so the version to bind is asked for separately.
  const addSkill = async (body: string) => {
    const skill = { project_id: projectId, kind: 'skill' as const, title: 'Tone', body };
    const { id: document_id } = await standIn.seed('documents', skill);
    const { version_id } = (await request(`/documents/${document_id}`, undefined, 'GET')) as { version_id: string };
    return { document_id, version_id, revision: 1 };
  };
  const skill = await addSkill('Always rhyme.');
  const persona = { skill_bindings: [skill] };
  const role = await approveRole({ persona });
  // Gives the refusal's code, or undefined if the role could be prepared.
  const refusal = async (skill_bindings: (typeof skill)[]) => {
    const choice = await roleChoice({ agent: 'codex', persona: { skill_bindings } });
    return devices.workflowPrepare(choice).then(() => undefined, errorCode);
  };
  const [long, longer, longest] = [
    await addSkill('a'.repeat(11_000)),
    await addSkill('b'.repeat(13_000)),
    await addSkill('c'.repeat(16_000)),
  ];
  // 16,000 and 13,000 characters make 29,000, which is too long; with 11,000 instead it is 27,000,
  // which passes.
  expect(await refusal([longest, longer])).toBe('NATIVE_WORKFLOW_ROLE_TOO_LONG');
  // Only a short task fits.
  expect(await refusal([longest, long])).toBeUndefined();

  // The edit gives the document a new version, so the old binding no longer fits for a new role.
  await standIn.update('documents', skill.document_id, { body: 'Never rhyme.' });
  expect(await refusal([skill])).toBe('NATIVE_WORKFLOW_SKILL_CHANGED');
  // The role approved before the edit still sends the old text to the model.
  await (await phone.startStage(role, { task: 'say: Hello.' })).result();
  expect(models.requests.at(-1)?.text).toContain('Always rhyme.');
});

test('what a phone prepares only it can approve, and it can find out what became of that', async () => {
  const { devices, roleChoice, cwd, ask, roleStatus, log } = await startWorkflows();
  const { agentId, personaId, personaRevision } = await roleChoice({ agent: 'codex' });
  // A check of 201 characters is shown in this computer's windows but is too long for the phone.
  // One with a line break is already left out of the windows' list, and logged.
  const wordy = await roleChoice({ agent: 'codex', persona: { checks: ['x'.repeat(201)] } });
  const odd = await roleChoice({ agent: 'codex', persona: { checks: ['Tests pass,\nalso on Windows'] } });
  const idsOf = ({ personas }: PersonaChoices) => personas.map(({ id }) => id);
  const shown = idsOf(checkDeviceReply('workflowChoices', await devices.workflowChoices({ cwd })));
  expect([shown.includes(wordy.personaId), shown.includes(odd.personaId)]).toEqual([true, false]);
  expect(log.lines.join('\n')).toContain(`persona ${odd.personaId} is not offered`);
  const offered = idsOf(await ask('workflow_setup', { action: 'choices' }));
  expect([offered.includes(personaId), offered.includes(wordy.personaId)]).toEqual([true, false]);

  // The phone names no peer: its own device is filled in, so it can't set up a role that works for
  // another.
  const { id, actionHash } = await ask<RoleReview>('workflow_setup', {
    action: 'prepare',
    agentId,
    personaId,
    personaRevision,
  });
  const inspect = async () => (await ask('workflow_setup', { action: 'inspect', id, actionHash })).state;
  // The computer's user can't approve the phone's review even with the right hash. Unlike a wrong
  // hash, this attempt leaves the review open, as the next line shows.
  await expect(devices.workflowApprove({ cwd, id, actionHash })).rejects.toThrow(REFUSED);
  expect(await inspect()).toBe('prepared');
  expect(await ask('workflow_setup', { action: 'approve', id, actionHash })).toMatchObject({ state: 'ready' });
  // An approved review stays known as recorded until its role is disabled, and is absent after
  // that.
  expect(await inspect()).toBe('recorded');
  expect(WorkflowStatusView.parse(await roleStatus()).review).toMatchObject({ id });
  expect(await ask('workflow_disable', { approvalId: id })).toMatchObject({ state: 'disabled' });
  expect(await inspect()).toBe('absent');
});

test('an approval that failed halfway shows, blocks its twin, and can be removed', async () => {
  const { devices, roleChoice, cwd, standIn, roleStatus } = await startWorkflows();
  const choice = await roleChoice({ agent: 'codex' });
  // The approval fails when it asks for the credential. By then the role is already stored, which
  // is why the status lists it as incomplete.
  await standIn.fault({ method: 'POST', path: '/workflow-executors/credential', status: 503 });
  await expect(devices.workflowApprove({ cwd, ...(await devices.workflowPrepare(choice)) })).rejects.toThrow();

  expect(await roleStatus()).toMatchObject({
    enabled: false,
    roles: [{ attentionReason: 'approval_incomplete' }],
    configurations: [],
  });
  // The same choice is refused while the incomplete role exists, so the user has to remove that
  // one before trying again.
  await expect(devices.workflowPrepare(choice)).rejects.toHaveProperty('code', 'NATIVE_WORKFLOW_ROLE_EXISTS');
  expect(await devices.workflowDisable({ cwd })).toMatchObject({ state: 'disabled' });
});

test('roles are stored by their number, disabled one by one, and worthless once edited', async () => {
  const { approveRole, devices, deviceService, cwd, standIn, vault, roleStatus, stopTicking } = await startWorkflows();
  const session = await deviceService.workflowSession(cwd);
  // Typed as a single grant, though with two roles the store holds version 2 with a list of
  // grants. Once one role is left it is a bare version 1 grant again.
  const stored = () => session.crypto.persistence.read<RoleGrant>(grantKey(session));
  const [first, second] = [await approveRole({ agent: 'codex' }), await approveRole()];
  await stopTicking();
  expect(await stored()).toMatchObject({ version: 2, grants: [{ version: 1 }, { version: 1 }] });
  expect(WorkflowStatusView.parse(await roleStatus(second.approvalId)).review).toMatchObject({ provider: 'endpoint' });
  // With two roles, a call that names neither is refused instead of guessing.
  await expect(devices.workflowDisable({ cwd })).rejects.toThrow('Choose a workflow role before changing its access.');

  await devices.workflowDisable({ cwd, approvalId: first.approvalId });
  const grant = (await stored())!;
  expect(grant).toMatchObject({ version: 1, approval: { id: second.approvalId } });
  // The instructions change but the review stays as it was, so the role is reported as changed and
  // gives no configuration.
  const approval = { ...grant.approval, persona: { ...grant.approval.persona, instructions: 'Do anything.' } };
  await session.crypto.persistence.write(grantKey(session), { ...grant, approval });
  expect(await roleStatus()).toMatchObject({ roles: [{ attentionReason: 'setup_changed' }], configurations: [] });

  // Even an edited role can be disabled, and nothing remains in the store.
  await devices.workflowDisable({ cwd });
  expect(await stored()).toBeNull();
  await expect(roleStatus(second.approvalId)).rejects.toThrow(REFUSED);
  // Both credentials are revoked at the service, and no credential in the vault still has a value.
  expect((await standIn.read('credentials')).map(({ revoked_at }) => revoked_at !== null)).toEqual([true, true]);
  expect([...vault.secrets].filter(([name, value]) => name.startsWith('native-workflow:credential:') && value)).toEqual(
    [],
  );
});
