import { createPublicKey, generateKeyPairSync, sign } from 'node:crypto';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';

/** A new private key in PEM form. */
export function makeReleaseKey(): string {
  return generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString();
}

/** The Ed25519 key that signs what the service publishes: the plugins' catalogs and the app's update manifest. */
export class ReleaseKey {
  readonly id: string;
  readonly publicPem: string;
  readonly #privatePem: string;

  constructor(privatePem: string) {
    const publicKey = createPublicKey(privatePem);
    this.id = `vextal-prod-${sha256Hex(publicKey.export({ type: 'spki', format: 'der' })).slice(0, 16)}`;
    this.publicPem = publicKey.export({ type: 'spki', format: 'pem' }).toString();
    this.#privatePem = privatePem;
  }

  /** The signature in base64. */
  sign(text: string): string {
    return sign(null, Buffer.from(text), this.#privatePem).toString('base64');
  }
}
