/** An agent that phone access started must not go on working after a kill of the app, where nobody can stop it. */
import { spawn } from 'node:child_process';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { FAMILY_VARIABLE } from '@tarrowind/shared/processes/process-family.ts';
import { endOrphanedProcesses, forgetProcess, noteProcess } from '@tarrowind/shared/processes/process-notes.ts';
import type { SpawnProcess } from '../../../agent/cli/sessions/contract.ts';

const notesFolder = () => userConfigPath('remote-control-processes');

export const spawnNoted: SpawnProcess = (program, args, options) => {
  const child = spawn(program, args, options);
  const [folder, pid] = [notesFolder(), child.pid];
  if (pid) {
    const noted = noteProcess(folder, pid, options.env?.[FAMILY_VARIABLE]).catch(() => {});
    child.once('exit', () => void noted.then(() => forgetProcess(folder, pid)));
  }
  return child;
};

export async function endAgentsOfEarlierStart(): Promise<void> {
  await endOrphanedProcesses(notesFolder());
}
