/*
 * Runs the planner against an in-memory replacement for the engine's calls. There `held` contains
 * the plans that nobody has applied or discarded yet, and `applied` records the hosts in the order
 * in which their removal was attempted. The cases bend Codex at one stage, be it inspection, plan
 * or result, and check what is reported, how far the removal got and whether any plan is left
 * over. Each call of the helper builds its own planner and records, so the cases share no plans.
 */
import type {
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationInspection,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { inspectionOf, NOT_INSTALLED, planOf, resultOf } from '@tarrowind/shared/testing/integration-records.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { UninstallMode } from '../../windows/bridge/records/removal.ts';
import type { ReadyCheck } from './inspect-app-removal.ts';
import { UninstallPlanner } from './uninstall-planner.ts';

/**
 * The cast leaves out the target and channel, which works because the planner only carries this
 * value along and reads none of its fields.
 */
const APP = { status: 'ready', kind: 'linux-appimage' } as ReadyCheck;
/**
 * The same sentence answers an id that was never stored, used up, discarded or expired, because
 * the planner forgets a removal instead of marking it.
 */
const MISSING = 'Tarrowind uninstall preview is missing or expired; review it again.';

/** What is amiss with Codex, the second of three agents that have the plugin. */
interface Codex {
  found?: Partial<IntegrationInspection>;
  plan?: Partial<IntegrationPlan> | Error;
  result?: Partial<IntegrationApplyResult> | Error;
}

function plannerWith(codex: Codex = {}) {
  const held = new Map<string, IntegrationPlan>();
  const applied: string[] = [];
  // Only Codex is bent: an Error is thrown from the call, a partial record goes on as overrides,
  // and the other hosts get undefined and so the helper's default record.
  const changes = <Changes>(hostId: IntegrationHostId, amiss?: Changes | Error) => {
    if (hostId !== 'codex') return undefined;
    if (amiss instanceof Error) throw amiss;
    return amiss;
  };
  const planner = new UninstallPlanner({
    // Listed in another order than the claude-code, codex, antigravity that the tests expect, so
    // they show that the planner sorts. Cursor has an error but no plugin, and must neither block
    // nor turn up.
    inspectIntegrations: async () => [
      inspectionOf('antigravity'),
      inspectionOf('cursor', { ...NOT_INSTALLED, inspectionError: 'Of no concern without a plugin.' }),
      inspectionOf('codex', codex.found),
      inspectionOf('claude-code'),
    ],
    async prepareIntegrationRemoval(hostId) {
      // A thrown Error leaves before the plan is stored. What a failed preparation could leave
      // behind is then the plan made earlier for claude-code.
      const plan = planOf(hostId, 'uninstall', changes(hostId, codex.plan));
      held.set(plan.id, plan);
      return plan;
    },
    async applyIntegrationRemoval(planId) {
      const plan = held.get(planId)!;
      // The plan is spent and the host noted before the result is formed, so an attempt that
      // throws counts in both records.
      held.delete(planId);
      applied.push(plan.hostId);
      return resultOf(plan, changes(plan.hostId, codex.result));
    },
    discardIntegrationRemoval: async (planId) => void held.delete(planId),
  });
  const prepare = (mode: UninstallMode = 'tarrowind-and-integrations') => planner.prepare(mode, APP);
  return { planner, prepare, held, applied };
}

test.each([
  ['tarrowind-only', [], 'stay in place'],
  ['tarrowind-and-integrations', ['claude-code', 'codex', 'antigravity'], 'Only verified'],
] as const)('%s removes what it showed, in order and once', async (mode, hosts, warning) => {
  const { planner, prepare, applied } = plannerWith();
  const preview = await prepare(mode);
  // The empty list shows that preparing a preview has removed nothing yet.
  expect([preview.integrations.map(({ hostId }) => hostId), applied]).toEqual([hosts, []]);
  expect(preview.warning).toContain(warning);
  expect(await planner.apply(preview.planId!)).toMatchObject({ ok: true, mode, status: 'ready-for-app-removal' });
  await expect(planner.apply(preview.planId!)).rejects.toThrow(MISSING);
  // Still the same list after the second, refused call, so no host was taken twice.
  expect(applied).toEqual(hosts);
});

// The number is the count of entries. It is 1 where the inspection blocks before any plan is made,
// and 2 where claude-code was planned first and Codex then blocked; antigravity is not reached.
test.each<[Codex, string, number]>([
  [{ found: { codexLegacyInspectionPending: true, inspectionWarning: 'Slow.' } }, 'Slow. Tarrowind could not safe', 1],
  [{ found: { codexLegacyMigrationAvailable: true, vextalInstalled: null } }, 'Tarrowind must finish', 1],
  [{ found: { vextalInstalled: null } }, 'Tarrowind could not prove', 1],
  [{ found: { inspectionError: 'Unreadable.' } }, 'Unreadable.', 1],
  [{ plan: { status: 'blocked', blockedReason: 'Not ours.' } }, 'Not ours.', 2],
  [{ plan: { status: 'blocked' } }, 'Removal is blocked.', 2],
])('a blocked preview holds nothing: %j', async (codex, reason, entries) => {
  const { planner, prepare, held } = plannerWith(codex);
  const { planId, status, blockedReason, integrations } = await prepare();
  expect([status, integrations.length, integrations.at(-1)?.status]).toEqual(['blocked', entries, 'blocked']);
  expect(blockedReason).toContain(`codex: ${reason}`);
  expect(held.size).toBe(0);
  // A blocked preview still has an id, but the planner never stored it, so applying it fails like
  // an unknown one.
  await expect(planner.apply(planId!)).rejects.toThrow(MISSING);
});

test('a blocked preview names the file that is in the way of a plan', async () => {
  const { prepare } = plannerWith({ plan: { status: 'blocked', attentionPath: '/a/link' } });
  // The empty object matches the claude-code entry whatever it contains; only the second one is
  // under test.
  expect((await prepare()).integrations).toMatchObject([{}, { attentionPath: '/a/link' }]);
});

// In the first case Codex yields no plan at all. In the second a plan arrives with the wrong
// action, and it must be released as well although it was rejected.
test.each<[Codex, string]>([
  [{ plan: new Error('No room.') }, 'No room.'],
  [{ plan: { action: 'install' } }, 'Tarrowind prepared an unexpected install plan for codex.'],
])('a failed preparation holds nothing: %#', async (codex, message) => {
  const { prepare, held } = plannerWith(codex);
  await expect(prepare()).rejects.toThrow(message);
  expect(held.size).toBe(0);
});

// The number is how many results are reported. A thrown error adds none for Codex, which leaves
// the 1 of claude-code, while a returned refusal is recorded and makes 2. "Close codex first."
// stays bare because it names the agent already; a thrown "No codex." gets the prefix all the
// same. The paths in two of the messages must not show up.
test.each<[Codex['result'] & {}, string, string, number]>([
  [new Error('Gone.'), 'failed', 'codex could not be removed: Gone.', 1],
  [new Error('No codex.'), 'failed', 'codex could not be removed: No codex.', 1],
  [new Error("no '/srv/network lock'"), 'failed', 'codex could not be removed: no …', 1],
  [new Failure(appFailures.diskFull, '/srv/lock'), 'failed', `codex could not be removed: ${appFailures.diskFull}`, 1],
  [{ ok: false, status: 'failed' }, 'failed', 'codex could not be removed.', 2],
  [{ ok: false, status: 'failed', error: 'Exit 1.' }, 'failed', 'codex could not be removed: Exit 1.', 2],
  [{ ok: false, status: 'blocked', error: 'Close codex first.' }, 'blocked', 'Close codex first.', 2],
  [
    { ok: false, status: 'failed', error: 'Exit 1.', sentence: appFailures.diskFull },
    'failed',
    `codex could not be removed: ${appFailures.diskFull}`,
    2,
  ],
])('the first agent that keeps its plugin ends the removal, and is named: %#', async (result, status, error, count) => {
  const { planner, prepare, held, applied } = plannerWith({ result });
  const outcome = await planner.apply((await prepare()).planId!);
  expect(outcome).toMatchObject({ ok: false, status, error, integrationResults: { length: count } });
  // Antigravity comes after Codex, so it is never attempted, yet its plan must be released.
  expect([applied, held.size]).toEqual([['claude-code', 'codex'], 0]);
});

// Five minutes is exactly the lifetime, and that suffices because the planner treats `expiresAt <=
// now` as expired.
test.each<[string, (planner: UninstallPlanner, planId: string) => unknown]>([
  ['discarded', (planner, planId) => planner.discard(planId)],
  ['stopped', (planner) => planner.stop()],
  ['five minutes old', () => vi.setSystemTime(Date.now() + 300_000)],
])('a preview that is %s cannot be applied, and its plans are released', async (_, end) => {
  // Registered as a hook so that the real clock returns even if an expectation fails.
  onTestFinished(() => void vi.useRealTimers());
  const { planner, prepare, held, applied } = plannerWith();
  const planId = (await prepare()).planId!;
  await end(planner, planId);
  // For the aged preview it is this call that releases the plans, as apply drops expired removals
  // first. `held` can therefore only be checked afterwards.
  await expect(planner.apply(planId)).rejects.toThrow(MISSING);
  expect([applied, held.size]).toEqual([[], 0]);
});
