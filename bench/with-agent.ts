import { mkdir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { NativeAgentService } from '@tarrowind/core/agent/service/native-agent-service.ts';
import { buildAgentServices } from '@tarrowind/core/agent/service/services.ts';
import { memoryVault } from '@tarrowind/core/agent/testing/memory-vault.ts';
import { buildWorkspaceServices } from '@tarrowind/core/context/services.ts';
import { Engine } from '@tarrowind/core/control-room/engine.ts';
import type { EngineModules } from '@tarrowind/core/control-room/modules.ts';
import { amongStandIns } from '@tarrowind/core/control-room/testing/recording-modules.ts';
import type { EngineStartOptions } from '@tarrowind/core/engine/start-options.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { withStandInAgents } from '@tarrowind/stand-ins/agents/search-path.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';

export interface AgentScene {
  engine: Engine;
  service: NativeAgentService;
  vault: ReturnType<typeof memoryVault>;
  standIn: StandInControl;
  /** A linked folder. */
  cwd: string;
}

/** Does the work beside an engine in this process, with the agent on it and the stand-ins as its coding CLIs. */
export async function withAgent<Result>(
  standIn: StandInControl,
  work: (scene: AgentScene) => Promise<Result>,
  more: { options?: EngineStartOptions; modules?: Partial<EngineModules> } = {},
): Promise<Result> {
  Object.assign(process.env, withStandInAgents(process.env));
  // Either variable would point a coding CLI at settings outside this home.
  delete process.env.CODEX_HOME;
  delete process.env.CLAUDE_CONFIG_DIR;
  // Rejects if the folder exists, so a home serves one call.
  await mkdir(join(homedir(), 'shop'));
  const cwd = await realpath(join(homedir(), 'shop'));
  const project = await standIn.seed('projects', { name: 'shop', local_paths: [cwd] });
  await writeWorkspaceBinding(cwd, { account_id: standIn.demo.accountId, project_id: project.id });
  const vault = memoryVault();
  // The caller's options and modules are spread last and so replace the defaults, as the workflow
  // benchmark does with `devices`.
  const started = await Engine.start(
    { notifySink: () => {}, enableNativeAgent: true, remoteControlSecrets: vault, ...more.options },
    amongStandIns({ workspaces: buildWorkspaceServices, agent: buildAgentServices, ...more.modules }),
  );
  if (started.kind !== 'running') throw new Error('Another engine runs in this home.');
  const { engine } = started;
  try {
    // Without this `await` the `finally` would stop the engine while the work still runs.
    return await work({
      engine,
      service: await engine.services.agent!.load(),
      vault,
      standIn,
      cwd,
    });
  } finally {
    await engine.stop();
  }
}
