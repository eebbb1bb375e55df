/*
 * Registers the Connections screen with the frame; the first load and later refreshes share one
 * loader, while watching and the dialog begin at start.
 */
import type { Section } from '../frame/section.ts';
import { Connections } from './Connections.tsx';
import { loadIntegrations, watchRuntime } from './inventory.ts';
import { startPlanDialog } from './plan/PlanDialog.tsx';

export const connections: Section = {
  views: [{ key: 'integrations', Screen: Connections }],
  load: loadIntegrations,
  refresh: loadIntegrations,
  start() {
    watchRuntime();
    startPlanDialog();
  },
};
