/** A stored value's file: its JSON under AES-256-GCM, bound to its scope and key. */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

const VERSION = 1;
const CIPHER = 'aes-256-gcm';
/** Unless told, Node takes a tag of as few as four bytes. */
const OPTIONS = { authTagLength: 16 };

interface AgentStoreEnvelope {
  version: number;
  iv: string;
  tag: string;
  data: string;
}

export function sealValue(secret: Buffer, place: string, json: string): string {
  const iv = randomBytes(12);
  const cipher = createCipheriv(CIPHER, secret, iv, OPTIONS).setAAD(Buffer.from(`${place}:${VERSION}`));
  const data = cipher.update(json, 'utf8').toString('base64');
  cipher.final();
  // Base64 needs no escapes, so megabytes of it are spared the search for them.
  return `{"version":${VERSION},"iv":"${iv.toString('base64')}","tag":"${cipher.getAuthTag().toString('base64')}","data":"${data}"}`;
}

/** Fails, with whatever error, unless the text was sealed with this key for this place. */
export function openValue(secret: Buffer, place: string, text: string): unknown {
  const { version, iv, tag, data }: AgentStoreEnvelope = JSON.parse(text);
  if (version !== VERSION) throw new Error('Unknown envelope version');
  const decipher = createDecipheriv(CIPHER, secret, Buffer.from(iv, 'base64'), OPTIONS)
    .setAAD(Buffer.from(`${place}:${VERSION}`))
    .setAuthTag(Buffer.from(tag, 'base64'));
  const json = decipher.update(Buffer.from(data, 'base64'));
  decipher.final();
  return JSON.parse(json.toString());
}
