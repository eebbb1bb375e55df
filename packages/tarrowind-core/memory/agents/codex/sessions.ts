/** The sessions that Codex's newer memories tell of. Only their own files say in which folder each was. */
import { join } from 'node:path';
import { checkoutAnswers, resolveMemoryIdentity } from '@tarrowind/shared/workspace/git-identity.ts';
import { type HostReader, hostReadLimits } from '../../host-files/host-reader.ts';

const ID_AND_FOLDER = /^thread_id: (.+)\n(?:.+\n)*?cwd: (.+)/;
/** The name of its file, or its id. */
const SESSION = /\b\d{4}-\d\d-\d\dT[\w-]+\.md\b|\b[\da-f]{8}-[\da-f]{4}-7[\da-f-]{21}\b/g;

/** For telling whether all entries of a list come from sessions in the project, or in a worktree of it. */
export async function sessionsTest(reader: HostReader, memories: string, isInRoot: (path: string) => boolean) {
  const folders = new Map<string, string>();
  for (const entry of await reader.list(join(memories, 'rollout_summaries'))) {
    const file = await reader.readText(entry, hostReadLimits.memoryFileBytes, { countTowardBudget: false });
    const [, id, folder] = ID_AND_FOLDER.exec(file?.text ?? '') ?? [];
    if (id && folder) folders.set(entry.name, folder).set(id, folder);
  }
  return async (list: string) => {
    const entries = list.split(/^[-*] /m).slice(1);
    const sessions = entries.flatMap((entry) => entry.match(SESSION) ?? 'unknown');
    for (const folder of new Set(sessions.map((session) => folders.get(session)))) {
      if (!folder || !(await checkoutAnswers(folder))) return false;
      if (!isInRoot((await resolveMemoryIdentity(folder, reader.home)).repository_root)) return false;
    }
    return entries.length > 0;
  };
}
