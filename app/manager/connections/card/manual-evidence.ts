/** What an update that the user asked for has shown about an agent. The page keeps it, and never stores it. */
import type { IntegrationApplyResult, IntegrationPlan } from '@tarrowind/shared/app-records/integrations.ts';
import { hostDisplayName } from '../../../windows/bridge/records/hosts.ts';

export interface ManualEvidence {
  kind: 'succeeded' | 'skipped-up-to-date';
  at: string;
  version: string;
}

const MANAGED_RELEASE_VERSION_RE = /^(0|[1-9]\d*)(\.(0|[1-9]\d*)){2}(-[0-9A-Za-z.-]+)?(\+[0-9A-Za-z.-]+)?$/;
const ALREADY_INSTALLED =
  /^Vextal (\S+) is already installed in (?:(Cursor|Antigravity)|Cursor and exactly matches the signed catalog artifact)\. No update is needed\.$/;

/** An update of Cursor or Antigravity may be blocked just because there is none. */
export function evidenceOfBlockedPlan({ hostId, action, blockedReason }: IntegrationPlan): ManualEvidence | undefined {
  const [, version, host = 'Cursor'] = ALREADY_INSTALLED.exec(blockedReason ?? '') ?? [];
  if (action !== 'update' || host !== hostDisplayName(hostId) || !isRelease(version)) return undefined;
  return { kind: 'skipped-up-to-date', at: new Date().toISOString(), version };
}

/** @param installedVersion as it was read back after the update */
export function evidenceOfAppliedPlan(
  plan: IntegrationPlan,
  result: IntegrationApplyResult,
  installedVersion?: string | null,
): ManualEvidence | undefined {
  const succeeded = result.ok && result.status === 'succeeded' && result.hostId === plan.hostId;
  const version = [plan.targetVersion, installedVersion].find(isRelease);
  if (plan.action !== 'update' || result.action !== 'update' || !succeeded || !version) return undefined;
  return { kind: 'succeeded', at: new Date().toISOString(), version };
}

function isRelease(version: string | null | undefined): version is string {
  return MANAGED_RELEASE_VERSION_RE.test(version ?? '');
}
