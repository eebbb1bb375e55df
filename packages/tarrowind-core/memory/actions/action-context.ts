import type { ApiClient } from '../../engine/api/client.ts';
import type { SyncWorkspace } from '../store/state-file.ts';

/** The workspace that an action is about, and the client of its account. */
export interface ActionContext extends SyncWorkspace {
  api: ApiClient;
}
