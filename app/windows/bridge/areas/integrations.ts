import type {
  CodingCliId,
  IntegrationAction,
  IntegrationApplyResult,
  IntegrationHostId,
  IntegrationInspection,
  IntegrationPlanPreview,
  IntegrationRuntime,
} from '@tarrowind/shared/app-records/integrations.ts';
import type {
  AutoUpdateCheckReport,
  PluginAutoUpdateState,
} from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { area, ask, type Done } from '../define.ts';
import type { RuntimeStatus } from '../records/runtime.ts';

export type IntegrationLocationChoice =
  { canceled: true } | { canceled: false; executable: string; statuses: IntegrationInspection[] };

export type CliLocationChoice =
  { canceled: true } | { canceled: false; saved: true } | { canceled: false; saved: false; message: string };

export const integrations = area('integrations', {
  /** Looks at this computer only. */
  getIntegrations: ask<[], IntegrationInspection[]>(),
  /** The last inspection with the published versions added; null before the first. */
  enrichIntegrations: ask<[], IntegrationInspection[] | null>(),
  getIntegrationRuntime: ask<[], IntegrationRuntime[]>(),
  planIntegration: ask<[host: IntegrationHostId, action: IntegrationAction], IntegrationPlanPreview>(),
  applyIntegration: ask<[planId: string], IntegrationApplyResult>(),
  discardIntegration: ask<[planId: string], Done>(),
  chooseIntegrationLocation: ask<[host: IntegrationHostId], IntegrationLocationChoice>(),
  clearIntegrationLocation: ask<[host: IntegrationHostId], IntegrationInspection[]>(),
  chooseTaskCliLocation: ask<[cli: CodingCliId], CliLocationChoice>(),
  /** Opens the agent's download page, or for the kind "cli" the install page of its command line. */
  openAgentInstall: ask<[host: IntegrationHostId, kind?: string], Done>({
    shape: (host, kind) => (kind === 'cli' ? [host, kind] : [host]),
  }),
  repairRuntime: ask<[], RuntimeStatus>(),
});

export const pluginAutoUpdates = area('auto-update', {
  getAutoUpdateState: ask<[], PluginAutoUpdateState>(),
  setAutoUpdate: ask<[host: IntegrationHostId, enabled: boolean], PluginAutoUpdateState>(),
  /** Without a host, checks them all. */
  checkAutoUpdates: ask<[host?: IntegrationHostId], AutoUpdateCheckReport>(),
});
