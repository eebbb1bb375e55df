import type { AgentProgram } from '../../../integrations/hosts/integration-session.ts';
import { findProductPluginRecords } from '../../../integrations/inventory/plugin-records.ts';
import { CodexRequestError, withCodexReader } from './codex-reader.ts';

const UNKNOWN_REQUEST = -32600;

/**
 * Whether Codex leaves out our plugin's hooks because an update has changed them. Nothing when it does not say. Versions
 * that don't know the question leave none out.
 */
export async function awaitsHookApproval(codex: AgentProgram): Promise<boolean | undefined> {
  try {
    const reply = await withCodexReader(codex, (reader) => reader.request('hooks/list', {}));
    const hooks = findProductPluginRecords('codex', reply);
    return hooks.some(({ enabled, trustStatus }) => enabled && trustStatus === 'modified');
  } catch (error) {
    return error instanceof CodexRequestError && error.code === UNKNOWN_REQUEST ? false : undefined;
  }
}
