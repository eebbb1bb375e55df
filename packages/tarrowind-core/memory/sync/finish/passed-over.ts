/** Tells the user which of an agent's files the other agents will not hear of, and why. */
import type { SkipReason, SkipRecord } from '@tarrowind/shared/app-records/agent-files.ts';
import type { SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import { skillRoots } from '../../skills/skill-roots.ts';
import type { Run } from '../run-record.ts';

const MOST_NAMED = 5;

/** Those without a text are no loss: empty, another repository's, or our own. */
const REASONS: Partial<Record<SkipReason, string>> = {
  unreadable: "it can't be read",
  symlink: 'it is a link',
  too_large: 'it is too large',
  file_cap: 'this agent has too many files',
  host_byte_cap: "this agent's files are too large together",
  too_deep: 'it lies too deep',
  format_unsupported: "Feryl doesn't know its format",
};

/** Of its memories, its plans, and the skill folders that it loads. */
export function skipsOf({ memories, planReads, skills }: Run, host: SyncedHost): SkipRecord[] {
  const reads = [...memories.values(), ...planReads].filter((read) => read.host === host);
  const loaded = skillRoots.filter(
    (root) => root.owner === host || (root.owner === 'agents' && root.hosts.includes(host)),
  );
  const folders = skills?.locations.filter(({ id }) => loaded.some((root) => root.id === id)) ?? [];
  const ofSkills = skills?.skipped.filter((skip) => folders.some((at) => skip.displayPath.startsWith(at.displayPath)));
  return [...reads.flatMap(({ skipped }) => skipped), ...(ofSkills ?? [])];
}

export function passedOverNotes(skips: readonly SkipRecord[]): string[] {
  const losses = skips.filter(({ reason }) => REASONS[reason]);
  const named = losses
    .slice(0, MOST_NAMED)
    .map((skip) => `Passed over ${skip.displayPath}: ${REASONS[skip.reason]}${moreOf(skip)}.`);
  return losses.length > MOST_NAMED ? [...named, `Passed over ${losses.length - MOST_NAMED} more.`] : named;
}

/** The details of the other reasons are numbers. */
function moreOf({ reason, detail }: SkipRecord): string {
  return detail && (reason === 'format_unsupported' || reason === 'symlink') ? ` (${detail})` : '';
}
