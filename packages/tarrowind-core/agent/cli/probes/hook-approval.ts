import type { AgentProgram } from '../../../integrations/hosts/integration-session.ts';
import { findProductPluginRecords } from '../../../integrations/inventory/plugin-records.ts';
import { withCodexReader } from './codex-reader.ts';

/** Whether Codex leaves out our plugin's hooks because an update has changed them. Fails when it does not say. */
export async function awaitsHookApproval(codex: AgentProgram): Promise<boolean> {
  const reply = await withCodexReader(codex, (reader) => reader.request('hooks/list', {}));
  const hooks = findProductPluginRecords('codex', reply);
  return hooks.some(({ enabled, trustStatus }) => enabled && trustStatus === 'modified');
}
