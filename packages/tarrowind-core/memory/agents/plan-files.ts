/** What the agents' plan readers have in common. */
import { posixRelative } from '@tarrowind/shared/files/paths.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import { parsePlanFile } from '../../context/plans/plan-file.ts';
import type { DirEntry } from '../host-files/file-access.ts';
import type { HostReadResult } from '../host-files/host-items.ts';
import { type HostReader, hostReadLimits } from '../host-files/host-reader.ts';
import { rateItemScope } from '../host-files/item-scope.ts';
import type { ParsedPlan } from './markdown-plan.ts';

export interface PlanFolder {
  folder: string;
  keyPrefix: string;
  inWorkspace: boolean;
}

/**
 * `accept` sees only the file name. `parse` returns null for what is no plan. Without `maxDepth`,
 * the depth is 1.
 */
export interface PlanFormat {
  accept: (fileName: string) => boolean;
  parse: (text: string, fileName: string) => ParsedPlan | null;
  maxDepth?: number;
}

/** How many plan files were met, and how many of them were no plans. */
export interface PlanTally {
  found: number;
  unsupported: number;
}

/** The newest plans are read first, so that they are the ones within the reader's limits. */
export function newestFirst(a: DirEntry, b: DirEntry): number {
  // At equal times the name decides, so the order does not hang on how the folder was listed.
  return b.mtimeMs - a.mtimeMs || compareTexts(a.name, b.name);
}

export function isUuidFolder({ kind, name }: DirEntry): boolean {
  return kind === 'dir' && /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(name);
}

export async function readPlanFolders(
  reader: HostReader,
  root: string,
  folders: PlanFolder[],
  format: PlanFormat,
): Promise<HostReadResult> {
  const tally: PlanTally = { found: 0, unsupported: 0 };
  // The folders share one reader and one tally, so they are read in turn, in the order given.
  for (const folder of folders) await readPlanFolder(reader, root, folder, format, tally);
  return reader.result(planReadStatus(reader, tally));
}

async function readPlanFolder(
  reader: HostReader,
  root: string,
  { folder, keyPrefix, ...listed }: PlanFolder,
  { accept, parse, maxDepth = 1 }: PlanFormat,
  tally: PlanTally,
): Promise<void> {
  if (!(await reader.isDir(folder))) return;
  reader.addSource(folder);
  // The flag speaks of the path only; a link may lead elsewhere, so the folder's real place is
  // checked too.
  const inWorkspace = listed.inWorkspace && (await reader.liesInWorkspace(folder));
  for (const entry of (await reader.walk(folder, accept, { maxDepth })).sort(newestFirst)) {
    // Counted before the read: with one service copy and one unsupported file, found is 2 and
    // unsupported 1, and the status is left to the reader.
    tally.found++;
    const { abs, name } = entry;
    const file = await reader.readText(entry, hostReadLimits.planFileBytes);
    if (!file) continue;
    if (isCopyOfServicePlan(file.text)) {
      reader.skip(abs, 'excluded', 'Vextal plan');
      continue;
    }
    const parsed = parse(file.text, name);
    if (parsed) {
      const scope = rateItemScope({ ...parsed, inWorkspace }, { root });
      reader.addItem({
        ...parsed,
        item_key: keyPrefix + posixRelative(folder, abs),
        abs,
        scope,
        updated_at: file.mtime,
      });
    } else {
      tally.unsupported++;
      // Blank text is skipped as empty but still counts as unsupported, so a folder holding
      // nothing else ends as `format_unsupported`.
      reader.skip(abs, file.text.trim() ? 'format_unsupported' : 'empty');
    }
  }
}

/** Plan sync puts the service's plans among the agent's own; sent back, each would be there twice. */
function isCopyOfServicePlan(text: string): boolean {
  // The quick search spares other files the parsing. The marker alone is not enough, since an
  // agent's plan may merely mention it.
  return /vextal-binding:/i.test(text) && parsePlanFile(text).binding !== undefined;
}

/**
 * Without the first condition, a folder with no plans would pass as unsupported, 0 being equal to
 * 0.
 */
export function planReadStatus(reader: HostReader, { found, unsupported }: PlanTally) {
  return found > 0 && unsupported === found ? 'format_unsupported' : reader.itemsStatus();
}
