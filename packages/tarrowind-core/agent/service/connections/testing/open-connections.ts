import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { modules } from '../../../../control-room/modules.ts';
import { startEngine } from '../../../../control-room/testing/start-engine.ts';
import type { SocketHandlers } from '../../../../engine/control-socket/server.ts';
import type { FolderIdentity } from '../../../../engine/identity/folder-identity.ts';
import { creditGateway } from '../../../../engine/identity/identity-requests.ts';
import { memoryVault } from '../../../testing/memory-vault.ts';
import { openGround } from '../../access/ground.ts';
import { LocalApprovals } from '../../access/local-approvals.ts';
import { type ConnectionOptions, ModelConnections } from '../model-connections.ts';

/** The connections of a linked folder, under the engine's own identity plus a credit gateway and any `pretended` change. */
export async function openConnections(options: Partial<ConnectionOptions> = {}) {
  const standIn = await startStandIn();
  const { token } = await standIn.signIn();
  const { engine, log } = await startEngine(modules);
  const { root: cwd } = await engine.links.linkWorkspace(temporaryFolder(), demo.accountId, demo.projects[0].id);
  const access = {
    baseUrl: buildSettings.apiBaseUrl,
    accountId: demo.accountId,
    // The token from the sign-in above is given each time; it is not renewed.
    checkedToken: async () => token.access_token,
  };
  const pretended: Partial<FolderIdentity> = { creditGateway: creditGateway(access) };
  // `pretended` is spread last and read at each call. A test that sets a field on the returned
  // object changes every identity asked for afterwards.
  const identity = async (folder = cwd) => ({ ...(await engine.nativeAgent.nativeIdentity(folder)), ...pretended });
  const vault = memoryVault();
  const ground = openGround({ log, directory: temporaryFolder(), vault, identity });
  const approvals = new LocalApprovals(ground.folders);
  // The options come last, so a test can replace the ownership check, which otherwise passes.
  const connections = new ModelConnections(ground, approvals, { assertProcessOwnership() {}, ...options });

  // The key goes without its `agent.` prefix. One that is not in the table yields undefined
  // instead of an error, so a misspelt name shows up only in what the test expects.
  const ask = async (key: string, request: object = {}) =>
    (connections.requests as SocketHandlers)[`agent.${key}`]?.({ cwd, ...request });
  /** As after the user's answer to a dialog. */
  const askApproved = async (key: string, request: object = {}) =>
    ask(key, { ...request, localIntentId: await approvals.createLocalIntent(cwd) });
  return { standIn, log, cwd, vault, pretended, identity, connections, ask, askApproved };
}
