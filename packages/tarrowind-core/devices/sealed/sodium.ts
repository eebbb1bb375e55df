/** All the cryptography between devices: libsodium's public-key box and its hash. */

export const KEY_BYTES = 32;
export const NONCE_BYTES = 24;

export interface SodiumPrimitives {
  random(length: number): Uint8Array;
  keyPair(): { publicKey: Uint8Array; secretKey: Uint8Array };
  box(message: Uint8Array, nonce: Uint8Array, recipientKey: Uint8Array, secretKey: Uint8Array): Uint8Array;
  /** Fails unless the sender's key made it. */
  open(ciphertext: Uint8Array, nonce: Uint8Array, senderKey: Uint8Array, secretKey: Uint8Array): Uint8Array;
  /** 32 bytes. */
  hash(bytes: Uint8Array): Uint8Array;
}

/** The library takes 18 MB, so it is loaded only where devices are really used. */
export async function loadSodium(): Promise<SodiumPrimitives> {
  const { default: sodium } = await import('libsodium-wrappers');
  await sodium.ready;
  return {
    random: (length) => sodium.randombytes_buf(length),
    keyPair() {
      const { publicKey, privateKey } = sodium.crypto_box_keypair();
      return { publicKey, secretKey: privateKey };
    },
    box: (...inputs) => sodium.crypto_box_easy(...inputs),
    open: (...inputs) => sodium.crypto_box_open_easy(...inputs),
    hash: (bytes) => sodium.crypto_generichash(32, bytes, null),
  };
}

/** Base64url without padding. */
export function encode(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64url');
}

/** Undefined unless the text is the one way to write its bytes, and they are as many as wanted. */
export function decode(text: unknown, length?: number): Uint8Array | undefined {
  // `Buffer` skips what it cannot read, and ignores the spare bits of a last, short group.
  if (typeof text !== 'string' || text === '' || /[^\w-]/.test(text)) return undefined;
  const bytes = Buffer.from(text, 'base64url');
  const groups = Math.floor(text.length / 4);
  const endsRightly = encode(bytes.subarray(groups * 3)) === text.slice(groups * 4);
  return endsRightly && (length === undefined || bytes.length === length) ? bytes : undefined;
}

/** What a box holds, if it was made by the sender's key for this one, and is JSON in well-formed UTF-8. Fails otherwise. */
export function openJson(
  sodium: SodiumPrimitives,
  sealed: { ciphertext: unknown; nonce: unknown },
  senderKey: string,
  secretKey: string,
): unknown {
  const [ciphertext, nonce] = [decode(sealed.ciphertext), decode(sealed.nonce, NONCE_BYTES)];
  const [from, own] = [decode(senderKey, KEY_BYTES), decode(secretKey, KEY_BYTES)];
  if (!ciphertext || !nonce || !from || !own) throw new Error('Not a box');
  const plaintext = sodium.open(ciphertext, nonce, from, own);
  try {
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(plaintext));
  } finally {
    plaintext.fill(0);
  }
}

/** Boxes bytes under a fresh nonce. Fails for a key that is none. */
export function sealBytes(
  sodium: SodiumPrimitives,
  plaintext: Uint8Array,
  recipientKey: string,
  secretKey: string,
): { nonce: string; ciphertext: string } {
  const [to, own] = [decode(recipientKey, KEY_BYTES), decode(secretKey, KEY_BYTES)];
  if (!to || !own) throw new Error('Not a key');
  const nonce = sodium.random(NONCE_BYTES);
  return { nonce: encode(nonce), ciphertext: encode(sodium.box(plaintext, nonce, to, own)) };
}
