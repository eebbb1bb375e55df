/** Binds the user's approval, and with it the saved key, to exactly one destination. */

import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { normalizeEndpointUrl } from './destination.ts';

export interface EndpointApproval {
  accountId: string;
  fingerprint: string;
  approvedAt: string;
}

/** Stored keys and preferences hang on it: the members and their order must never change. */
export function endpointFingerprint(endpoint: ModelEndpoint): string {
  const { id, protocol, auth, privateNetwork } = endpoint;
  const baseUrl = normalizeEndpointUrl(endpoint.baseUrl, privateNetwork);
  const localInference = endpoint.localInference === true;
  return sha256Hex(JSON.stringify({ id, baseUrl, protocol, auth, privateNetwork, localInference }));
}

export function requireEndpointApproval(accountId: string, endpoint: ModelEndpoint, approval?: EndpointApproval): void {
  if (!approval || approval.accountId !== accountId || approval.fingerprint !== endpointFingerprint(endpoint)) {
    throw new Error('Local approval required for this endpoint destination');
  }
}
