/** The manager with bare stand-ins for the views that are too much for a test of what leads to them. */
import { signal } from '@preact/signals';
import { Heading } from '../../windows/look/layout/Heading.tsx';
import { account } from '../account/section.ts';
import { bridge } from '../frame/bridge.ts';
import { showView } from '../frame/navigation.ts';
import { openManager } from '../frame/open-manager.tsx';
import { on } from '../frame/page-events.ts';
import {
  appUpdateSnapshot,
  integrationInventoryState,
  latestIntegrationStatuses,
  memoryState,
} from '../frame/page-state.ts';
import type { Section, View, ViewKey } from '../frame/section.ts';
import { help } from '../help/section.ts';
import { home } from '../home/section.ts';
import { projects } from '../projects/section.ts';
import { settings } from '../settings/section.ts';

/**
 * Collects the page events in order of arrival, so that a test can read them from the hidden
 * output in the sidebar.
 */
const heard = signal<string[]>([]);
const memorySyncHidden = signal(true);
const draft = signal('');

/**
 * The key doubles as the heading, so a test's `title()` returns it: 'updates' for the updates
 * view.
 */
function bareView(key: ViewKey): View {
  return { key, Screen: () => <Heading>{key}</Heading> };
}

function Task() {
  return (
    <>
      <Heading>nativeAgent</Heading>
      <input aria-label="Draft" onInput={({ currentTarget }) => (draft.value = currentTarget.value)} />
    </>
  );
}

const agents: Section = {
  views: [bareView('nativeAgents'), bareView('nativeModels'), { key: 'nativeAgent', Screen: Task }],
  SidebarLink: () => <output hidden>{heard.value.join(' ')}</output>,
  saveDraft: async () => draft.value === '',
  start() {
    for (const name of ['vextal:agents-opened', 'vextal:open-active-task', 'vextal:link-folder'] as const) {
      // Builds a new array because a signal notifies on a changed reference, which a push would
      // not give. An event without a run id is noted with empty brackets, as in
      // `vextal:link-folder()`.
      on(name, (detail) => (heard.value = [...heard.value, `${name}(${detail?.runId ?? ''})`]));
    }
    // This event has two handlers: the loop above notes it, and this one also opens the task view.
    on('vextal:open-active-task', () => showView('nativeAgent'));
  },
};

const others: Section = {
  views: [
    ...(['integrations', 'memory', 'updates'] as const).map(bareView),
    { ...bareView('feryl'), itemHidden: memorySyncHidden },
  ],
  start() {
    bridge.onMemoryState((state) => (memoryState.value = state));
    bridge.onAppUpdateState((state) => (appUpdateSnapshot.value = state));
    // The item starts out hidden, and the first report reveals it for the rest of the page's life.
    bridge.feryl.onReport(() => (memorySyncHidden.value = false));
  },
  async load() {
    // A failed read becomes null, which keeps it apart from an empty answer: both give an empty
    // list, but the first ends as 'error' and the second as 'ready'.
    const statuses = await bridge.getIntegrations().catch(() => null);
    latestIntegrationStatuses.value = statuses ?? [];
    integrationInventoryState.value = statuses ? 'ready' : 'error';
  },
};

openManager([
  home,
  settings,
  account,
  help,
  { ...projects, views: [bareView('projects')], start() {} },
  agents,
  others,
]);
