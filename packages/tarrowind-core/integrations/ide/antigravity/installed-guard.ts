/** What a plugin root held at the preview. No plan changes a root that holds something else by now. */
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { telling } from '../../failures.ts';
import { isSameIdentity, readDirectoryIdentity, readDirectoryState } from '../../files/entry-identity.ts';
import { type PinnedPlugin, pinAntigravityPlugin, readAntigravityPluginVersion } from './owned-plugin.ts';
import { antigravityPluginDestination, type InstallMode } from './plugin-roots.ts';
import { recoverAntigravityOuterTransaction } from './settle-all.ts';

const LABEL = 'installed Antigravity Vextal plugin';

/**
 * Made at the preview and handed back to `assertAntigravityInstalledGuard` before a change. It
 * remembers the resolved path as well as the plugin, so a root that has moved is noticed too.
 */
export interface AntigravityInstalledGuard {
  readonly installMode: InstallMode;
  readonly destination: string;
  /** Absent where the root had none. */
  readonly plugin: PinnedPlugin | undefined;
}

type Guards = Record<InstallMode, AntigravityInstalledGuard>;

/** The guards of both roots, once all that was unfinished in them is settled. */
export async function captureAntigravityInstalledGuards(home: string): Promise<Guards> {
  // Recovery goes first because it can move folders, and an identity pinned before it might no
  // longer match. A failure of either step passes through the same `telling`.
  const guards = recoverAntigravityOuterTransaction(home).then(() => pinAntigravityInstalledGuards(home));
  return guards.catch(telling(agentFailures.antigravity.blocked));
}

/**
 * Settles nothing itself, so callers recover first. One root that cannot be pinned rejects the
 * whole call, even if the other is in order.
 */
export async function pinAntigravityInstalledGuards(home: string): Promise<Guards> {
  return {
    'managed-ide': await pinAntigravityInstalledGuard(home, 'managed-ide'),
    agy: await pinAntigravityInstalledGuard(home, 'agy'),
  };
}

async function pinAntigravityInstalledGuard(
  home: string,
  installMode: InstallMode,
): Promise<AntigravityInstalledGuard> {
  const destination = await antigravityPluginDestination(home, installMode);
  // A missing folder is an ordinary answer and gives no plugin. A folder that is there must pass
  // `pinAntigravityPlugin`, whose rejection goes on to the caller.
  const isMissing = (await readDirectoryState(destination, LABEL)) === 'missing';
  return { installMode, destination, plugin: isMissing ? undefined : await pinAntigravityPlugin(destination, LABEL) };
}

export async function assertAntigravityInstalledGuard(home: string, guard: AntigravityInstalledGuard): Promise<void> {
  const { installMode, destination, plugin } = guard;
  // Comes first because the checks below look at the remembered path and would not notice that the
  // root now lies elsewhere.
  if ((await antigravityPluginDestination(home, installMode)) !== destination) {
    throw new Error('Antigravity plugin path changed after preview; Tarrowind left the installed plugin untouched');
  }
  const refusal = (what: string) => new Error(`${what}; Tarrowind left it untouched`);
  const isMissing = (await readDirectoryState(destination, LABEL)) === 'missing';
  // Nothing at the preview means nothing is allowed now: a folder made since then is refused,
  // whatever it holds.
  if (!plugin) {
    if (isMissing) return;
    throw refusal('An Antigravity Vextal plugin appeared after preview');
  }
  // A function, because the identity is read afresh before and after the version.
  const isSame = async () => isSameIdentity(await readDirectoryIdentity(destination, LABEL), plugin.identity);
  if (isMissing) throw refusal('The installed Antigravity Vextal plugin disappeared after preview');
  if (!(await isSame())) throw refusal('The installed Antigravity Vextal plugin changed after preview');
  if ((await readAntigravityPluginVersion(destination, LABEL)) !== plugin.version) {
    throw refusal('The installed Antigravity Vextal version changed after preview');
  }
  // Ties the version to the pinned folder: had another folder taken its place during the read, the
  // version would be that one's.
  if (!(await isSame())) throw refusal('The installed Antigravity Vextal plugin changed during revalidation');
}
