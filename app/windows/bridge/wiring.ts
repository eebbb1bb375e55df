/** Where a contract meets the desktop layer: the members that it gives a page, and what comes back from them. */

import type { BridgeTree } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { type Contract, isMember, type Member } from './define.ts';

export interface WindowRequest {
  channel: string;
  /** Unchecked: the page's types protect nobody. */
  args: unknown[];
}

/** The members of the global that the desktop layer makes for a window. */
export function bridgeTree(contract: Contract): BridgeTree {
  return Object.fromEntries(
    Object.entries(contract).map(([name, entry]) => [name, isMember(entry) ? entry.kind : bridgeTree(entry)]),
  );
}

/** Every member of a contract by its path, such as "ready" or "feryl.view". */
export function membersOf(contract: Contract): Map<string, Member> {
  return new Map(
    Object.entries(contract).flatMap(([name, entry]): [string, Member][] =>
      isMember(entry) ? [[name, entry]] : [...membersOf(entry)].map(([path, member]) => [`${name}.${path}`, member]),
    ),
  );
}

/**
 * Makes the function that tells which request a window's member sent, and with which arguments. The arguments are
 * shaped here and not in the page, so that a page cannot get around it.
 *
 * @example
 * requestReader(managerContract)('feryl.openWeb', ['plans']) // { channel: 'tarrowind:feryl:openWeb', args: [{ tab: 'plans' }] }
 */
export function requestReader(contract: Contract): (path: string, values: readonly unknown[]) => WindowRequest {
  const members = membersOf(contract);
  return (path, values) => {
    const member = members.get(path);
    if (!member || member.kind === 'listen')
      throw new Failure(UNEXPLAINED, 'This request is not available from this window.');
    return { channel: member.channel, args: member.shape(...values) };
  };
}
