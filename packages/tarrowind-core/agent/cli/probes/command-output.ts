/** Runs one command of a CLI that may be missing, broken or hostile. */
import { signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import { AgentProcess, type AgentProcessOptions } from '../sessions/agent-process.ts';

export interface ProgramOptions
  extends Pick<AgentProcessOptions, 'executable' | 'cwd' | 'spawnProcess' | 'variables' | 'withoutVariables'> {
  timeoutMs: number;
}

interface CommandOptions extends ProgramOptions {
  maxBytes: number;
  input?: string;
  signal?: AbortSignal | undefined;
}

/** What it prints and how it exits; nothing if it cannot be run, is cancelled, takes too long or prints too much. */
export async function commandOutput(
  args: string[],
  { timeoutMs, maxBytes, input, signal, ...program }: CommandOptions,
): Promise<{ lines: string[]; status: number } | undefined> {
  if (signal?.aborted) return undefined;
  const lines: string[] = [];
  let room = maxBytes;
  let status: number | null = null;
  const giveUp = () => {
    room = -1;
    signalGroup(child.pid, 'SIGKILL');
  };
  const child = new AgentProcess({
    ...program,
    args,
    maxLineBytes: maxBytes,
    onLongLine: giveUp,
    onLine(line) {
      if (room < 0) return;
      room -= Buffer.byteLength(line) + 1;
      if (room < 0) giveUp();
      else lines.push(line);
    },
    onEnd({ exitCode }) {
      status = exitCode;
    },
  });
  if (input) child.writeText(input).catch(giveUp);
  signal?.addEventListener('abort', giveUp);
  await child.stop({ killAfterMs: timeoutMs, termAfterMs: timeoutMs + 1, giveUpAfterMs: timeoutMs + 1 });
  signal?.removeEventListener('abort', giveUp);
  return status === null || room < 0 ? undefined : { lines, status };
}
