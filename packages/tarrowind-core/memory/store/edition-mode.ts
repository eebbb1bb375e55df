import type { MemorySyncMode } from '@tarrowind/shared/app-records/memory-sync.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import type { FerylStatus } from '../../engine/api/operations/feryl.ts';

export interface EditionMode {
  mode: MemorySyncMode;
  status: FerylStatus | null;
  /** Why the mode is "unknown". */
  error: string | null;
}

/** Never fails. */
export async function readMemorySyncMode(api: Pick<ApiClient, 'ferylStatus'>): Promise<EditionMode> {
  try {
    const status = await api.ferylStatus();
    if (!status?.enrolled || !status.project_id) return { mode: 'none', status, error: null };
    return { mode: status.active === true ? 'feryl' : 'paid', status, error: null };
  } catch (error) {
    return { mode: 'unknown', status: null, error: errorMessage(error) };
  }
}
