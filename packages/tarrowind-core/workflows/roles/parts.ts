/*
 * Passes one set of long-lived objects to the functions that release, refresh, host and disable
 * roles, so that they work on the same hosts and held roles; what belongs to one folder comes
 * separately, as a RoleSession.
 */
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { NativeAgentService } from '../../agent/service/native-agent-service.ts';
import type { RecipientPolicyRegistry } from '../children/policies/registry.ts';
import type { GrantValidity } from './grants/validity.ts';
import type { RoleHosts } from './hosts.ts';
import type { RoleSessions } from './sessions.ts';
import type { RoleAttention } from './status/attention.ts';

/** What the manager keeps for all folders, and its operations share. */
export interface RoleParts {
  log: Logger;
  agent: NativeAgentService;
  sessions: RoleSessions;
  validity: GrantValidity;
  hosts: RoleHosts;
  attention: RoleAttention;
  recipients: RecipientPolicyRegistry;
}
