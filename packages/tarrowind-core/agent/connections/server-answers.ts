/** Reads what a model server says about itself, which is an outsider’s word. */
import { parseJson } from '@tarrowind/shared/json.ts';
import { readBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import type { ModelResponse } from '../providers/contract.ts';

/** Undefined for a body that is missing, too large, broken off or no JSON. */
export async function readJsonBounded(response: ModelResponse, maxBytes = 1_000_000): Promise<unknown> {
  const bytes = await readBodyUpTo(response, maxBytes).catch(() => undefined);
  return bytes && bytes.length <= maxBytes ? parseJson(new TextDecoder().decode(bytes)) : undefined;
}

export function contextLengthValue(value: unknown): number | null {
  return typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= 1_000_000_000 ? value : null;
}
