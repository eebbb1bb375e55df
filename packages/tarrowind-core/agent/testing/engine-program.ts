/** The engine with the agent on it, in a process of its own. See `spawn-engine.ts`. */
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { buildWorkspaceServices } from '../../context/services.ts';
import { Engine } from '../../control-room/engine.ts';
import { amongStandIns } from '../../control-room/testing/recording-modules.ts';
import { buildAgentServices } from '../service/services.ts';
import { memoryVault } from './memory-vault.ts';

export interface EngineOrder {
  /** What its vault begins with. */
  secrets: [name: string, value: string][];
  /** The program for a model's commands. */
  runtime?: string | undefined;
}

export interface EngineRequest {
  id: number;
  name: string;
  body: object;
  /** The member of the body into which a freshly captured intent goes. */
  intentAs?: string | undefined;
}

const { secrets, runtime }: EngineOrder = JSON.parse(process.argv[2]!);
const settings = runtime ? { commandRuntime: async () => runtime } : {};
const started = await Engine.start(
  { notifySink: () => {}, enableNativeAgent: true, remoteControlSecrets: memoryVault(new Map(secrets)) },
  amongStandIns({ workspaces: buildWorkspaceServices, agent: (core) => buildAgentServices(core, settings) }),
);
if (started.kind !== 'running') throw new Error('Another engine runs in this home.');
const { nativeAgent } = started.engine;

async function answer({ name, body, intentAs }: EngineRequest): Promise<unknown> {
  const intent = intentAs && { [intentAs]: await nativeAgent.captureNativeAgentIntent((body as { cwd: string }).cwd) };
  return nativeAgent.nativeAgentRequest(name, { ...body, ...intent });
}

process.on('message', (request: EngineRequest) => {
  answer(request).then(
    (reply) => process.send!({ id: request.id, reply }),
    (error) => process.send!({ id: request.id, error: errorMessage(error) }),
  );
});
process.on('disconnect', () => process.exit());
process.send!('ready');
