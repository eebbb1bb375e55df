/** The files that hold a plan on this computer. A new title makes a new file, and whoever had the old one may go on there. */
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { AgentHost } from '../../engine/api/agent-host.ts';
import type { SyncedDocumentEntry, SyncState } from '../state/sync-state.ts';
import { parsePlanFile, planKey } from './plan-file.ts';

export interface PlanCopy {
  key: string;
  path: string;
  /** Undefined when the file cannot be read. */
  contents: Buffer | undefined;
  synced: SyncedDocumentEntry | undefined;
  /** Its name is not the one that the plan's title gives now. */
  isFormer: boolean;
}

export async function planFileNames(host: AgentHost): Promise<string[]> {
  const names = await readdir(host.plansDir()).catch(() => []);
  return names.filter((name) => name.endsWith('.md'));
}

/** The names in the plans folder, by the document that each was last synced with or else is bound to. */
export async function planFilesByDocument(host: AgentHost, state: SyncState): Promise<Map<unknown, string[]>> {
  const unrecorded = await unrecordedPlanFiles(host, state);
  const documentOf = (name: string) => state.documents[planKey(name)]?.document_id ?? unrecorded.get(name);
  return Map.groupBy(await planFileNames(host), documentOf);
}

/** The files that are bound to a plan but have no entry in the state: each name with its document. */
export async function unrecordedPlanFiles(host: AgentHost, state: SyncState): Promise<Map<string, string>> {
  const files = new Map<string, string>();
  for (const name of await planFileNames(host)) {
    if (state.documents[planKey(name)]) continue;
    const path = join(host.plansDir(), name);
    const status = await stat(path).catch(() => undefined);
    const { binding } = parsePlanFile(status?.isFile() ? await readFile(path, 'utf8').catch(() => '') : '');
    if (binding) files.set(name, binding.documentId);
  }
  return files;
}

/** The file of the plan's present name, be it there or not, and then the others that are. */
export function readPlanCopies(host: AgentHost, state: SyncState, name: string, others: string[]): Promise<PlanCopy[]> {
  return Promise.all(
    [...new Set([name, ...others])].map(async (each) => {
      const [key, path] = [planKey(each), join(host.plansDir(), each)];
      const contents = await readFile(path).catch(() => undefined);
      return { key, path, contents, synced: state.documents[key], isFormer: each !== name };
    }),
  );
}
