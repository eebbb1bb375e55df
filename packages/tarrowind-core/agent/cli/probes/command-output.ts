/** Runs one command of a CLI that may be missing, broken or hostile. */
import { signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import { AgentProcess, type AgentProcessOptions } from '../sessions/agent-process.ts';

export interface ProgramOptions extends Pick<AgentProcessOptions, 'executable' | 'cwd' | 'spawnProcess' | 'variables'> {
  timeoutMs: number;
}

/** What it prints and how it exits; nothing if it cannot be run, takes too long or prints too much. */
export async function commandOutput(
  args: string[],
  { timeoutMs, maxBytes, ...program }: ProgramOptions & { maxBytes: number },
): Promise<{ lines: string[]; status: number } | undefined> {
  const lines: string[] = [];
  let room = maxBytes;
  let status: number | null = null;
  const overflow = () => {
    room = -1;
    signalGroup(child.pid, 'SIGKILL');
  };
  const child = new AgentProcess({
    ...program,
    args,
    maxLineBytes: maxBytes,
    onLongLine: overflow,
    onLine(line) {
      if (room < 0) return;
      room -= Buffer.byteLength(line) + 1;
      if (room < 0) overflow();
      else lines.push(line);
    },
    onEnd({ exitCode }) {
      status = exitCode;
    },
  });
  await child.stop({ killAfterMs: timeoutMs, termAfterMs: timeoutMs + 1, giveUpAfterMs: timeoutMs + 1 });
  return status === null || room < 0 ? undefined : { lines, status };
}
