/*
 * Drives the roles part of the devices panel in a page and checks both what the user reads and
 * which calls reached the host. Each test opens its own panel with openRoles, given approved roles
 * and activity where it needs them. Replacing members of `host` makes calls fail or wait, and
 * changing `served` alters what a later status reports. The cases run from filling in, reviewing
 * and approving a role, through retrying and stopping one, to loads that fail in part and the
 * monitor's polling.
 */
import type { WorkflowStatusView } from '@tarrowind/core/devices/requests/roles.ts';
import { deviceCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { describe, expect, test } from 'vitest';
import { SHOP, TIDES } from '../../testing/records.ts';
import { FALLBACK, PAIRED } from '../testing/open-devices.ts';
import { openRoles } from '../testing/open-roles.ts';
import { entryOf, fail, reviewOf, roleNamed, statusOf } from '../testing/role-records.ts';

/**
 * The wording is repeated here instead of being imported from the panel, so a changed sentence
 * there fails these tests until it is changed here too.
 */
const UNAVAILABLE = 'Workflow setup is unavailable. Check project permissions, paired devices and the server version.';
const OFF = 'Workflow execution is off for this project.';
const WAITING = 'Workflow access enabled until you remove access. Waiting for approved assignments.';
const WORKING = 'Workflow access enabled until you remove access. An agent is working.';
const STOP = 'Stop and disable selected role';
const developer = roleNamed('Developer');
const reviewer = roleNamed('Reviewer');

/**
 * Fills in the three required choosers and returns once the approve button is there, so a caller
 * can approve or cancel at once. The form must be open already. The role's value joins id and
 * revision, as personaKey does: 'reviewer:1'.
 */
async function review({ choose, button }: Awaited<ReturnType<typeof openRoles>>) {
  await choose('Agent', 'ann');
  await choose('Workflow role', 'reviewer:1');
  await choose('Trusted controller', 'laptop');
  await button('Review workflow access').click();
  await button('Approve workflow access').waitFor();
}

describe('a new role', () => {
  test('is approved exactly as it was filled in and reviewed', async () => {
    const { section, says, optionsOf, choose, button, buttons, noted, callsOf, focused } = await openRoles();
    await says(OFF);
    expect(await Promise.all(['Agent', 'Workflow role', 'Trusted controller'].map(optionsOf))).toEqual([
      ['Choose a ready agent', 'Ann', 'Bo'],
      ['Choose a workflow role', 'Developer · revision 2', 'Reviewer · revision 1'],
      ['Choose a trusted controller', 'Laptop', 'Tablet'],
    ]);
    // Bo and the tablet stand second in their lists, so a form that sent the first entry whatever
    // was chosen would be caught below.
    await choose('Agent', 'bo');
    await choose('Workflow role', 'developer:2');
    await choose('Trusted controller', 'tablet');
    await section.getByRole('checkbox').check();
    // Acceptance is typed before Unit tests, yet the expected call lists Unit tests first. Each
    // edit replaces the entry at its field's own index, so the order of typing must not show.
    await section.getByLabel('Acceptance').fill('b.test.js');
    await section.getByLabel('Unit tests').fill('a.test.js');
    await button('Review workflow access').click();
    // The title takes the agent's name from the review that the host returned, not from the
    // chooser. That is why it says Ann here although Bo was chosen.
    await expect.poll(focused).toBe('Review Ann');
    await button('Approve workflow access').click();
    await noted('Workflow access approved for this exact agent, role, folder and controller.');

    // Flattening takes the arguments out of their calls, so comparing the whole list also proves
    // that there was just one request.
    expect(callsOf('nativeDevices.workflowPrepare').flat()).toEqual([
      {
        cwd: SHOP,
        agentId: 'bo',
        personaId: 'developer',
        personaRevision: 2,
        peerDeviceId: 'tablet',
        sameHostChildren: true,
        approvalLifetime: 'until_revoked',
        commandFiles: [
          { check: 'Unit tests', file: 'a.test.js' },
          { check: 'Acceptance', file: 'b.test.js' },
        ],
      },
    ]);
    // An approval names the review by its id and action hash and repeats no field of the form.
    expect(callsOf('nativeDevices.workflowApprove').flat()).toEqual([
      { cwd: SHOP, id: 'developer', actionHash: 'hash of developer' },
    ]);
    // The form and its review have closed by now, and with them went the approve button that was
    // clicked, so the focus has to land on something that remains.
    await says(WAITING);
    expect([await buttons(), await focused()]).toEqual([
      ['Add another role', STOP],
      'Workflow execution on this computer',
    ]);
  });

  // The second review is made after a failed approval in the same panel. Its helper waits for the
  // approve button, so the count that follows is taken with the new review already on screen.
  test('shows no earlier failure above its review', async () => {
    const shown = await openRoles();
    const { host, page, button, noted } = shown;
    await review(shown);
    host.workflowApprove = fail;
    await button('Approve workflow access').click();
    await noted(FALLBACK);
    await review(shown);
    expect(await page.getByText(FALLBACK).count()).toBe(0);
  });

  // Every round makes a review, changes one thing and waits for the approve button to leave the
  // page. All rounds share one panel, so each starts from the form that the round before left.
  test('loses its review with any change of the form, a refresh or a failed approval', async () => {
    const { host, section, choose, button, noted, idle, callsOf, focused } = await openRoles();
    const approve = button('Approve workflow access');
    await choose('Agent', 'ann');
    await choose('Trusted controller', 'laptop');
    await choose('Workflow role', 'developer:2');
    // This role has two checks and so two text boxes. Both are required, so they are filled before
    // the first review is asked for.
    for (const field of await section.getByRole('textbox').all()) await field.fill('a.test.js');
    host.workflowApprove = fail;
    // The order matters. The Acceptance field and the checkbox exist only while the developer role
    // is chosen, so their changes come before the switch to the reviewer. The refresh comes last
    // because it empties the form, and no further review could be made from that.
    for (const change of [
      () => section.getByLabel('Acceptance').fill('other.test.js'),
      () => section.getByRole('checkbox').check(),
      () => choose('Agent', 'bo'),
      () => choose('Trusted controller', 'tablet'),
      () => choose('Workflow role', 'reviewer:1'),
      () => approve.click().then(() => noted(FALLBACK)),
      () =>
        button('Cancel review')
          .click()
          .then(async () => expect(await focused()).toBe('Review workflow access')),
      () => button('Refresh devices').click().then(idle),
    ]) {
      await button('Review workflow access').click();
      await approve.waitFor();
      await change();
      await approve.waitFor({ state: 'detached' });
    }
    // The ticked box and the files were those of the other role.
    expect(callsOf('nativeDevices.workflowPrepare').at(-1)).toMatchObject([
      { personaId: 'reviewer', sameHostChildren: false, commandFiles: [] },
    ]);
    // Choices that are offered anew reset the form, so the agent that was chosen before the
    // refresh must be gone.
    expect(await section.getByRole('combobox', { name: 'Agent' }).inputValue()).toBe('');
  });

  // A review with a model policy gets five more rows than one without.
  test('on a model shows its limits, its effort and its pinned tests', async () => {
    const shown = await openRoles();
    shown.host.workflowPrepare = () => ({
      ...reviewOf(reviewer),
      provider: 'openai',
      model: 'heron',
      memoryWrites: true,
      reviewedChildren: true,
      checks: ['Unit'],
      commands: [{ check: 'Unit', file: '/a.test.js', sha256: 'aa', executable: '/node', executableSha256: 'bb' }],
      modelPolicy: {
        kind: 'api',
        endpointId: 'endpoint',
        destination: 'https://models.test/v1',
        funding: 'personal',
        tools: 'supported',
        contextWindow: 128_000,
        maxOutputTokens: 4096,
        inputUsdPerMillion: 1.25,
        outputUsdPerMillion: 10,
        reasoningEffort: 'high',
        budget: { maxTurns: 20, maxTokens: 500_000, maxCostUsd: 2.5 },
      },
    });
    await review(shown);
    // The definitions come in the order of the rows. The first has no effort in it because empty
    // parts are left out, and the revision is 2 because it is read from the host's review,
    // although revision 1 was chosen in the form.
    expect(await shown.section.getByRole('definition').allTextContents()).toEqual([
      'openai · heron',
      'Reviewer · revision 2',
      expect.stringMatching(/^Until you remove access/),
      expect.stringMatching(/^May request up to eight child tasks/),
      'Off',
      'Off',
      SHOP,
      'Laptop',
      'Read and save project memories',
      'Direct API · https://models.test/v1',
      '20 turns · 500,000 tokens · $2.5 estimated model cost',
      '128,000 context · 4,096 output tokens',
      'high',
      '$1.25 input / $10 output per million tokens',
    ]);
    // The file and its hashes sit in a disclosure that has to be opened first. The 1 in its title
    // is the number of checks.
    await shown.section.getByText('1 required command checks').click();
    await shown.section.getByText('File SHA-256: aa · Runtime: /node · Runtime SHA-256: bb').waitFor();
  });

  test('beside others is begun and given up by keyboard, and the sixteenth is the last', async () => {
    // Fifteen roles leave room for one more. Once that is approved there are sixteen, and the
    // button for adding another must not come back.
    const shown = await openRoles(Array.from({ length: 15 }, (_, index) => roleNamed(`Role ${index}`)));
    const { page, section, button, buttons, focused, idle } = shown;
    await button('Add another role').press('Enter');
    await expect.poll(focused).toMatch(/^Agent/);
    expect(await buttons()).toEqual(['Cancel adding role', 'Review workflow access']);
    await review(shown);
    await button('Cancel adding role').press('Enter');
    await expect.poll(buttons).toEqual(['Add another role', STOP]);

    // The key goes to whatever has the focus. The form can only open again here if giving up has
    // put the focus back on the button for adding a role.
    await page.keyboard.press('Enter');
    await review(shown);
    await button('Approve workflow access').click().then(idle);
    // Reading the combobox works only when there is exactly one, so this also shows that the form
    // has closed. The new role is the one selected.
    expect([await buttons(), await section.getByRole('combobox').inputValue()]).toEqual([[STOP], 'reviewer']);
  });
});

test('retry and stop reach the selected role, and never one that the user did not choose', async () => {
  // Only this role needs attention, so the retry button is missing while the developer is selected
  // and appears once the reviewer is chosen.
  const troubled = { ...reviewer, state: 'needs_attention' as const };
  const { host, says, choose, button, buttons, noted, callsOf } = await openRoles([developer, troubled]);
  expect(await buttons()).toEqual(['Add another role', STOP]);
  await choose('Approved role', 'reviewer');
  await button('Retry connection').click();
  await noted('Connection checked. Uncertain actions still require review and will not run again.');

  // The stop itself gets through, but reading the devices afterwards fails. The panel then offers
  // no role to stop, instead of moving on to the developer unasked.
  const { list } = host;
  host.list = fail;
  await button(STOP).click();
  await noted(FALLBACK);
  expect(await buttons()).toEqual(['Add another role']);
  Object.assign(host, { list });
  await button('Refresh devices').click();
  await says(WAITING);
  await button(STOP).click();
  await noted('Selected workflow role stopped and its credential revoked. Other roles keep their access.');
  await says(OFF);
  expect(await buttons()).toEqual(['Review workflow access']);
  // Each stop must have sent one call, for the role selected at that time. A stray call for the
  // other role would lengthen the list.
  expect([callsOf('nativeDevices.workflowRetry'), callsOf('nativeDevices.workflowDisable')]).toEqual([
    [[SHOP, 'reviewer']],
    [
      [SHOP, 'reviewer'],
      [SHOP, 'developer'],
    ],
  ]);
});

// A failure without a known code and one with the unavailable code are told in the same general
// words, while the private mode code has a message of its own.
test.each([
  ['workflowStatus', 'network', UNAVAILABLE],
  ['workflowChoices', 'odd [NATIVE_DEVICE_UNAVAILABLE]', UNAVAILABLE],
  ['workflowChoices', 'odd [NATIVE_DEVICE_PRIVATE_MODE]', deviceCodeMessages.NATIVE_DEVICE_PRIVATE_MODE],
] as const)('when %s fails with "%s", the rest still refreshes', async (member, message, told) => {
  const { host, says, choose, buttons, noted, tick } = await openRoles();
  host[member] = () => {
    throw new Error(message);
  };
  // Changing the project loads everything again, now with the broken member. The note about
  // pairing shows that the other answers still arrived.
  await choose('Project', TIDES);
  await noted(PAIRED);
  // The monitor reads the status again here. Where only the choices failed that read succeeds, and
  // it must not clear the message, since showStatus does so only for a status with a role.
  await tick();
  await says(told);
  expect(await buttons()).toEqual([]);
});

test('an assignment’s task is opened in its own project', async () => {
  const task = { agentId: 'ann', runId: 'run' };
  const { page, button } = await openRoles([developer], [entryOf('one', { task })]);
  // The listener has to be in place before the click. The handle refers to the array inside the
  // page, so events that arrive later can still be read through it.
  const heard = await page.evaluateHandle(() => {
    const details: unknown[] = [];
    document.addEventListener('vextal:open-native-task', (event) => details.push((event as CustomEvent).detail));
    return details;
  });
  await button('Open task').click();
  expect(await heard.jsonValue()).toContainEqual({ cwd: SHOP, ...task });
});

describe('the monitor', () => {
  test('follows the role, and leaves chooser, form and review alone', async () => {
    const shown = await openRoles([developer]);
    const { host, served, section, says, button, tick, focused } = shown;
    await button('Add another role').click();
    await review(shown);
    // Records every change inside the chooser, because rebuilding its options could disturb a user
    // who has it open.
    const changes = await section.getByRole('combobox', { name: 'Approved role' }).evaluateHandle((chooser) => {
      const seen: string[] = [];
      const observer = new MutationObserver((all) => seen.push(...all.map(({ type }) => type)));
      observer.observe(chooser, { subtree: true, childList: true, attributes: true, characterData: true });
      return seen;
    });
    served.activity = [entryOf('one')];
    await tick();
    await section.getByText('Agent is working', { exact: true }).waitFor();
    // This is checked before the role's state changes, since an option's text includes the state
    // and would then rightly be altered.
    expect(await changes.jsonValue()).toEqual([]);

    served.roles = [{ ...developer, state: 'working' }];
    await tick();
    await says(WORKING);
    // A failed read takes away the activity, which may be out of date, but keeps the last known
    // status, so the line still says that an agent is working.
    host.workflowStatus = fail;
    await tick();
    await section.getByText('Recent workflow activity').waitFor({ state: 'detached' });
    await says(WORKING);
    expect([await focused(), await section.getByRole('combobox', { name: 'Agent' }).inputValue()]).toEqual([
      'Review Ann',
      'ann',
    ]);
  });

  test('asks once at a time, only in sight, and drops an answer that an action has overtaken', async () => {
    const { host, section, show, choose, idle, tick, settled, callsOf } = await openRoles([developer, reviewer]);
    // The first status call belongs to opening the panel and is left out, so what remains are the
    // reads that came later.
    const reads = () => callsOf('nativeDevices.workflowStatus').slice(1);
    await show('dashboard');
    await tick();
    await show('settings');
    const { workflowStatus } = host;
    // Holds the answer back until the test releases it, so that an action can start and finish in
    // between.
    const late = Promise.withResolvers<WorkflowStatusView>();
    host.workflowStatus = () => late.promise;
    await tick();
    await tick();
    // Three ticks have passed but only one read was made: none on the dashboard, and no second one
    // while the first was still waiting.
    expect(reads()).toEqual([[SHOP, 'developer']]);

    Object.assign(host, { workflowStatus });
    // Choosing a role is an action and sets busy, which marks the waiting read as overtaken. The
    // working status call is put back first so that this action can finish.
    await choose('Approved role', 'reviewer').then(idle);
    // This answer speaks for the developer. If it were shown, it would switch the selection back
    // from the reviewer.
    late.resolve(statusOf([developer, reviewer]));
    await settled();
    expect(await section.getByRole('combobox').inputValue()).toBe('reviewer');
  });

  test('does not go on calling a role enabled that its controller has removed', async () => {
    const { served, says, tick } = await openRoles([developer]);
    // The next read still asks about the developer. When that is refused, readStatus asks for the
    // whole folder, finds the role gone and shows that answer.
    served.roles = [];
    await tick();
    await says(OFF);
  });
});
