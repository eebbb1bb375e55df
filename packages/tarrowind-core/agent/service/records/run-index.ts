/** The lists of an identity's runs: the hundred that are kept, and the ids of earlier ones, which never run again. */
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { AgentStore } from '../../store/agent-store.ts';

/** Both the store key, and the section in which the two lists change. */
export const RUN_INDEX = 'runs';
export const RETIRED_IDS = 'retired-run-ids';
export const MAX_INDEXED_RUNS = 100;
export const MAX_RETIRED_IDS = 4096;

/** Oldest first. */
export function readRunIndex(store: AgentStore, whenDamaged: string): Promise<string[]> {
  return readIds(store, RUN_INDEX, MAX_INDEXED_RUNS, whenDamaged);
}

export function readRetiredIds(store: AgentStore): Promise<string[]> {
  return readIds(store, RETIRED_IDS, MAX_RETIRED_IDS, 'Native retry history requires review');
}

async function readIds(store: AgentStore, key: string, most: number, whenDamaged: string): Promise<string[]> {
  const ids = (await store.read(key)) ?? [];
  if (!Array.isArray(ids) || ids.length > most || !ids.every(isUuid) || !areDistinct(ids)) throw new Error(whenDamaged);
  return ids;
}
