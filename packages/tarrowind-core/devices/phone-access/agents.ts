/** Which coding agents can be driven now, and how the service is told. */
import type { CachedCliStatus } from '../../agent/cli/probes/status-cache.ts';
import type { Provider } from './commands/command.ts';

/** As one pass found them. Codex counts as signed in: its session finds out, and says so itself. */
export type Agents = Record<Provider, CachedCliStatus>;

export const NOT_AVAILABLE: CachedCliStatus = { executable: null, signedIn: false };

/** `listsOwnChats`: only a service that takes the user's own chats knows of continuing them, and of the other agents. */
export function capabilitiesOf(agents: Agents, service: { listsOwnChats: boolean; takesApprovals: boolean }): string[] {
  const always = ['start', 'send', 'interrupt'];
  const ofCodex = service.listsOwnChats ? [...always, 'adopt'] : always;
  const ofOthers = service.listsOwnChats ? [...ofCodex, ...(service.takesApprovals ? ['approve'] : [])] : [];
  const offered = (name: string, { executable, signedIn }: CachedCliStatus, kinds: string[]) =>
    executable && signedIn ? kinds.map((kind) => `${name}.${kind}`) : [];
  return [
    ...offered('codex', agents.codex, ofCodex),
    ...offered('claude', agents['claude-code'], ofOthers),
    ...offered('cursor', agents.cursor, ofOthers),
  ];
}
