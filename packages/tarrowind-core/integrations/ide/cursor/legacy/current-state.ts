/** Takes a snapshot from all the places that have a say in it, and tells later whether it still holds. */
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { prepareLegacyCliLauncherMigration } from '../../../launcher/legacy-launchers.ts';
import { queryCursorLegacyVsixIdentity } from '../owners/legacy-extension.ts';
import { captureCursorLegacyCompatibilityCacheDirectories } from '../owners/retired-imports.ts';
import { type CursorLegacySnapshot, captureCursorLegacyWiring, sameCursorLegacySnapshot } from './snapshot.ts';

/** "wiring" is for plans that leave the launcher and the extension's registration alone. */
export type LegacyScope = 'everything' | 'wiring';

export interface ScopedLegacySnapshot extends CursorLegacySnapshot {
  scope: LegacyScope;
}

export async function captureCursorLegacySnapshot(
  session: IntegrationSession,
  scope: LegacyScope,
): Promise<ScopedLegacySnapshot> {
  const { home } = session;
  const identity = scope === 'everything' ? await queryCursorLegacyVsixIdentity(session) : null;
  const launcher = scope === 'everything' ? await prepareLegacyCliLauncherMigration(session, 'cursor') : undefined;
  const retiredImports = await captureCursorLegacyCompatibilityCacheDirectories(home);
  return { ...(await captureCursorLegacyWiring(home, identity, launcher, retiredImports)), scope };
}

export async function assertCursorLegacySnapshot(
  session: IntegrationSession,
  snapshot: ScopedLegacySnapshot,
): Promise<void> {
  if (sameCursorLegacySnapshot(snapshot, await captureCursorLegacySnapshot(session, snapshot.scope))) return;
  throw new Error('Cursor legacy integration state changed after preview; Tarrowind left the native plugin untouched');
}
