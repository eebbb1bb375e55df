/** What can be said of our plugin in Claude Code or Codex when the agent's program is not found. */
import { realpath } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { FoundAgent } from '../../hosts/find-agent.ts';
import { type Leftovers, remainingLeftovers, unprovenLeftovers } from '../../hosts/inspection.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { windowsCodexStoreAppInstalled } from '../../hosts/windows-programs.ts';
import { wayFromHome } from '../../inventory/agent-folder.ts';
import {
  claudeCacheHasLiveVersion,
  claudeSettingsListProductPlugin,
  codexConfigMentionsLegacyCache,
  directoryHasEntries,
} from '../../inventory/leftover-files.ts';
import { prepareLegacyCliLauncherMigration } from '../../launcher/legacy-launchers.ts';

/**
 * Goes with `installed: false`, and only if the search turned up an `applicationPath` but no
 * remains of the plugin.
 */
const ONLY_CLAUDE_DESKTOP = new Failure(
  UNEXPLAINED,
  'Claude desktop is installed. Tarrowind needs the separately installed Claude Code CLI to manage this integration. Locate an existing claude command or open CLI setup, then refresh. The desktop Code tab can be used independently.',
);
const ONLY_CODEX_STORE_APP = new Failure(
  UNEXPLAINED,
  'The Codex desktop app (Microsoft Store) is installed, but its package does not let Tarrowind run the bundled codex CLI. Install the Codex CLI (npm install -g @openai/codex), then Refresh to let Tarrowind manage Vextal for Codex.',
);

/**
 * Both helpers are async, so whatever throws in them arrives here as a rejection and goes to
 * `unprovenLeftovers` instead of to the caller.
 */
export function inspectUndetectedIntegration(session: IntegrationSession, found: FoundAgent): Promise<Leftovers> {
  return (found.host.hostId === 'codex' ? leftInCodex : leftInClaudeCode)(session, found).catch(unprovenLeftovers);
}

async function leftInClaudeCode(
  session: IntegrationSession,
  { host, applicationPath }: FoundAgent,
): Promise<Leftovers> {
  const { home } = session;
  const legacyMarketplace = ['.vextal', 'claude', 'marketplace', 'vextal'];
  // One trace is enough. The checks run one after another and end at the first hit, so the legacy
  // launcher is looked at only if the cache, the old marketplace folder and the settings gave
  // nothing.
  const remains =
    (await claudeCacheHasLiveVersion(home)) ||
    (await directoryHasEntries(home, legacyMarketplace, 'legacy Claude Code Vextal marketplace')) ||
    (await claudeSettingsListProductPlugin(home)) ||
    (await prepareLegacyCliLauncherMigration(session, 'claude-code'));
  if (remains) return remainingLeftovers(host);
  // Spreading a missing path adds no key, so without the desktop app the result is just `{
  // installed: false }`.
  return { installed: false, ...(applicationPath && { failure: ONLY_CLAUDE_DESKTOP }) };
}

async function leftInCodex(session: IntegrationSession, { host }: FoundAgent): Promise<Leftovers> {
  const { home, env } = session;
  const realHome = await realpath(home);
  // A variable of blanks counts as unset: `"  "` is trimmed to an empty string, and `||`, unlike
  // `??`, then passes on to `.codex` in the home.
  const codexHome = env.CODEX_HOME?.trim() || join(home, '.codex');
  // A relative path is not resolved, since that would depend on this process's working folder. It
  // ends like a folder outside the home.
  const way = isAbsolute(codexHome) ? wayFromHome(home, realHome, resolve(codexHome)) : undefined;
  // `null` and not `false`: no file has been looked at yet, so nothing can be said either way.
  if (way === undefined) {
    const text =
      'Codex executable was not found and the configured CODEX_HOME is outside the safely inspectable user home.';
    return { installed: null, failure: new Failure(UNEXPLAINED, text) };
  }
  // An empty way would split into one empty segment, which the filter drops; `.codex` gives
  // `['.codex']`.
  const segments = way.split('/').filter(Boolean);
  const remains =
    (await codexConfigMentionsLegacyCache(realHome, segments)) ||
    (await prepareLegacyCliLauncherMigration(session, 'codex'));
  if (remains) return remainingLeftovers(host);
  // The Store app is asked for last, as it matters only for the message: `installed` is `false`
  // with it or without.
  return { installed: false, ...((await windowsCodexStoreAppInstalled(session)) && { failure: ONLY_CODEX_STORE_APP }) };
}
