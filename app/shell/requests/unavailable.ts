/**
 * The requests of what this version does not have yet. Each stands behind its gate and its checks, and is then refused
 * with a sentence that says so. A feature that arrives takes its line out of `answerUnavailable`, and its function too.
 */
import { phoneAccess } from '../../windows/bridge/areas/projects.ts';
import { requireOnOff, requireWorkspaceRoot } from '../gate/argument-checks.ts';
import { type Handler, type Route, routes } from '../gate/handler.ts';

type Door = Pick<Handler, 'from' | 'changes'>;

const MANAGER: Door = { from: 'manager' };
const MANAGER_CHANGE: Door = { from: 'manager', changes: true };

export function answerUnavailable(): Route[] {
  return withoutPhoneAccess(notYet('Phone access settings'));
}

type Refuse = (door: Door, takes?: number, check?: (...args: unknown[]) => void) => Handler<never>;

function refusal(sentence: string): Refuse {
  return (door, takes = 0, check) => ({
    ...door,
    takes,
    run(args) {
      check?.(...args);
      throw new Error(sentence);
    },
  });
}

function notYet(things: string): Refuse {
  return refusal(`${things} are not available in this version of Tarrowind.`);
}

function withoutPhoneAccess(refuse: Refuse): Route[] {
  return routes(phoneAccess, {
    getRemoteControlSettings: {
      ...MANAGER,
      run: () => ({ available: false, enabled: false, workspace_roots: [], workspace_eligibility: [] }),
    },
    setRemoteControlWorkspace: refuse(MANAGER_CHANGE, 2, (root, enabled) => {
      requireOnOff(enabled, 'Invalid phone-access setting.');
      requireWorkspaceRoot(root);
    }),
  });
}
