import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { geminiApiOrigin } from '@tarrowind/shared/build-settings.ts';
import { AgentStore } from '../../store/agent-store.ts';
import { memoryVault } from '../../testing/memory-vault.ts';
import type { ImageContext } from '../image-operations.ts';

export const PROVIDER_KEY = 'striking-provider-key';

export const GEMINI: ModelEndpoint = {
  id: '6f0c1c52-7a3e-4d1b-9c55-0b1d6e2a4f10',
  name: 'Gemini',
  baseUrl: `${geminiApiOrigin}/v1beta/`,
  protocol: 'google-gemini',
  kind: 'provider',
  auth: 'api_key',
  privateNetwork: false,
  localInference: false,
  models: [],
};

/** The store's key is fixed, so that another process can open the same folder. */
export function imageContext(
  folder: string,
  project: Pick<ImageContext, 'api' | 'accountId' | 'projectId'>,
): ImageContext {
  const vault = memoryVault(new Map([['native-agent:storage:images', Buffer.alloc(32).toString('base64')]]));
  return {
    ...project,
    loginAccountId: project.accountId,
    subject: 'robin',
    cwd: folder,
    store: new AgentStore(folder, vault, 'images'),
    endpoint: async () => GEMINI,
    key: async () => PROVIDER_KEY,
    assertCurrent: async () => {},
  };
}
