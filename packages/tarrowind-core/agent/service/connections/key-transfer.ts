/** A key goes from one paired device to another only for a destination that both have approved alike. */

import { DeviceFailure } from '@tarrowind/shared/agent/device-refusal.ts';
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import type { DeviceCode } from '@tarrowind/shared/failures/host-code-messages.ts';
import { endpointFingerprint } from '../../connections/approval.ts';
import { isProviderKey } from '../../providers/provider-key.ts';
import type { Endpoints } from './endpoints.ts';
import type { ProviderKeys, StoredKeyStatus } from './provider-keys.ts';

/**
 * The fingerprint says which destination the key was meant for; the receiver compares it with its
 * own approved endpoint.
 */
export interface KeyInTransfer {
  endpointId: string;
  fingerprint: string;
  key: string;
}

export class KeyTransfer {
  readonly #endpoints: Endpoints;
  readonly #keys: ProviderKeys;

  constructor(endpoints: Endpoints, keys: ProviderKeys) {
    this.#endpoints = endpoints;
    this.#keys = keys;
  }

  /**
   * Reads the key through #readKey and sends the fingerprint of the endpoint as approved here.
   * Whatever fails in there becomes the same plain rejection.
   */
  async exportApprovedEndpointKey(
    cwd: string,
    endpointId: string,
  ): Promise<KeyInTransfer & { protocol: WireProtocol }> {
    const { endpoint, key } = await this.#readKey(cwd, endpointId).catch(() => Promise.reject(rejected()));
    // Stands outside the catch above, so this one rejection keeps its code and a missing key can
    // be told from the rest.
    if (!isProviderKey(key)) throw rejected('NATIVE_DEVICE_KEY_MISSING');
    return { endpointId, fingerprint: endpointFingerprint(endpoint), protocol: endpoint.protocol, key };
  }

  /**
   * The receiver's own approved endpoint decides where the key is stored; from the sender come
   * only the id, the fingerprint and the key.
   */
  async importApprovedEndpointKey(cwd: string, sent: KeyInTransfer): Promise<StoredKeyStatus> {
    try {
      const [folder] = await this.#endpoints.open({ cwd });
      const { endpoint } = await this.#endpoints.endpoint(folder.identity, sent.endpointId);
      // Must precede the write, so that a key for another destination is never stored.
      if (endpointFingerprint(endpoint) !== sent.fingerprint) throw rejected();
      const status = await this.#keys.write(folder, endpoint, sent.key);
      // Catches a change of user or destination during the write, and then gives a rejection
      // instead of the status.
      await this.#endpoints.recheck(folder, endpoint);
      return status;
    } catch {
      throw rejected();
    }
  }

  /**
   * Rechecks on both sides of the read, so the key is handed out only if owner and destination
   * were the same before and after it.
   */
  async #readKey(cwd: string, endpointId: string) {
    const [folder] = await this.#endpoints.open({ cwd });
    const { endpoint } = await this.#endpoints.endpoint(folder.identity, endpointId);
    await this.#endpoints.recheck(folder, endpoint);
    const key = await this.#keys.read(folder.identity, endpoint);
    await this.#endpoints.recheck(folder, endpoint);
    return { endpoint, key };
  }
}

/** One message for every reason: it may reach the other device. */
function rejected(code?: DeviceCode): Error {
  return new DeviceFailure('Provider credential transfer rejected', code);
}
