/** What the Memory screen says and offers in each state. A text that is absent is a card that is not drawn. */
import type { MemoryReport, NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { editionSentences } from '@tarrowind/shared/failures/memory.ts';
import { formatCount } from '../../windows/copy/format-count.ts';
import { formatTokens, memoryDirLabel, SIGN_IN } from './memory-words.ts';

/**
 * Taken from the function's result, so a field added there reaches the screen's types without a
 * second declaration.
 */
export type MemoryView = ReturnType<typeof memoryViewModel>;

type ForeignHost = NativeMemoryState['foreignHosts'][number];

/**
 * A tool without an entry here is shown by its plain id.
 */
const TOOL_NAMES: Record<string, string> = { ...codingAgentNames, windsurf: 'Windsurf' };

/**
 * Closes both confirmations, so that either question tells what a restore does and doesn't undo.
 */
const WAY_BACK = 'Restore brings the files back; what was imported stays in Vextal for everyone in your account.';

/**
 * Used while memory isn't managed yet. Its confirmation has to mention that native memory is
 * turned off for all projects, as this takeover does that too.
 */
const FIRST_TAKEOVER = {
  offer: "Move this machine's Claude Code memory into Vextal — reversible, nothing is deleted.",
  title: 'Move memory into Vextal',
  button: 'Let Vextal manage memory',
  confirm: `Import this computer’s Claude Code memory into Vextal, archive the files (nothing deleted), and turn native auto-memory off for ALL projects. ${WAY_BACK}`,
};

/**
 * Used when memory is already managed but live folders remain. The setting is off by then, so the
 * text promises only the import and the archive.
 */
const REMAINING_TAKEOVER = {
  offer: 'Import the remaining agent memory into Vextal and archive the files — reversible, nothing is deleted.',
  title: 'Finish moving memory into Vextal',
  button: 'Import remaining memory',
  confirm: `Import the remaining agent memory into Vextal and archive the files (nothing deleted). Native auto-memory stays off. ${WAY_BACK}`,
};

/**
 * Computes everything from its two arguments and keeps nothing, so it can run again on any change
 * of state. The report may be null, which affects the line on saved tokens alone.
 */
export function memoryViewModel(state: NativeMemoryState, report: MemoryReport | null) {
  const { managed, feryl, signedIn } = state;
  // The Feryl edition never offers a takeover, however many live folders there are.
  const hasLive = !feryl && state.scan.liveDirs.length > 0;
  // Chosen even when nothing is offered, so title, button and confirmation are always texts.
  // Whether to show them is told by takeoverOffer.
  const takeover = managed ? REMAINING_TAKEOVER : FIRST_TAKEOVER;
  // A signed-out user still gets the row, with the request to sign in as its detail, while
  // takeoverEnabled keeps the button from working.
  const offer = signedIn ? takeover.offer : SIGN_IN;
  // Undefined without a report. The check below is for a number and not for truthiness, so an
  // estimate of 0 still gives a line.
  const saved = report?.tokens_saved_estimate;
  return {
    statusLine: managed
      ? 'Vextal manages memory on this computer. Claude Code’s own memory is off.'
      : 'Claude Code manages its own memory on this computer.',
    driftBanner: driftBanner(state),
    ferylNotice: feryl ? `${editionSentences.keepsOwnMemory} ${editionSentences.addANote}` : null,
    showTokensSaved: !feryl,
    tokensSavedLine: typeof saved === 'number' ? `Saved ≈${formatTokens(saved)} tokens in the last 7 days` : null,

    takeoverOffer: hasLive ? offer : null,
    takeoverEnabled: hasLive && signedIn,
    takeoverTitle: takeover.title,
    takeoverButton: takeover.button,
    takeoverConfirm: takeover.confirm,

    disableOnlyOffer:
      managed || feryl
        ? null
        : 'Or just turn native auto-memory off and leave every file exactly where it is. No upload, no files moved — undo it here anytime.',
    disableOnlyConfirm:
      'Turn Claude Code native auto-memory off for ALL projects. No file is moved, copied, or deleted — this only flips the setting. You can turn it back on here.',
    // With archives, the way back is to restore one.
    enableOnlyOffer:
      managed && state.archives.length === 0
        ? 'Native auto-memory is off. Turn it back on — nothing to restore, since no files were moved.'
        : null,

    projectRows: state.dirSummaries.map(({ memoryDir, summary }) => ({
      label: memoryDirLabel(memoryDir),
      costLine: `≈${formatTokens(summary.approxSessionTokens)} tokens loaded into every Claude Code session (≈${formatTokens(summary.approxCorpusTokens)} tokens of memory on this machine)`,
    })),
    archiveRows: state.archives.map(({ memoryDir, files }) => ({
      label: memoryDirLabel(memoryDir),
      dir: memoryDir,
      files,
    })),
    foreignRows: state.foreignHosts.map((host) => ({
      label: TOOL_NAMES[host.hostId] ?? host.hostId,
      stateLine: foreignStateLine(host),
      actionLine: `${host.facts.steps} (facts verified ${host.facts.verifiedAt})`,
    })),
  };
}

/**
 * Identifies a drift by its kind and folders, for remembering a dismissal. The order of the
 * folders counts as well: the same two listed the other way round make a different signature.
 */
export function memoryDriftSignature({ drift }: NativeMemoryState): string {
  return drift ? JSON.stringify([drift.kind, drift.dirs]) : '';
}

function driftBanner({ drift, feryl }: NativeMemoryState): string | null {
  // The Feryl edition shows no banner even if the state reports a drift, since the takeover that
  // the text points to isn't offered there.
  if (!drift || feryl) return null;
  const projects = formatCount(drift.dirs.length, 'project');
  // Here the setting was turned on again after a takeover. The other case, below, is managed
  // memory with folders still on disk.
  if (drift.kind === 'unmanaged-with-archives') {
    return `Native memory is on again, but Vextal archived ${projects} earlier — restore below or re-run the takeover.`;
  }
  // Fits verb and pronoun to the count: one folder gives "1 project still keeps", two give "2
  // projects still keep".
  const [keep, them] = drift.dirs.length === 1 ? ['keeps', 'it'] : ['keep', 'them'];
  return `Vextal manages memory, but ${projects} still ${keep} native memory on disk — import and back up ${them} below; nothing is deleted.`;
}

/**
 * The order of the checks matters, as each line assumes that the ones above didn't apply. A
 * removed feature ends it first, whatever files are left. With 2500 tokens in 3 files, the last
 * line reads "≈2.5k tokens in", then the place, then "(3 file(s))".
 */
function foreignStateLine({ exists, approxTokens, fileCount, facts }: ForeignHost): string {
  const { native, storedAt, removed } = facts;
  if (removed) return `${native} — ${removed}`;
  // A leading backtick marks a path on this computer. Any other place is named as it is, because
  // the checks on local files below would say nothing about it.
  if (!storedAt.startsWith('`')) return `${native} — stored at ${storedAt}.`;
  if (!exists) return `No local memories found (${storedAt}).`;
  // Null means that there is no estimate, which differs from 0, so the files are counted instead.
  if (approxTokens === null) return `${native} — ${fileCount} file(s) in ${storedAt}.`;
  return `≈${formatTokens(approxTokens)} tokens in ${storedAt} (${fileCount} file(s)).`;
}
