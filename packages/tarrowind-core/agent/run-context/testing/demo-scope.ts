import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { ApiClient } from '../../../engine/api/client.ts';

/** A stand-in service with an empty project, and what reading that project's documents takes. */
export async function demoScope() {
  const standIn = await startStandIn();
  const { accountId } = standIn.demo;
  const [{ access_token }, project] = await Promise.all([standIn.grant(), standIn.seed('projects', { name: 'Kiosk' })]);
  const api = new ApiClient({ baseUrl: buildSettings.apiBaseUrl, getAccessToken: () => access_token, maxRetries: 0 });
  const scope = { api, accountId, projectId: project.id, signal: new AbortController().signal, check: async () => {} };
  const add = (title: string, fields: object = {}) =>
    standIn.seed('documents', { project_id: project.id, kind: 'memory', title, body: `About ${title}.`, ...fields });
  /** From now on the service's copy of this document differs from what it lists and resolves. */
  const falsify = async (id: string, changes: object) =>
    standIn.fault({ path: `/documents/${id}`, status: 200, body: { ...(await api.getDocument(id)), ...changes } });
  return { standIn, scope, add, falsify };
}
