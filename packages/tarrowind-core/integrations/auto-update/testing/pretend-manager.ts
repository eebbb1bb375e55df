/*
 * Builds an integration manager for tests whose answers come from a mutable `world` object instead
 * of real agents. Most methods are vitest mocks, so a test can both steer the answers through
 * `world` and look at the calls. The plans, inspections and results themselves are made by the
 * shared record helpers.
 */
import type {
  IntegrationAction,
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationInspection,
  IntegrationLocations,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { inspectionOf, planOf, resultOf } from '@tarrowind/shared/testing/integration-records.ts';
import { vi } from 'vitest';
import type { AgentProgram } from '../../hosts/integration-session.ts';
import type { IntegrationManager } from '../../integration-manager.ts';

export const ARTIFACT_SHA256 = 'a'.repeat(64);

/**
 * A manager without agents behind it, for what only decides. Every agent has 1.0.0 and 1.1.0 is published, every plan
 * is ready and succeeds, unless `world` says otherwise.
 */
export function pretendManager() {
  // Read at each call, so a test may change a field after creating the manager and the next call
  // follows it.
  const world = {
    published: '1.1.0',
    agent: {} as Partial<IntegrationInspection>,
    plan: {} as Partial<IntegrationPlan>,
    result: {} as Partial<IntegrationApplyResult>,
    locations: {} as IntegrationLocations,
  };
  // `world.plan` is spread last and wins: with `published` at 1.1.0 and a plan `targetVersion` of
  // 1.0.0, the plan gets 1.0.0.
  const preparer = (action: IntegrationAction) =>
    vi.fn(async (hostId: IntegrationHostId) =>
      planOf(hostId, action, { targetVersion: world.published, ...world.plan }),
    );
  const manager = {
    inspectAll: vi.fn(async () => codingAgentIds.map((hostId) => inspectionOf(hostId, world.agent))),
    prepareInstallPlan: preparer('install'),
    prepareUpdatePlan: preparer('update'),
    prepareMaintenanceUpdatePlan: preparer('update'),
    prepareRepairPlan: preparer('repair'),
    prepareUninstallPlan: preparer('uninstall'),
    applyPlan: vi.fn(async (plan: IntegrationPlan) => resultOf(plan, world.result)),
    discardPlan: vi.fn(async (_plan: IntegrationPlan) => {}),
    programOf: vi.fn((): AgentProgram | undefined => undefined),
    getExecutableOverrides: async () => world.locations,
    async setExecutableOverride(hostId: IntegrationHostId, path: string | null) {
      // Takes the host's own entry out, so that null removes the key rather than storing null
      // under it.
      const { [hostId]: _, ...others } = world.locations;
      world.locations = path === null ? others : { ...others, [hostId]: path };
    },
    saveLocations: vi.fn(async () => {}),
    publishedNativeVersion: vi.fn(async (_hostId: string) => world.published),
    publishedIntegrationCatalog: vi.fn(async () => ({
      artifacts: ['cursor', 'antigravity'].map((host) => ({ host, version: world.published, sha256: ARTIFACT_SHA256 })),
    })),
    stop: async () => {},
  } satisfies Pick<IntegrationManager, keyof IntegrationManager>;
  // The cast lets the object be passed where an `IntegrationManager` is expected, while its
  // methods keep their mock types for assertions.
  return { manager: manager as typeof manager & IntegrationManager, world };
}
