import type { WebTab } from '@tarrowind/shared/app-records/memory-sync.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';

/** The address of the account's memory-sync page on the service's site. */
export function memorySyncWebLink(site: string | undefined, accountId: string, tab: WebTab): string | undefined {
  if (!accountId) return undefined;
  return URL.parse(`/app/${encodeURIComponent(accountId)}/feryl?tab=${tab}`, site ?? buildSettings.siteUrl)?.href;
}
