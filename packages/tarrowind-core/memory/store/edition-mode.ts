/*
 * Turns the service's status into a mode, and a failed call into a mode of its own.
 */
import type { MemorySyncMode } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import type { FerylStatus } from '../../engine/api/operations/feryl.ts';

export interface EditionMode {
  mode: MemorySyncMode;
  status: FerylStatus | null;
  /** What left the mode "unknown". */
  failure?: unknown;
}

/** Never fails. */
export async function readMemorySyncMode(api: Pick<ApiClient, 'ferylStatus'>): Promise<EditionMode> {
  try {
    const status = await api.ferylStatus();
    // Being enrolled without a project also counts as "none".
    if (!status?.enrolled || !status.project_id) return { mode: 'none', status };
    // Only an exact `true` gives "feryl"; a missing `active` gives "paid".
    return { mode: status.active === true ? 'feryl' : 'paid', status };
  } catch (failure) {
    return { mode: 'unknown', status: null, failure };
  }
}
