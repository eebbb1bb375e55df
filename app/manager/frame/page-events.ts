/** What one part of the page tells another that it does not import. */
import type { ActiveTaskTarget } from '../../windows/bridge/records/navigation.ts';

interface PageEvents {
  'vextal:agents-opened': null;
  'vextal:open-active-task': ActiveTaskTarget | null;
  /** Asks Projects to start its "Link a folder". */
  'vextal:link-folder': null;
  /** An agent's panel asks for the project picker; without a root the user chooses the folder. */
  'vextal:project-link-request': { root?: string } | null;
  /** The picker's answers: the folder that is now the agents' workspace, or why it did not open. */
  'vextal:project-linked': { root: string };
  'vextal:project-link-error': { message: string };
}

export function send<Name extends keyof PageEvents>(name: Name, detail: PageEvents[Name]): void {
  document.dispatchEvent(new CustomEvent(name, { detail }));
}

export function on<Name extends keyof PageEvents>(name: Name, listener: (detail: PageEvents[Name]) => void): void {
  document.addEventListener(name, (event) => listener((event as CustomEvent).detail));
}
