/** What one part of the page tells another that it does not import. */
import type { ActiveTaskTarget } from '../../windows/bridge/records/navigation.ts';

export interface TaskTarget extends ActiveTaskTarget {
  /** Set when the tray or the sidebar asks, and not a workflow. */
  source?: 'menu';
}

export interface PageEvents {
  'vextal:agents-opened': null;
  'vextal:open-active-task': ActiveTaskTarget | null;
  /** Asks Projects to start its "Link a folder". */
  'vextal:link-folder': null;
  /** An agent's panel asks for the project picker; without a root the user chooses the folder. */
  'vextal:project-link-request': { root?: string } | null;
  /** The picker's answers: the folder that is now the agents' workspace, or why it did not open. */
  'vextal:project-linked': { root: string };
  'vextal:project-link-error': { message: string };

  /** The agents' folder or the sign-in is about to change. Listeners still find the old folder's state. */
  'vextal:context-reset': { cancelRuns: boolean; preserveAgentDraft: boolean };
  'vextal:model-saved': { cwd: string; model: { endpointId: string; model: string } };
  /** Shows "Your models"; with a source, also the form for a new model of that kind. */
  'vextal:open-model-settings': { source?: 'api' | 'local' } | null;
  'vextal:return-to-agent': null;
  /** Asks for a task of any folder. Once that folder is chosen and ready, `vextal:select-native-task` follows. */
  'vextal:open-native-task': TaskTarget;
  'vextal:select-native-task': TaskTarget;
}

export function send<Name extends keyof PageEvents>(name: Name, detail: PageEvents[Name]): void {
  document.dispatchEvent(new CustomEvent(name, { detail }));
}

export function on<Name extends keyof PageEvents>(name: Name, listener: (detail: PageEvents[Name]) => void): void {
  document.addEventListener(name, (event) => listener((event as CustomEvent).detail));
}
