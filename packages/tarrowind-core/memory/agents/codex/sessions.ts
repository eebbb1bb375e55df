/** The sessions that Codex's newer summary tells of. Only their own files say in which folder each was. */
import { join } from 'node:path';
import { checkoutAnswers, resolveGitWorkspaceIdentity } from '@tarrowind/shared/workspace/git-identity.ts';
import { type HostReader, hostReadLimits } from '../../host-files/host-reader.ts';

const ENTRY = /^[-*] .*(?:\n(?![-*] ).*)*/gm;
/** The name of its file, or its id. */
const SESSION =
  /(?:(?<=rollout_summaries\/)|\b\d{4}-\d\d-\d\dT)[\w-]+\.md|\b[\da-f]{8}-[\da-f]{4}-7[\da-f]{3}-[\da-f]{4}-[\da-f]{12}\b/g;

/** By its names, whether each session was in the project or in a worktree of it. */
export async function sessionsHere(reader: HostReader, memories: string, isInRoot: (path: string) => boolean) {
  const isOurWorktree = async (folder: string) => {
    if (!(await checkoutAnswers(folder))) return false;
    const { state, repository_root } = await resolveGitWorkspaceIdentity(folder);
    return state === 'worktree' && isInRoot(repository_root);
  };
  const folders = new Map<string, boolean>();
  const sessions = new Map<string, boolean>();
  for (const entry of await reader.list(join(memories, 'rollout_summaries'))) {
    const file = await reader.readText(entry, hostReadLimits.memoryFileBytes, { countTowardBudget: false });
    const [head = ''] = file?.text.split(/\r?\n\r?\n/, 1) ?? [];
    const [id, folder] = ['thread_id', 'cwd'].map((name) => new RegExp(`^${name}: (.+)$`, 'm').exec(head)?.[1]);
    if (!id || !folder) continue;
    const isHere = folders.get(folder) ?? (isInRoot(folder) || (await isOurWorktree(folder)));
    folders.set(folder, isHere);
    sessions.set(entry.name, isHere).set(id, isHere);
  }
  return sessions;
}

/** @param otherwise what holds for a session that is not known, and for an entry without one */
export function wereAllHere(text: string, sessions: Map<string, boolean> | undefined, otherwise: boolean): boolean {
  const named = (text.match(ENTRY) ?? ['']).flatMap((entry) => entry.match(SESSION) ?? ['']);
  return named.every((session) => sessions?.get(session) ?? otherwise);
}
