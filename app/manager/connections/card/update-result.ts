/** Which of the remembered results of updates still speaks for an agent. */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import {
  type AutoUpdateHostState,
  type AutoUpdateKind,
  type AutoUpdateResult,
  tellsOfCursorOwnership,
} from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { isChecked, isInstalled } from './agent-status.ts';
import type { ManualEvidence } from './manual-evidence.ts';

/**
 * Six hours in milliseconds, 21,600,000; isFresh counts that exact age as fresh.
 */
export const UPDATE_RESULT_FRESH_MS = 6 * 3_600_000;
/** A clock may have been set back a little since. */
const CLOCK_SLACK_MS = 5 * 60_000;

export interface UpdateHistory {
  auto?: AutoUpdateHostState | undefined;
  manual?: ManualEvidence | undefined;
}

export function currentUpdateResult(
  agent: IntegrationInspection,
  { auto, manual }: UpdateHistory,
  now: number,
): AutoUpdateResult | undefined {
  const last = auto?.lastResult;
  // Age is measured from the last check where that time is known, and otherwise from the result
  // itself.
  const byItself = last && isFresh(auto.lastCheckedAt ?? last.at, now) ? last : undefined;
  // Evidence counts only for the version now installed, so it lapses once another version is
  // found.
  const byHand = manual?.version === agent.vextalVersion && isFresh(manual.at, now) ? manual : undefined;
  // The automatic result must be strictly newer to win. If only one is fresh, that one is taken.
  const result =
    byItself && byHand && Date.parse(byItself.at) > Date.parse(byHand.at) ? byItself : (byHand ?? byItself);
  if (!result || isDisproved(result.kind, agent)) return undefined;
  // A block no longer matters once the installed plugin is known to be current.
  if (result.kind === 'blocked' && isInstalled(agent) && isKnownCurrent(agent)) return undefined;
  const isPaused = agent.hostId === 'cursor' && tellsOfCursorOwnership(result);
  // Changes the kind on a copy, so the remembered result stays as it was.
  return isPaused ? { ...result, kind: 'skipped-ownership-unresolved' } : result;
}

export function isFresh(at: string, now: number, lifeMs = UPDATE_RESULT_FRESH_MS): boolean {
  const age = now - Date.parse(at);
  // A time that cannot be parsed gives NaN, which fails both comparisons and so is not fresh.
  return age >= -CLOCK_SLACK_MS && age <= lifeMs;
}

/** The check missed something that the inspection has found since. */
export function isDisproved(kind: AutoUpdateKind, agent: IntegrationInspection): boolean {
  if (kind === 'skipped-not-installed') return isInstalled(agent);
  if (kind === 'skipped-host-not-detected') return agent.detected;
  return kind === 'skipped-inspection-unavailable' && isChecked(agent);
}

export function isKnownCurrent({ publishedVersion, updateAvailable }: IntegrationInspection): boolean {
  // An unknown published version is not proof of being current, even if no update is reported.
  return publishedVersion !== undefined && !updateAvailable;
}
