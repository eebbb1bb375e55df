/*
 * Gives every supported host its driver, with Claude Code and Codex sharing one class that is told
 * which of them it serves.
 */
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import type { IntegrationSession } from './hosts/integration-session.ts';
import { AntigravityDriver } from './ide/antigravity/driver.ts';
import { CursorDriver } from './ide/cursor/driver.ts';
import { MarketplaceDriver } from './marketplace/driver.ts';
import type { HostDriver } from './plans/host-driver.ts';
import type { ReleaseSource } from './releases/release-source.ts';

/**
 * As a full record, it does not compile if a host id has no driver.
 */
export type HostDrivers = Record<IntegrationHostId, HostDriver>;

/**
 * All drivers share the one session and release source passed in.
 */
export function createDrivers(session: IntegrationSession, releases: ReleaseSource): HostDrivers {
  return {
    'claude-code': new MarketplaceDriver(session, releases, 'claude-code'),
    codex: new MarketplaceDriver(session, releases, 'codex'),
    cursor: new CursorDriver(session, releases),
    antigravity: new AntigravityDriver(session, releases),
  };
}
