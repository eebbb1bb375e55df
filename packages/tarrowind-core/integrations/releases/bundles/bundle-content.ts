/** The files inside a bundle: their bytes, and the JSON in them. Every refusal is a plain error. */
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { hasExactKeys, isRecord } from '@tarrowind/shared/json.ts';
import type { PluginFiles } from '../../runtime/launcher-contract.ts';

export type Members = Record<string, unknown>;

/** Decoders forgive much, so only the one text that the bytes encode to is accepted. */
export function decodeBundleContent(content: unknown, path: string, maxBytes: number): Buffer {
  if (typeof content !== 'string' || content === '' || content.length > Math.ceil(maxBytes / 3) * 4) {
    throw new Failure(pluginFailures.releaseUntrusted, `bundle file ${path} has invalid content`);
  }
  const bytes = Buffer.from(content, 'base64');
  if (bytes.length === 0 || bytes.length > maxBytes)
    throw new Failure(pluginFailures.releaseUntrusted, `bundle file ${path} has invalid decoded bytes`);
  if (bytes.toString('base64') !== content)
    throw new Failure(pluginFailures.releaseUntrusted, `bundle file ${path} is not canonical base64`);
  return bytes;
}

/** The value of the bytes, or undefined when they are not UTF-8 or not JSON. */
export function parseUtf8Json(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch {
    return undefined;
  }
}

export function jsonObjectIn(files: PluginFiles, path: string): Members {
  const bytes = files.get(path);
  if (!bytes) throw new Failure(pluginFailures.releaseUntrusted, `bundle is missing ${path}`);
  const value = parseUtf8Json(bytes);
  if (value === undefined) throw new Failure(pluginFailures.releaseUntrusted, `${path} is not valid UTF-8 JSON`);
  return objectOr(value, `${path} must contain a JSON object`);
}

export function objectOr(value: unknown, refusal: string): Members {
  if (!isRecord(value)) throw new Failure(pluginFailures.releaseUntrusted, refusal);
  return value;
}

export function withExactKeys(record: Members, keys: readonly string[], subject: string): Members {
  if (!hasExactKeys(record, keys))
    throw new Failure(pluginFailures.releaseUntrusted, `${subject} contains unsupported or missing fields`);
  return record;
}
