/*
 * Drives the receiving rules through the opened panel against a fake host, and checks both what
 * the user sees and which requests go out. `openRules` installs an answer built around one mutable
 * `view` and returns helpers for filling, pressing and reading. A test changes `view` or replaces
 * the host's function, then presses a button so that the panel asks again.
 */
import type {
  RecipientPolicy,
  RecipientPolicyAction,
  RecipientPolicyState,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { peer } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { expect, test } from 'vitest';
import { SHOP, TIDES } from '../../testing/records.ts';
import { FALLBACK } from '../testing/open-devices.ts';
import { openRoles } from '../testing/open-roles.ts';
import { fail, inMinutes, roleNamed } from '../testing/role-records.ts';

const TITLE = 'Automatic child receiving';
const SETTLED = /^Receiving permission uses shared memory in read-only mode/;
const UNSETTLED = /^The original permission is waiting for central confirmation/;
const WAITING = /^Waiting for confirmation of this original permission/;

/**
 * The approval id is the name in lower case, so 'Bo' is chosen in the form, and expected in
 * requests, as 'bo'.
 */
const roleOf = (name: string) => ({
  peer: { ...peer, approval_id: name.toLowerCase() },
  agentName: name,
  personaName: 'Developer',
  runtimeLabel: '',
});
const [ann, bo] = [roleOf('Ann'), roleOf('Bo')];

/**
 * The id is the purpose in lower case: 'Icons' gives 'icons', which is also the id of the prepared
 * review and the one put into `withdrawnIds`.
 */
const policyOf = (purpose: string): RecipientPolicy => ({
  version: 1,
  id: purpose.toLowerCase(),
  transport: 'protected_local',
  parent: ann.peer,
  recipient: bo.peer,
  configuration_digest: '',
  task_scope: { purpose, scope_hash: '', max_task_bytes: 8000, max_result_bytes: 32_000 },
  funding: 'external_unknown',
  expires_at: inMinutes(30),
});

/**
 * The digest equals that of the prepared review, so with the ids equal, `published` alone decides
 * whether a row settles it.
 */
function rowOf(purpose: string, enabled: boolean, published: boolean) {
  return { policy: policyOf(purpose), policyDigest: 'digest', enabled, published, available: true };
}

/** Every request is answered with `view`, which can be changed as the test goes. */
async function openRules(policies: RecipientPolicyState['policies'] = []) {
  const shown = await openRoles([roleNamed('Developer')]);
  const view: RecipientPolicyState = {
    projectId: '',
    roles: [ann, bo],
    policies,
    withdrawnIds: [],
    pendingPublicationIds: [],
  };
  const review = { id: 'icons', actionHash: 'hash', expiresAt: inMinutes(5), policyDigest: 'digest', agentName: 'Bo' };
  // Just `prepare` adds a review. Other actions answer with the view as it stands, so approving or
  // revoking changes nothing until the test edits `view`.
  const answer = ({ action }: RecipientPolicyAction) =>
    action === 'prepare' ? { ...view, review: { ...review, policy: policyOf('Icons') } } : view;
  // Installed before the section is opened below, because that opening sends the first list
  // request.
  shown.host.workflowRecipient = answer;
  await shown.section.getByText(TITLE).click();
  await shown.says(SETTLED);
  // Waits for the panel to be idle after the click, so that what follows a press sees the answered
  // state.
  const press = (name: string) => shown.button(name).click().then(shown.idle);
  return {
    ...shown,
    view,
    press,
    // Puts the working answer back after a test has made the host fail; it still reads the current
    // `view`.
    heal: () => Object.assign(shown.host, { workflowRecipient: answer }),
    form: shown.section.getByRole('form', { name: 'New receiving permission' }),
    requests: () => shown.callsOf('nativeDevices.workflowRecipient').flat(),
    async prepare() {
      // Just the recipient needs choosing: Ann is the first role listed and so is already the
      // parent.
      await shown.choose('Receiving agent', 'bo');
      await shown.section.getByLabel('Task purpose').fill('Icons');
      await press('Review receiving permission');
    },
  };
}

test('a permission is reviewed and approved, and no other is offered until it is confirmed', async () => {
  const { section, view, form, prepare, press, says, requests, focused } = await openRules();
  await section.getByLabel('Permission duration in minutes').fill('45');
  await prepare();
  // The end shown is that of the policy in the answer, thirty minutes after noon, and not the 45
  // minutes typed into the form.
  expect(await focused()).toMatch(/^Bo may receive .* for “Icons” until 12:30:00\sPM\. .* 8000 bytes .* 32000 bytes\./);
  // Right id and digest, but not published: the approval goes through and the review stays
  // pending.
  view.policies = [rowOf('Icons', true, false)];
  await press('Approve receiving permission');
  await says(WAITING);

  // Published under another digest, so the equal id is not enough and the form stays away.
  view.policies = [{ ...rowOf('Icons', true, true), policyDigest: 'of another' }];
  await press('Refresh receiving rules');
  await says(UNSETTLED);
  expect(await form.count()).toBe(0);
  view.policies = [rowOf('Icons', true, true)];
  await press('Refresh receiving rules');
  await says(SETTLED);
  expect(await form.getByRole('combobox', { name: 'Receiving agent' }).inputValue()).toBe('bo');
  const limits = { maxTaskBytes: 8000, maxResultBytes: 32_000, minutes: 45 };
  // Request 0 is the list from opening the section; 1 and 2 are the prepare and the approve.
  expect(requests().slice(1, 3)).toEqual([
    { cwd: SHOP, action: 'prepare', approvalId: 'bo', parent: ann.peer, purpose: 'Icons', ...limits },
    { cwd: SHOP, action: 'approve', id: 'icons', actionHash: 'hash' },
  ]);
});

test('an approval that failed is held until it is withdrawn', async () => {
  const { host, view, form, row, prepare, press, heal, says, noted, requests } = await openRules();
  await prepare();
  // With no answer to show, nothing clears the pending review, and the approval's `finally` sets
  // the waiting text.
  host.workflowRecipient = fail;
  await press('Approve receiving permission');
  await Promise.all([noted(FALLBACK), says(WAITING)]);
  heal();
  await press('Refresh receiving rules');
  expect(await form.count()).toBe(0);

  // The id settles the review although `policies` is still empty.
  view.withdrawnIds = ['icons'];
  await press('Withdraw unconfirmed permission');
  await says(SETTLED);
  // The revoke is second to last because a list follows it.
  expect(requests().at(-2)).toEqual({ cwd: SHOP, action: 'revoke', approvalId: 'bo', id: 'icons' });
  expect([await form.count(), await row('Unconfirmed receiving permission').count()]).toEqual([1, 0]);
});

test('a review ends with any input, any refresh and a cancel', async () => {
  const { section, prepare, press, choose, button } = await openRules();
  for (const change of [
    () => section.getByLabel('Task purpose').fill('All'),
    () => choose('Parent on this computer', 'bo'),
    () => press('Refresh devices'),
    () => press('Refresh receiving rules'),
    () => press('Cancel review'),
  ]) {
    await prepare();
    // Without waiting for the button to appear, the check for its removal could pass before the
    // review was ever shown.
    await button('Approve receiving permission').waitFor();
    await change();
    await button('Approve receiving permission').waitFor({ state: 'detached' });
  }
});

test('permissions are listed at the first opening in each project, and withdrawn from their rows', async () => {
  // The four pairs of enabled and published, in the order of the texts below. C, disabled and
  // published, is the one row without a button.
  const all = [rowOf('A', true, true), rowOf('B', true, false), rowOf('C', false, true), rowOf('D', false, false)];
  const { section, row, choose, idle, says, requests } = await openRules(all);
  const rows = await section.getByRole('listitem').allTextContents();
  expect(rows.map((text) => text.replace(/ · expires 12:30:00\sPM/, '|'))).toEqual([
    'AEnabled|Withdraw permission',
    'BWaiting for confirmation|Withdraw permission',
    'CWithdrawn|',
    'DWithdrawal pending|Withdraw permission',
  ]);
  // Closes and reopens the section. The requests below hold no second list before the revoke, so
  // reopening does not ask again.
  await section.getByText(TITLE).click();
  await section.getByText(TITLE).click();
  await row('B').getByRole('button').click().then(idle);
  await choose('Project', TIDES).then(idle);
  await section.getByText(TITLE).click();
  await says(SETTLED);
  expect(requests()).toEqual([
    { cwd: SHOP, action: 'list' },
    { cwd: SHOP, action: 'revoke', approvalId: 'bo', id: 'b' },
    { cwd: SHOP, action: 'list' },
    { cwd: TIDES, action: 'list' },
  ]);
});
