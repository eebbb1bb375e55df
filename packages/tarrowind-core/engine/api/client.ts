import { accountOperations } from './operations/account.ts';
import { contextOperations } from './operations/context.ts';
import { decisionOperations } from './operations/decisions.ts';
import { documentOperations } from './operations/documents.ts';
import { featureOperations } from './operations/features.ts';
import { feedOperations } from './operations/feeds.ts';
import { ferylOperations } from './operations/feryl.ts';
import { fileOperations } from './operations/files.ts';
import { memoryOperations } from './operations/memory.ts';
import { planOperations } from './operations/plans.ts';
import { type ApiClientConfig, ApiRequests } from './requests.ts';

function allOperations(api: ApiRequests) {
  return {
    ...accountOperations(api),
    ...contextOperations(api),
    ...decisionOperations(api),
    ...documentOperations(api),
    ...featureOperations(api),
    ...feedOperations(api),
    ...ferylOperations(api),
    ...fileOperations(api),
    ...memoryOperations(api),
    ...planOperations(api),
  };
}

export interface ApiClient extends ReturnType<typeof allOperations> {}

/**
 * The client of the service's API for one account and base address. Its operations are in `operations/`, by subject.
 * A reply's type names the members that the app reads; only the replies about files are checked against theirs.
 *
 * @example await new ApiClient({ baseUrl, accountId, getAccessToken }).listProjects()
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor assigns every member of the interface
export class ApiClient extends ApiRequests {
  constructor(config: ApiClientConfig) {
    super(config);
    Object.assign(this, allOperations(this));
  }
}
