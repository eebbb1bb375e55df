/** The folders in which agents may work, and the one that the signed-in user chose last. */
import type { Engine } from '@tarrowind/core/control-room/engine.ts';
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import type { AgentWorkspace } from '@tarrowind/shared/agent/views/readiness.ts';
import { setupIdentity } from '../../setup/identity.ts';
import { requireEngine, type Shell } from '../../shell.ts';

/** The chosen folder need not be one that a coding agent has worked in; it then comes last, if it is still usable. */
export async function agentWorkspaces(shell: Shell): Promise<AgentWorkspace[]> {
  const { projects, nativeAgent } = requireEngine(shell);
  const [rows, chosen] = await Promise.all([projects.listWorkspaces(), selectedAgentWorkspace(shell)]);
  const known = rows.map(({ root, project_id, root_exists, project_name }) => ({
    root,
    project_id,
    root_exists,
    project_name,
  }));
  if (!chosen || known.some(({ root }) => root === chosen)) return known;
  return nativeAgent.nativeAgentWorkspace(chosen).then(
    (workspace) => [...known, workspace],
    () => known,
  );
}

export async function selectedAgentWorkspace(shell: Shell): Promise<string | null> {
  await signedInUser(requireEngine(shell));
  return shell.workspacePreferences.read();
}

export async function selectAgentWorkspace(shell: Shell, cwd: string): Promise<void> {
  const engine = requireEngine(shell);
  const identity = await signedInUser(engine);
  const { root } = await engine.nativeAgent.nativeAgentWorkspace(cwd);
  await shell.workspacePreferences.write(root, identity);
}

/** The panels offer the sign-in where they are refused with this code. */
function signedInUser(engine: Engine): Promise<string> {
  return setupIdentity(engine).catch((cause) => {
    throw new AgentRefusal('NATIVE_SIGN_IN_REQUIRED', 'Nobody is signed in.', { cause });
  });
}
