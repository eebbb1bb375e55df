/*
 * Opens the manager window on Connections with made-up agents and returns helpers for driving it.
 * The answers all derive from the `agents` array, and plan ids carry the action and host, so
 * applying a plan needs no record of what was planned. Answers given by a test replace the
 * defaults of the same name.
 */
import type {
  IntegrationAction,
  IntegrationHostId,
  IntegrationInspection,
  IntegrationPlan,
} from '@tarrowind/shared/app-records/integrations.ts';
import { planOf, resultOf } from '@tarrowind/shared/testing/integration-records.ts';
import { buttonsOf } from '../../../windows/testing/open-page.ts';
import type { PageAnswers, PageOptions } from '../../../windows/testing/show-page.ts';
import { openWindow } from '../../testing/open-window.ts';
import { autoUpdatesOf } from './records.ts';

/** A plan whose id says what it is for, such as "update-codex". */
export function previewOf(
  hostId: IntegrationHostId,
  action: IntegrationAction,
  changes: Partial<IntegrationPlan> = {},
) {
  const id = `${action}-${hostId}`;
  // `planId` stays the derived id even when `changes` gives the plan another `id`.
  return { ...planOf(hostId, action, { id, targetVersion: '1.1.0', ...changes }), planId: id };
}

/** Shows Connections with these agents. Every plan is ready and succeeds, unless `answers` say otherwise. */
export async function openConnections(
  agents: IntegrationInspection[],
  answers: PageAnswers<'manager'> = {},
  options: PageOptions = {},
) {
  const window = await openWindow(
    {
      // The first answer lacks the published version and the update flag; the enriching call below
      // supplies them.
      getIntegrations: () => agents.map(({ publishedVersion, updateAvailable, ...local }) => local),
      enrichIntegrations: () => agents,
      // Agents without a runtime are left out of this answer altogether.
      getIntegrationRuntime: () => agents.flatMap(({ runtime, ...agent }) => (runtime ? [{ ...agent, runtime }] : [])),
      getAutoUpdateState: () => autoUpdatesOf(),
      planIntegration: (hostId, action) => previewOf(hostId, action),
      applyIntegration(planId) {
        // Splits at the first hyphen only: "update-claude-code" gives "update", "claude-code" and
        // an empty rest that is ignored. A plain split would cut the host in two.
        const [action, hostId] = planId.split(/-(.+)/) as [IntegrationAction, IntegrationHostId];
        return resultOf(previewOf(hostId, action));
      },
      discardIntegration: () => ({ ok: true }),
      ...answers,
    },
    options,
  );
  const { page } = window;
  await window.button('Connections').first().click();
  const dialog = page.getByRole('dialog');
  const card = (name: string) => page.getByRole('listitem').filter({ has: page.getByRole('heading', { name }) });
  return {
    ...window,
    card,
    dialog,
    press: (name: string, label: string) => card(name).getByRole('button', { name: label, exact: true }).click(),
    dialogButtons: () => buttonsOf(dialog),
    discarded: () => window.callsOf('discardIntegration').flat(),
  };
}
