/**
 * An agent's command outlives our own death. So a note beside the journal names it while it runs, and no recovery
 * works on the agent's folders until it has ended.
 */
import { join } from 'node:path';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { writeNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { isStillRunning, processStart } from '@tarrowind/shared/processes/process-start.ts';
import { readTextWithIdentity } from '../files/bounded-reads.ts';
import { PathFailure } from '../files/path-failure.ts';
import type { AgentProgram, IntegrationSession } from '../hosts/integration-session.ts';
import type { IdeHostId } from '../releases/artifact-allowlist.ts';
import type { CommandResult } from '../runtime/command-runner.ts';

const NOTE_NAME = '.vextal.tarrowind-command.json';
const MAX_NOTE_BYTES = 1024;

/** Runs a command that changes something. It starts only once its note lies in `folder`. */
export async function runNotedCommand(
  session: IntegrationSession,
  { executable, commandPrefix, env }: AgentProgram,
  args: readonly string[],
  folder: string,
): Promise<CommandResult> {
  const path = join(folder, NOTE_NAME);
  let noting: Promise<void> | undefined;
  const result = await session.run(executable, [...commandPrefix, ...args], session.applyTimeoutMs, env, (pid) => {
    // Not flushed: a power cut ends the command as well.
    noting = processStart(pid).then((start) => writeNewFile(path, JSON.stringify({ pid, start })));
    return noting;
  });
  // What the command did counts for more than its note, which the next recovery would remove.
  await noting?.then(() => removeFile(path)).catch(() => {});
  return result;
}

/** Fails while a command noted in `folder` lives, and removes the note of one that has ended. */
export async function assertNoCommandRunning(folder: string, hostId: IdeHostId): Promise<void> {
  const path = join(folder, NOTE_NAME);
  if (!(await linkStatus(path))) return;
  const agentName = codingAgentNames[hostId];
  const file = await readTextWithIdentity(path, MAX_NOTE_BYTES);
  if (!file) throw new PathFailure(`${agentName} command note is unsafe`, path);
  // Half a note, or one without a start, names a command that never began.
  const note = parseJson(file.text);
  if (isRecord(note) && (await isStillRunning(note))) {
    throw new Failure(
      agentFailures[hostId].busy,
      `An earlier ${agentName} command (process ${note.pid}) is still running; Tarrowind will go on once it has ended`,
    );
  }
  await removeFile(path);
}
