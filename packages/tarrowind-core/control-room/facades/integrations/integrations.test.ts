/*
 * Tests integration plans and the inventory of agents through a started engine whose integration
 * manager is a pretend one. A test changes `world` to steer what that manager answers, and reads
 * its mocks to see what it was asked. Where lifetimes matter, the clock is faked once the engine
 * is up. The tests about Codex's hooks run a scripted program in the home folder instead of Codex.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { inspectionOf, NOT_INSTALLED, planOf, resultOf } from '@tarrowind/shared/testing/integration-records.ts';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { codexScript, scriptedProgram } from '../../../agent/cli/testing/scripted-program.ts';
import { PluginAutoUpdateCoordinator } from '../../../integrations/auto-update/coordinator.ts';
import { pretendManager } from '../../../integrations/auto-update/testing/pretend-manager.ts';
import { startEngine } from '../../testing/start-engine.ts';

/**
 * The same message answers a plan already applied, one that was blocked and one that ran out of
 * time.
 */
const EXPIRED = 'Integration plan is missing or expired; preview it again.';
const MINUTE = 60_000;

async function engineWithAgents() {
  const { manager, world } = pretendManager();
  const { engine, log } = await startEngine({
    // The coordinator is the real one, so the switches and the history that the tests read come
    // from its own code.
    integrations: (core) => ({ manager, autoUpdates: new PluginAutoUpdateCoordinator(manager, core.log) }),
  });
  // Plan ids in the order in which the manager was told to discard them.
  const discarded = () => manager.discardPlan.mock.calls.map(([plan]) => plan.id);
  return { engine, plans: engine.plans, agents: engine.integrations, manager, world, log, discarded };
}

function holdTime(): void {
  // Intervals are not faked, so the engine's periodic work stays on real time. Timers set before
  // this call are not held either.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
}

describe('plans', () => {
  test('the manager gets back the very plan that it issued, and only once', async () => {
    const { plans, manager, world } = await engineWithAgents();
    const { planId } = await plans.createIntegrationPlan('codex', 'repair');
    // Both calls are made before either settles, so the first has to claim the plan before it
    // waits for anything.
    const outcomes = await Promise.allSettled([plans.applyIntegrationPlan(planId), plans.applyIntegrationPlan(planId)]);
    expect(outcomes).toMatchObject([{ value: { ok: true } }, { reason: { message: EXPIRED } }]);
    // Checks identity, not equality: a copy with the same contents would fail.
    expect(manager.applyPlan.mock.calls[0]?.[0]).toBe(manager.prepareRepairPlan.mock.settledResults[0]?.value);

    world.plan = { status: 'blocked' };
    // A blocked plan can still be shown and has an id, but it cannot be applied.
    const blocked = await plans.createIntegrationPlan('codex', 'install');
    await expect(plans.applyIntegrationPlan(blocked.planId)).rejects.toThrow(EXPIRED);
  });

  test('a plan lasts five minutes, even across a sleep in which no timer ran', async () => {
    const { plans, discarded } = await engineWithAgents();
    holdTime();
    const forgotten = await plans.createIntegrationPlan('codex', 'install');
    // At 299,999 ms the plan is still held. The one millisecond after it completes the five
    // minutes, and the timer discards the plan.
    await vi.advanceTimersByTimeAsync(5 * MINUTE - 1);
    expect(discarded()).toEqual([]);
    await vi.advanceTimersByTimeAsync(1);
    const overslept = await plans.createIntegrationPlan('codex', 'install');
    expect(discarded()).toEqual([forgotten.id]);
    // Moves the clock without firing timers, as a sleeping computer would. The plan's own timer
    // has not run, so applying must compare the time itself, and must discard what it refuses.
    vi.setSystemTime(Date.now() + 5 * MINUTE);
    await expect(plans.applyIntegrationPlan(overslept.id)).rejects.toThrow(EXPIRED);
    expect(discarded()).toEqual([forgotten.id, overslept.id]);
  });

  test('a stop releases the plans that are held and the one that is being prepared', async () => {
    const { engine, plans, manager, discarded } = await engineWithAgents();
    const held = await plans.createIntegrationPlan('codex', 'install');
    const late = planOf('cursor', 'update');
    // The whole stop passes while the manager prepares, so this plan appears after the held ones
    // were discarded. It has to be discarded on its own.
    manager.prepareUpdatePlan.mockImplementation(() => engine.stop().then(() => late));
    await expect(plans.createIntegrationPlan('cursor', 'update')).rejects.toThrow('stopped while preparing');
    expect(discarded()).toEqual([held.id, late.id]);
    // After the stop a plan is refused with another message than the one caught in preparation.
    await expect(plans.createIntegrationPlan('codex', 'install')).rejects.toThrow('Tarrowind is stopping');
  });

  test('only an update that succeeded is noted, and a removal first turns automatic updates off', async () => {
    const { engine, plans, agents, manager, world, log, discarded } = await engineWithAgents();
    const apply = async (action: 'install' | 'update' | 'uninstall') =>
      plans.applyIntegrationPlan((await plans.createIntegrationPlan('codex', action)).planId);
    const entry = async () => (await agents.getPluginAutoUpdateState()).hosts.codex;
    await apply('install');
    world.result = { ok: false, status: 'failed', error: 'refused token=abc' };
    await apply('update');
    // Still null after an install that succeeded and an update that failed, so neither of them
    // counts as an update.
    expect((await entry()).lastResult).toBeNull();
    expect(log.lines).toContain('warn integration update codex: failed — refused token=<redacted>');
    world.result = {};
    await apply('update');
    expect((await entry()).lastResult?.kind).toBe('succeeded');

    // Automatic updates cannot be turned off this once, so the removal must not begin.
    vi.spyOn(engine.services.integrations.autoUpdates, 'prepareHostRemoval').mockRejectedValueOnce(new Error('full'));
    const refused = await apply('uninstall');
    expect(refused).toMatchObject({
      ok: false,
      stepResults: [],
      error: expect.stringMatching(/^Vextal was not .* full$/),
    });
    // The three calls are the install, the failed update and the good one. The refused removal
    // adds none, and its plan is the only one discarded.
    expect([discarded(), manager.applyPlan.mock.calls.length]).toEqual([[refused.planId], 3]);
    manager.applyPlan.mockImplementationOnce(async (plan) => {
      // Checked from inside the manager's work, to prove that the switch is off before the removal
      // begins and not just after it.
      expect((await entry()).enabled).toBe(false);
      return resultOf(plan);
    });
    await apply('uninstall');
    expect(await entry()).toMatchObject({ enabled: false, lastResult: null });
  });

  test('a removal that comes to nothing leaves the switch for automatic updates and its history', async () => {
    const { engine, plans, agents, manager, world } = await engineWithAgents();
    const remove = async () =>
      plans.applyIntegrationPlan((await plans.createIntegrationPlan('codex', 'uninstall')).planId);
    const entry = async () => (await agents.getPluginAutoUpdateState()).hosts.codex;
    await agents.setPluginAutoUpdateEnabled('codex', true);
    await agents.checkPluginAutoUpdates('codex');
    // Both a switch that is on and a noted success, so that losing either would show in the
    // comparisons below.
    const before = await entry();
    expect(before).toMatchObject({ enabled: true, lastResult: { kind: 'succeeded' } });

    world.result = { ok: false, status: 'failed' };
    await remove();
    expect(await entry()).toEqual(before);
    manager.applyPlan.mockRejectedValueOnce(new Error('changed after the preview'));
    await expect(remove()).rejects.toThrow('changed after the preview');
    expect(await entry()).toEqual(before);

    // The app is quit meanwhile.
    const { promise: managerStops, resolve } = Promise.withResolvers<void>();
    // Resolves once the engine's stop reaches the manager, which lets the removal below fail in
    // the middle of that stop.
    manager.stop = async () => resolve();
    let stopped: Promise<void> | undefined;
    manager.applyPlan.mockImplementationOnce(async () => {
      // Not awaited here, because the removal has to be still open while the stop runs.
      stopped = engine.stop();
      await managerStops;
      throw new Error('stopped before it began');
    });
    // The catch is attached at once, so the expected rejection is never unhandled.
    const last = remove().catch(() => {});
    await managerStops;
    await stopped;
    // Read from disk, and before the removal itself is awaited: the switch and its history must be
    // back in the file by the time the stop ends.
    const settings = JSON.parse(readFileSync(userConfigPath('plugin-auto-updates.json'), 'utf8'));
    expect(settings.hosts.codex).toEqual(before);
    await last;
  });
});

describe('the inventory', () => {
  test('a published version is asked for once in half an hour, and anew after a failure or a check', async () => {
    const { agents, manager, world } = await engineWithAgents();
    holdTime();
    const verdicts = async () => (await agents.inspectIntegrations()).map((agent) => agent.updateAvailable);
    // Counts the requests for native versions first, then those for the catalog.
    const requests = () =>
      [manager.publishedNativeVersion, manager.publishedIntegrationCatalog].map((read) => read.mock.calls.length);
    expect(await agents.enrichLastIntegrationInspection()).toBeNull();
    world.agent = NOT_INSTALLED;
    await verdicts();
    // An agent that is not installed has nothing to compare, so nothing is requested.
    expect(requests()).toEqual([0, 0]);

    world.agent = {};
    manager.publishedNativeVersion.mockRejectedValueOnce(new Error('offline'));
    expect(await verdicts()).toEqual([undefined, true, true, true]);
    world.published = '1.0.0';
    // The failure was not remembered, so the first agent is asked about again and finds 1.0.0 no
    // newer than its own. The others keep their earlier answer and still say true.
    expect([await verdicts(), requests()]).toEqual([
      [false, true, true, true],
      [3, 1],
    ]);
    // A check drops what was remembered, so now all four see 1.0.0.
    await agents.checkPluginAutoUpdates();
    expect(await verdicts()).toEqual([false, false, false, false]);
    world.published = '2.0.0';
    vi.setSystemTime(Date.now() + 30 * MINUTE);
    expect(await verdicts()).toEqual([true, true, true, true]);
  });

  test('Codex is asked about the hooks of each version until it awaits no approval, and its silence changes nothing', async () => {
    const { agents, manager, world } = await engineWithAgents();
    const executable = join(homedir(), 'codex');
    manager.programOf.mockReturnValue({ executable, commandPrefix: [] });
    // Each run of the script appends a single newline, so the length of the file is the number of
    // runs.
    const asked = () => readFileSync(join(homedir(), 'asked'), 'utf8').length;
    /** Gives Codex's warning, and how often it has been asked. */
    const look = async (trustStatus: string, script?: string) => {
      const hooks = [{ pluginId: 'vextal@vextal', enabled: true, trustStatus }];
      scriptedProgram(executable, `echo >> asked; ${script ?? codexScript({ result: { data: [{ hooks }] } })}`);
      const warnings = (await agents.inspectIntegrations()).map((agent) => agent.inspectionWarning && agent.sentence);
      // Codex is at index 1. With it taken out, the other three agents must have no warning.
      expect(warnings.toSpliced(1, 1)).toEqual([undefined, undefined, undefined]);
      return [warnings[1], asked()];
    };
    const unapproved = agentFailures.codex.hooksUnapproved;
    // Once approved, the same versions are not asked about again, so `modified` goes unnoticed and
    // the count stays at 1.
    expect([await look('trusted'), await look('modified')]).toEqual(Array(2).fill([undefined, 1]));
    world.agent = { vextalVersion: '1.1.0' };
    // The new plugin version prompts a second question. The later `trusted` is not seen, because
    // the settings file has not changed since.
    expect([await look('modified'), await look('trusted')]).toEqual(Array(2).fill([unapproved, 2]));
    // An approval would be noted there.
    writeFiles(homedir(), { '.codex/config.toml': 'model = "mine"\n' });
    // The changed settings prompt a third question. It fails, so the earlier warning stands.
    expect(await look('silent', 'exit 1')).toEqual([unapproved, 3]);
    for (const left of [NOT_INSTALLED, { ...world.agent, vextalEnabled: false }]) {
      world.agent = left;
      // Without the plugin, or with it disabled, there is no warning and no question.
      expect(await look('modified')).toEqual([undefined, 3]);
    }
    world.agent = { vextalVersion: '1.1.0' };
    // The failed question did not mark the settings as seen, so Codex is asked a fourth time. Its
    // approval then holds for the second look.
    expect([await look('trusted'), await look('modified')]).toEqual(Array(2).fill([undefined, 4]));

    world.agent = { vextalVersion: '1.2.0' };
    holdTime();
    // Two inspections at once share one question, hence 5 and not 6. Both give up waiting after
    // 3000 ms and report no warning.
    const held = [1, 2].map(() => look('silent', 'exec sleep 60'));
    await expect.poll(asked).toBe(5);
    await vi.advanceTimersByTimeAsync(3000);
    expect(await Promise.all(held)).toEqual(Array(2).fill([undefined, 5]));
    // By then Codex is given up and ended.
    await vi.advanceTimersByTimeAsync(20_000);
    // Codex would answer now, but after its silence it is left alone for an hour. Once the clock
    // has moved on by that hour, the sixth question brings the warning.
    expect(await look('modified')).toEqual([undefined, 5]);
    vi.setSystemTime(Date.now() + 60 * 60_000);
    expect(await look('modified')).toEqual([unapproved, 6]);
  });

  test('a location from which the agent does not run is not kept, and holds up no later choice', async () => {
    const { agents, manager, world } = await engineWithAgents();
    world.locations = { codex: '/earlier' };
    manager.inspectAll.mockImplementation(async () => [
      inspectionOf('codex', { configuredExecutableActive: world.locations.codex !== '/broken' }),
    ]);
    const choose = (path: string | null) => agents.setIntegrationExecutableLocation('codex', path);
    await expect(choose('/broken')).rejects.toThrow('codex could not run from the selected location');
    // The failed choice is undone in memory, and nothing was saved.
    expect([world.locations, manager.saveLocations.mock.calls.length]).toEqual([{ codex: '/earlier' }, 0]);
    // The second choice has to wait until the first is undone. Otherwise that undoing could put
    // `/earlier` back over `/good`.
    await Promise.allSettled([choose('/broken'), choose('/good')]);
    expect([world.locations, manager.saveLocations.mock.calls.length]).toEqual([{ codex: '/good' }, 1]);
    manager.saveLocations.mockRejectedValue(new Error('full'));
    // Forgetting a choice is undone as well if it cannot be saved.
    await expect(choose(null)).rejects.toThrow('full');
    expect(world.locations).toEqual({ codex: '/good' });
  });
});
