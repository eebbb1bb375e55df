import type { ListedEndpoint, ModelPreference } from '@tarrowind/shared/agent/views/models.ts';
import type { PageEvents } from '../../manager/frame/page-events.ts';
import { openWindow } from '../../manager/testing/open-window.ts';
import type { PageAnswers, PageOptions } from '../../windows/testing/show-page.ts';
import { localModel, workspaces } from './records.ts';

type AgentAnswers = NonNullable<PageAnswers<'manager'>['nativeAgent']>;

interface Stored {
  endpoints?: ListedEndpoint[];
  preferences?: ModelPreference[];
}

/** A shell with the preview on and two linked folders, whose user approves everything. */
export function agentHost({ endpoints = [], preferences = [] }: Stored = {}): AgentAnswers {
  const connections = new Map(endpoints.map((endpoint) => [endpoint.id, endpoint]));
  const nameOf = ({ endpointId, model }: ModelPreference) => `${endpointId} ${model.model}`;
  const saved = new Map(preferences.map((preference) => [nameOf(preference), preference]));
  const keys = new Set<string>();
  const keyOf = (id: string) => ({ configured: keys.has(id), provider: 'openai-chat' as const, updated_at: null });
  return {
    preview: () => ({ enabled: true, active: true, restartRequired: false }),
    available: () => ({ available: true }),
    workspaces: () => workspaces,
    selectedWorkspace: () => ({ root: null }),
    selectWorkspace: () => ({ saved: true }),
    readiness: () => ({
      state: 'ready',
      message: '',
      context: { currentAccountName: 'Robin', projectAccountName: 'Harbor' },
    }),
    localAgents: () => ({ agents: [], deviceConcurrency: { active: 0, limit: 3 } }),
    getLocalView: () => ({ state: null, revision: 0, scopeKey: '' }),
    endpoints: () => ({ endpoints: [...connections.values()] }),
    preferences: () => ({ preferences: [...saved.values()] }),
    approve({ endpoint: { localInference = false, ...endpoint } }) {
      connections.set(endpoint.id, { ...endpoint, localInference, models: [], approved: true });
      return { approved: true };
    },
    keyStatus: ({ endpointId }) => keyOf(endpointId),
    setupKey({ endpointId }) {
      keys.add(endpointId);
      return keyOf(endpointId);
    },
    probe: () => ({ healthy: true, models: [localModel], checkedAt: '' }),
    publish: () => ({ synced: true }),
    savePreference({ preference }) {
      saved.set(nameOf(preference), preference);
      return { saved: true };
    },
  };
}

/** Opens the manager page with these answers of the agent's side. `host` can be changed as the test goes. */
export async function openPanels(host: AgentAnswers = agentHost(), options: PageOptions = {}) {
  const shown = await openWindow({ nativeAgent: host }, options);
  const { page } = shown;
  const view = page.locator('.view:not([hidden])');
  return {
    ...shown,
    host,
    view,
    /** A text field, number field or chooser of the view in sight. */
    field: (label: string) => view.locator(`label:has(> :text-is("${label}"))`).locator('input, select, textarea'),
    statuses: async () => (await view.getByRole('status').allTextContents()).filter(Boolean),
    send: <Name extends keyof PageEvents>(name: Name, detail: PageEvents[Name]) =>
      page.evaluate(
        ([type, json]) => void document.dispatchEvent(new CustomEvent(type, { detail: JSON.parse(json) })),
        [name, JSON.stringify(detail)] as const,
      ),
    /** Gives the way to ask for the details of all such events from now on. */
    async listenTo(name: keyof PageEvents) {
      const heard = await page.evaluateHandle((type) => {
        const details: unknown[] = [];
        document.addEventListener(type, (event) => details.push((event as CustomEvent).detail));
        return details;
      }, name);
      return () => heard.jsonValue();
    },
    /** Returns once the page has every answer that was given so far, and has drawn it. */
    settled: () => page.evaluate('tarrowind.getAutostart().then(() => new Promise(requestAnimationFrame))'),
  };
}

/** The same, on "Your models" with the first folder ready. */
export async function openModels(host?: AgentAnswers, options?: PageOptions) {
  const shown = await openPanels(host, options);
  await shown.show('settings');
  await shown.button('Manage models').click();
  await shown.page.getByRole('button', { name: 'Add a model', disabled: false }).waitFor();
  return shown;
}
