import { basename, dirname, join, resolve } from 'node:path';
import { posixRelative } from '@tarrowind/shared/files/paths.ts';
import type { DirEntry } from '../../host-files/file-access.ts';
import type { HostReadResult } from '../../host-files/host-items.ts';
import { HostReader, hostReadLimits } from '../../host-files/host-reader.ts';
import { rateItemScope } from '../../host-files/item-scope.ts';
import { parseMarkdownPlan } from '../markdown-plan.ts';
import { isUuidFolder, newestFirst, planReadStatus } from '../plan-files.ts';

const experimental = true;

export async function readCodexPlans(home: string, workspaceRoot: string): Promise<HostReadResult> {
  const root = resolve(workspaceRoot);
  const reader = new HostReader('codex', 'plan', home, root);
  const folder = join(home, '.codex', 'plans');
  if (!(await reader.isDir(folder))) return reader.result('no_memories_yet', { experimental });
  reader.addSource(folder);

  const { files, unknownEntries } = await findPlanFiles(reader, folder);
  reader.counts.unknownEntries = unknownEntries;
  if (files.length === 0)
    return reader.result(unknownEntries ? 'format_unsupported' : 'no_memories_yet', { experimental });

  let unsupported = 0;
  for (const entry of files.sort(newestFirst)) {
    const { abs, name } = entry;
    const file = await reader.readText(entry, hostReadLimits.planFileBytes);
    if (!file) continue;
    const parsed = parseMarkdownPlan(file.text, name, `Codex plan ${basename(dirname(abs)).slice(0, 8)}`);
    if (parsed) {
      const item_key = `codex:plan:${posixRelative(folder, dirname(abs))}`;
      const scope = rateItemScope({ ...parsed, inWorkspace: false }, { root, ceiling: 'suggested' });
      reader.addItem({ ...parsed, item_key, abs, scope, updated_at: file.mtime, experimental });
    } else {
      unsupported++;
      reader.skip(abs, 'empty');
    }
  }
  return reader.result(planReadStatus(reader, { found: files.length, unsupported }), { experimental });
}

/** Each plan is `<uuid>/<uuid>/PLAN.md`. */
async function findPlanFiles(reader: HostReader, folder: string) {
  let unknownEntries = 0;
  const uuidFoldersIn = async (parent: string) => {
    const entries = await reader.list(parent);
    for (const entry of entries) {
      if (entry.kind === 'symlink') reader.skip(entry.abs, 'symlink');
      else if (!isUuidFolder(entry)) unknownEntries++;
    }
    return entries.filter(isUuidFolder);
  };

  const files: DirEntry[] = [];
  for (const thread of await uuidFoldersIn(folder)) {
    for (const turn of await uuidFoldersIn(thread.abs)) {
      const entry = await reader.lstat(join(turn.abs, 'PLAN.md'));
      if (entry?.kind === 'symlink') reader.skip(entry.abs, 'symlink');
      if (entry?.kind === 'file') files.push(entry);
    }
  }
  return { files, unknownEntries };
}
