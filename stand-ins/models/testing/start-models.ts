import { join } from 'node:path';
import type { ModelEndpoint, ModelSpec } from '@tarrowind/shared/agent/views/models.ts';
import { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import type { ModelPorts } from '@tarrowind/shared/network/address-map.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { onTestFinished } from 'vitest';
import { type ModelServer, type ModelServerOptions, serveModels } from '../server.ts';

export const PROTOCOLS = WireProtocol.options;

const ENDPOINT_ID = '6f0c1c52-7a3e-4d1b-9c55-0b1d6e2a4f10';

export interface Models extends ModelServer {
  /** A connection to this server, ready to be approved. It has a key when the server asks for one. */
  endpoint(protocol?: WireProtocol, changes?: Partial<ModelEndpoint>): ModelEndpoint;
  /** One of its plays as the model of a run, at one and two dollars a million tokens. */
  model(play: string, protocol?: WireProtocol, changes?: Partial<ModelSpec>): ModelSpec;
}

/**
 * A model server in the running test's process, until the test has finished.
 *
 * @example
 * const models = await startModels({ plays: { greets: () => ({ text: 'Hi.' }) } });
 * createProviderAdapter({ protocol, endpoint: models.endpoint(protocol).baseUrl, apiKey: '' });
 */
export async function startModels(options: ModelServerOptions = {}): Promise<Models> {
  const server = await serveModels(options);
  onTestFinished(server.close);
  const endpoint: Models['endpoint'] = (protocol = 'openai-chat', changes) => ({
    id: ENDPOINT_ID,
    name: 'Stand-in models',
    baseUrl: `${server.url}/${protocol === 'google-gemini' ? 'v1beta' : 'v1'}`,
    protocol,
    kind: options.kind && options.kind !== 'provider' ? options.kind : 'openai-compatible',
    auth: options.key ? 'bearer' : 'none',
    privateNetwork: true,
    localInference: false,
    models: [],
    ...changes,
  });
  const model: Models['model'] = (play, protocol = 'openai-chat', changes) => ({
    provider: 'endpoint',
    protocol,
    model: play,
    endpointId: ENDPOINT_ID,
    maxOutputTokens: 4096,
    inputUsdPerMillion: 1,
    outputUsdPerMillion: 2,
    ...changes,
  });
  return Object.assign(server, { endpoint, model });
}

/**
 * Leads the providers' public hosts and the ports of local discovery to these servers, for this process and its
 * children; nothing answers at the others. Call it after `startStandIn`, where a test has both.
 */
export async function leadToModels(servers: Partial<Record<keyof ModelPorts, ModelServer>>): Promise<void> {
  process.env.VEXTAL_STAND_IN ??= join(temporaryFolder(), 'stand-in.json');
  const file = process.env.VEXTAL_STAND_IN;
  const models = Object.fromEntries(Object.entries(servers).map(([name, { port }]) => [name, port]));
  await replaceFile(file, JSON.stringify({ ...((await readJsonFile(file)) as object), models }));
}
