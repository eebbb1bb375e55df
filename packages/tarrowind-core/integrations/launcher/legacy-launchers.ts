/** Recognises the `vextal` command of an earlier installer. Any other file of that name is the user's, and is left alone. */
import { join } from 'node:path';
import type { CodingCliId, IntegrationPlanStep } from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { MAX_METADATA_BYTES, readTextWithIdentity } from '../files/bounded-reads.ts';
import type { FileIdentity } from '../files/entry-identity.ts';
import type { IntegrationSession } from '../hosts/integration-session.ts';
import { CODEX_CACHE_SEGMENTS } from '../inventory/codex-home.ts';
import { normalizeSlashes } from '../inventory/legacy-cache-paths.ts';
import { managedStep } from '../plans/plan.ts';
import type { MarketplaceHostId } from '../releases/release-folders.ts';
import { safeCliLauncherPath } from './launcher-path.ts';
import { nativeCliLauncherScript } from './launcher-scripts.ts';
import { parseLegacyShellLauncher } from './shell-launcher.ts';

/** A legacy launcher as it was at the preview. */
export interface LauncherMigration extends FileIdentity {
  hostId: CodingCliId;
  launcherPath: string;
  /**
   * The whole text as read, kept with the file's device and inode so that an edit or an exchange
   * after the preview can be noticed.
   */
  legacyContent: string;
}

/**
 * Applied to the path below the extensions folder. The version may have no leading zeros:
 * `vextal.vextal-cursor-1.4.0` fits and `vextal.vextal-cursor-01.4.0` doesn't.
 */
const CURSOR_EXTENSION_DISPATCHER =
  /^vextal\.vextal-cursor-(?:0|[1-9]\d*)(?:\.(?:0|[1-9]\d*)){2}(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?\/cursor-plugin\/dist\/cli\/main\.js$/;

/**
 * Has to give the same folder as `CACHE_ROOTS` in the launcher's script, or checks made here would
 * concern another cache than the one the launcher searches. An empty CODEX_HOME counts as unset in
 * both places.
 */
export function nativeCliCacheRoot({ home, env }: IntegrationSession, hostId: MarketplaceHostId): string {
  if (hostId === 'codex') return join(env.CODEX_HOME || join(home, '.codex'), ...CODEX_CACHE_SEGMENTS);
  return join(home, '.claude', 'plugins', 'cache', 'vextal-ai', 'vextal');
}

export function isExactLegacyCliLauncher(session: IntegrationSession, hostId: CodingCliId, text: string): boolean {
  // The form that relies on the user's Node is itself legacy now. The form for the included
  // runtime isn't compared here, so a launcher that has been migrated isn't offered for migration
  // again.
  if (text === nativeCliLauncherScript(hostId)) return true;
  const target = normalizeSlashes(parseLegacyShellLauncher(text) ?? '');
  // The prefix ends in a slash, so a neighbour such as `extensions-old` doesn't pass for
  // `extensions`. What follows must match `rest` from start to end, which allows nothing before or
  // after the expected path.
  const leads = (folder: string, rest: RegExp) => {
    const prefix = normalizeSlashes(`${folder}/`);
    return target.startsWith(prefix) && rest.test(target.slice(prefix.length));
  };
  if (hostId === 'cursor') return leads(join(session.home, '.cursor', 'extensions'), CURSOR_EXTENSION_DISPATCHER);
  // Exactly one folder may stand between cache and `dist`: `0.9.0/dist/cli/main.js` fits,
  // `0.9.0/more/dist/cli/main.js` doesn't.
  if (hostId === 'codex') return leads(nativeCliCacheRoot(session, hostId), /^[^/]+\/dist\/cli\/main\.js$/);
  return leads(join(session.home, '.vextal', 'claude', 'marketplace', 'vextal'), /^dist\/cli\/main\.js$/);
}

export async function prepareLegacyCliLauncherMigration(
  session: IntegrationSession,
  hostId: CodingCliId,
): Promise<LauncherMigration | undefined> {
  // On Windows this is false and on an unusable folder null; either one skips the read and ends in
  // undefined, which means there is nothing to migrate.
  const launcherPath = session.platform !== 'win32' && (await safeCliLauncherPath(session.home));
  const file = launcherPath && (await readTextWithIdentity(launcherPath, MAX_METADATA_BYTES));
  if (!file || !isExactLegacyCliLauncher(session, hostId, file.text)) return undefined;
  return { hostId, launcherPath, legacyContent: file.text, device: file.device, inode: file.inode };
}

export function launcherMigrationStep({
  hostId,
  launcherPath,
}: Pick<LauncherMigration, 'hostId' | 'launcherPath'>): IntegrationPlanStep {
  return managedStep(
    'managed-launcher',
    ['migrate-native-cli-launcher', hostId, launcherPath],
    `Replace the legacy Vextal CLI launcher with the verified native ${codingAgentNames[hostId]} launcher`,
  );
}
