import { mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { NOT_DETECTED, NOT_INSTALLED, resultOf } from '@tarrowind/shared/testing/integration-records.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { cursorTreeFingerprint } from '../files/tree-fingerprint.ts';
import { PluginAutoUpdateCoordinator } from './coordinator.ts';
import { ARTIFACT_SHA256, pretendManager } from './testing/pretend-manager.ts';

type World = ReturnType<typeof pretendManager>['world'];

const HOUR = 3_600_000;
const ON = { enabled: true };
const file = () => userConfigPath('plugin-auto-updates.json');
const saved = () => JSON.parse(readFileSync(file(), 'utf8'));
const ago = (ms: number) => new Date(Date.now() - ms).toISOString();

/** Timers move only when the test moves them. */
function coordinatorOver(hosts?: object, schemaVersion = 1) {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  mkdirSync(userConfigPath(), { recursive: true });
  if (hosts) writeFileSync(file(), JSON.stringify({ schemaVersion, hosts }));
  const { manager, world } = pretendManager();
  const log = recordingLogger();
  const onUpdated = vi.fn();
  const updates = new PluginAutoUpdateCoordinator(manager, log, onUpdated);
  onTestFinished(async () => {
    await updates.stop();
    vi.useRealTimers();
  });
  const check = async (hostId: IntegrationHostId) => (await updates.checkNow(hostId)).hosts[0]!;
  const applied = () => manager.applyPlan.mock.calls.map(([plan]) => plan.hostId);
  /** Lets time pass, and then waits for the work that it has begun. */
  const pass = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    await updates.getState();
  };
  return { updates, manager, world, log, check, applied, pass, onUpdated };
}

function breakTheFile(): void {
  rmSync(file(), { force: true });
  mkdirSync(join(file(), 'in-the-way'), { recursive: true });
}

describe('the settings', () => {
  test('without a file everything is off, and nothing is inspected or written', async () => {
    const { updates, manager, check, pass } = coordinatorOver();
    expect(updates.updateOwnership()).toBeUndefined();
    await updates.start();
    await pass(7 * HOUR);
    expect(await check('codex')).toMatchObject({ kind: 'skipped-disabled' });
    expect(await updates.getState()).toMatchObject({ loadError: null, hosts: { codex: { lastResult: null } } });
    expect(manager.inspectAll).not.toHaveBeenCalled();
    expect(saved).toThrow('ENOENT');
  });

  test('another schema is ignored and left alone until the user chooses anew', async () => {
    const { updates } = coordinatorOver({ codex: ON }, 2);
    await updates.start();
    expect(await updates.getState()).toMatchObject({
      hosts: { codex: { enabled: false } },
      loadError: 'Auto-update settings were ignored: unsupported or malformed settings schema',
    });
    expect(saved().schemaVersion).toBe(2);
    expect(await updates.setHostEnabled('cursor', true)).toMatchObject({ loadError: null });
    expect([saved().schemaVersion, statSync(file()).mode & 0o777]).toEqual([1, 0o600]);
    expect(updates.updateOwnership()).toMatchObject({ codex: 'host', cursor: 'tarrowind' });
    await updates.stop();
    expect(updates.updateOwnership()).toBeUndefined();
    await expect(updates.start()).rejects.toThrow('Plugin auto-update coordinator is stopping');
  });

  test('bad fields are dropped one by one, and an update that was running has failed', async () => {
    const at = ago(HOUR);
    const { updates } = coordinatorOver({
      'claude-code': { enabled: 'true', lastCheckedAt: 'soon', lastResult: { kind: 'exploded', at } },
      codex: { ...ON, lastResult: { kind: 'running', at, planId: 'plan-1', more: 1 } },
      cursor: {
        lastResult: { kind: 'failed', at, planId: 'p', detail: 'Open Cursor’s customize' },
        verifiedArtifact: {},
      },
      antigravity: 7,
    });
    const off = { enabled: false, lastCheckedAt: null, lastAttemptAt: null, lastResult: null };
    const { hosts } = await updates.getState();
    const detail = 'The previous update was interrupted before completion';
    const sentence = pluginFailures.interrupted;
    expect(hosts).toEqual({
      'claude-code': off,
      codex: { ...off, ...ON, lastResult: { kind: 'failed', at: ago(0), planId: 'plan-1', detail, sentence } },
      cursor: {
        ...off,
        lastResult: { kind: 'skipped-ownership-unresolved', at, detail: expect.stringMatching(/^Cursor own/) },
      },
      antigravity: off,
    });
    expect(saved().hosts).toEqual(hosts);
  });

  test('no folder decides what is told of a failure that an earlier start or version noted', async () => {
    const failed = { kind: 'failed', at: ago(HOUR), detail: 'Update execution failed: /srv/network/a b: odd' };
    const sentence = UNEXPLAINED;
    const { updates } = coordinatorOver({
      codex: { lastResult: failed },
      antigravity: { lastResult: { ...failed, sentence } },
    });
    const detail = 'Update execution failed: …: odd';
    const { codex, antigravity } = (await updates.getState()).hosts;
    expect(codex.lastResult).toEqual({ ...failed, detail });
    expect(antigravity.lastResult).toEqual({ ...failed, detail, sentence });
  });

  test('a choice that cannot be saved does not hold, and nothing is applied that was not noted first', async () => {
    const { updates, manager, check } = coordinatorOver({ codex: ON });
    await updates.getState();
    breakTheFile();
    await expect(updates.setHostEnabled('cursor', true)).rejects.toThrow();
    await expect(updates.prepareHostRemoval('codex')).rejects.toThrow();
    expect((await updates.getState()).hosts).toMatchObject({ codex: ON, cursor: { enabled: false } });
    await expect(check('codex')).rejects.toThrow();
    expect([manager.applyPlan.mock.calls.length, manager.discardPlan.mock.calls.length]).toEqual([0, 1]);
    expect((await updates.getState()).hosts.codex.lastResult?.kind).toBe('failed');
  });
});

describe('when it checks', () => {
  test('at the start those that are due and a Cursor in doubt, then each every six hours', async () => {
    const { updates, applied, pass } = coordinatorOver({
      'claude-code': { ...ON, lastCheckedAt: ago(5 * HOUR) },
      codex: { ...ON, lastCheckedAt: ago(6 * HOUR) },
      cursor: { ...ON, lastCheckedAt: ago(0), lastResult: { kind: 'skipped-ownership-unresolved', at: ago(0) } },
    });
    await updates.start();
    await pass(0);
    await pass(0.75 * HOUR);
    expect(applied()).toEqual(['codex', 'cursor']);
    await pass(0.25 * HOUR);
    expect(applied()).toEqual(['codex', 'cursor', 'claude-code']);
  });

  test('hosts switched on together share a check, which a request joins; a change of mind starts none', async () => {
    const { updates, manager, applied } = coordinatorOver();
    for (const hostId of ['cursor', 'antigravity', 'codex'] as const) await updates.setHostEnabled(hostId, true);
    await updates.setHostEnabled('antigravity', false);
    vi.advanceTimersByTime(100);
    const [one, all] = await Promise.all([updates.checkNow('cursor'), updates.checkNow()]);
    expect(one.hosts).toMatchObject([{ hostId: 'cursor', kind: 'succeeded' }]);
    expect(all.hosts.map(({ kind }) => kind)).toEqual([
      'skipped-disabled',
      'succeeded',
      'succeeded',
      'skipped-disabled',
    ]);
    expect([applied(), manager.inspectAll.mock.calls.length]).toEqual([['codex', 'cursor'], 1]);
  });
});

describe('what it decides', () => {
  const EARLIER = { marketplaceConfigured: true, marketplaceSource: 'Legacy Cursor copy' };
  test.for<[IntegrationHostId, Partial<World>, string, boolean?]>([
    ['codex', { agent: NOT_DETECTED }, 'skipped-host-not-detected: codex was not detected'],
    ['codex', { agent: NOT_INSTALLED }, 'skipped-not-installed: '],
    ['codex', { agent: { vextalInstalled: null, inspectionError: 'hung' } }, 'skipped-inspection-unavailable: hung'],
    ['codex', { agent: { ...NOT_INSTALLED, codexLegacyInspectionPending: true } }, 'skipped-ownership-unresolved: '],
    ['codex', { agent: { codexLegacyMigrationAvailable: true } }, 'migration-available: '],
    ['codex', { published: '1.0.0' }, 'skipped-up-to-date: Vextal 1.0.0 is already current (published 1.0.0)'],
    [
      'codex',
      { plan: { targetVersion: '0.9.0' } },
      'skipped-up-to-date: Vextal 1.0.0 is already current (catalog 0.9.0)',
    ],
    ['codex', { plan: { status: 'blocked', blockedReason: 'No release' } }, 'blocked: No release'],
    ['codex', { plan: { action: 'install' } }, 'failed: IntegrationManager returned a plan for the wrong host'],
    ['codex', { result: { planId: 'another' } }, 'failed: IntegrationManager returned a mismatched', true],
    ['codex', { result: { ok: false, status: 'blocked', error: 'Changed' } }, 'blocked: Changed', true],
    ['codex', {}, 'succeeded: Restart or reload the agent', true],
    ['cursor', { agent: { cursorCacheResiduePending: true } }, 'skipped-ownership-unresolved: Cursor files do not'],
    ['cursor', { agent: { cursorOwnershipConflict: true } }, 'skipped-ownership-unresolved: Tarrowind detected'],
    ['cursor', { agent: EARLIER }, 'skipped-ownership-unresolved: Cursor plugin files'],
    ['cursor', { agent: { cursorOwnershipConflict: true, cursorDuplicateRecoveryAvailable: true } }, 'succeeded', true],
    ['cursor', { agent: { vextalVersion: 'unknown' } }, 'skipped-inspection-unavailable: The installed Vextal version'],
    [
      'cursor',
      { published: '0.9.0', plan: { targetVersion: '1.1.0' }, agent: { cursorBackendOverlayStale: true } },
      'succeeded',
      true,
    ],
    ['cursor', { published: '1.0.0', plan: { installedArtifactMatchesTarget: false } }, 'succeeded', true],
    ['antigravity', { agent: { vextalVersion: '1.1.0-dev.3' } }, 'skipped-up-to-date: Vextal 1.1.0-dev.3 is already'],
    ['antigravity', { agent: { vextalVersion: '1.1.0-rc.3' } }, 'succeeded', true],
  ])('%s with %j', async ([hostId, changes, expected, applies = false]) => {
    const { world, check, applied, onUpdated } = coordinatorOver({ [hostId]: ON });
    Object.assign(world, changes);
    const { hostId: _, ...result } = await check(hostId);
    expect(`${result.kind}: ${result.detail}`).toContain(expected);
    expect(applied()).toEqual(applies ? [hostId] : []);
    expect(onUpdated).toHaveBeenCalledTimes(result.kind === 'succeeded' ? 1 : 0);
    expect(saved().hosts[hostId]).toMatchObject({ lastResult: result, lastAttemptAt: applies ? ago(0) : null });
  });

  test('a catalog that cannot be read fails its own hosts only, and is asked for once', async () => {
    const { updates, manager, log } = coordinatorOver({ codex: ON, cursor: ON, antigravity: ON });
    manager.publishedIntegrationCatalog.mockRejectedValue(new Error('no token=abc'));
    manager.publishedNativeVersion.mockRejectedValue(new Error('offline'));
    const kinds = async () => (await updates.checkNow()).hosts.slice(1).map(({ kind }) => kind);
    expect(await kinds()).toEqual(['succeeded', 'failed', 'failed']);
    expect(manager.publishedIntegrationCatalog).toHaveBeenCalledOnce();
    expect(log.lines).toContain(
      'warn plugin auto-update check cursor: failed — Could not check signed integration catalog: no token=<redacted>',
    );
    manager.inspectAll.mockRejectedValue(new Error('broken'));
    expect(new Set(await kinds())).toEqual(new Set(['skipped-inspection-unavailable']));
  });

  test('a failure is tried once more after a pause, but not when the app stops meanwhile', async () => {
    const { updates, manager, check, applied } = coordinatorOver({ codex: ON });
    const whileApplying: string[] = [];
    manager.applyPlan.mockImplementation(async (plan) => {
      whileApplying.push(saved().hosts.codex.lastResult.kind);
      return resultOf(plan, { ok: false, status: 'failed' });
    });
    const pausing = () => vi.waitFor(() => expect(vi.getTimerCount()).toBe(1), { timeout: 20_000, interval: 1 });
    const twice = check('codex');
    await pausing();
    vi.advanceTimersByTime(3000);
    expect([(await twice).kind, whileApplying]).toEqual(['failed', ['running', 'running']]);

    const once = check('codex');
    await pausing();
    await updates.stop();
    expect([(await once).kind, applied().length]).toEqual(['failed', 3]);
  });

  test("Cursor's version is believed only while its files are those that a plan has verified", async () => {
    const { updates, manager, world, check } = coordinatorOver({ cursor: ON });
    const plugin = join(homedir(), '.cursor', 'plugins', 'local', 'vextal');
    mkdirSync(join(plugin, 'dist'), { recursive: true });
    writeFileSync(join(plugin, 'dist', 'hook.js'), 'one');
    world.published = '1.0.0';
    world.plan = {
      status: 'blocked',
      installedArtifactMatchesTarget: true,
      verifiedTargetArtifactSha256: ARTIFACT_SHA256,
      verifiedTargetTreeFingerprint: cursorTreeFingerprint([
        { relativePath: 'dist/hook.js', size: 3, sha256: sha256Hex('one') },
      ]),
    };
    const plansAfterCheck = async () => {
      expect(await check('cursor')).toMatchObject({ kind: 'skipped-up-to-date' });
      return manager.prepareMaintenanceUpdatePlan.mock.calls.length;
    };
    expect([await plansAfterCheck(), await plansAfterCheck()]).toEqual([1, 1]);
    symlinkSync('hook.js', join(plugin, 'dist', 'link'));
    expect(await plansAfterCheck()).toBe(2);
    rmSync(join(plugin, 'dist', 'link'));
    writeFileSync(join(plugin, 'dist', 'hook.js'), 'onE');
    expect(await plansAfterCheck()).toBe(3);

    await updates.prepareHostRemoval('cursor');
    expect(saved().hosts.cursor).toEqual({
      enabled: false,
      lastCheckedAt: null,
      lastAttemptAt: null,
      lastResult: null,
    });
  });
});
