/** Claude Code's sessions, read from its transcripts. */
import { type ListingScope, TaskQuota } from './choose.ts';
import {
  locateTranscript,
  readTranscriptRecords,
  recentTranscripts,
  sessionIdOf,
  type TranscriptFile,
} from './claude/transcript-files.ts';
import { claudeStillWorking, type TranscriptState, transcriptState } from './claude/transcript-state.ts';
import type { FoundTask, OpenElsewhere, Verification } from './existing-task.ts';
import { folderInside } from './folders.ts';

export { locateTranscript };

/** Reads a transcript again only when it has changed. */
export class ClaudeTranscriptIndex {
  /**
   * By path, with the size and time that each file had when it was read.
   */
  #known = new Map<string, TranscriptFile & { state: TranscriptState }>();

  async discover(scope: ListingScope): Promise<FoundTask[]> {
    const { now, signal } = scope;
    const quota = new TaskQuota('claude-code', scope);
    const before = this.#known;
    // Built anew so that files no longer listed drop out. It replaces the old map only at the end,
    // so an aborted listing leaves that one as it was.
    const known: typeof before = new Map();
    for (const file of await recentTranscripts(now)) {
      signal.throwIfAborted();
      const kept = before.get(file.path);
      // Without a kept entry the first comparison is already false, so the second needs no guard.
      const isUnchanged = kept?.size === file.size && kept.mtimeMs === file.mtimeMs;
      const state = isUnchanged ? kept.state : await readTranscriptState(file, now);
      if (!state) continue;
      // Remembered before the filters below, so a transcript that is never listed, such as an
      // automated one, isn't parsed again each time either.
      known.set(file.path, { ...file, state });
      const place = state.conversational && !state.automated && (await quota.placeFor(sessionIdOf(file), state.cwd));
      if (!place) continue;
      // The status is worked out from the present `now` even for a kept state: a session can turn
      // idle without a change to its file.
      quota.take(place, {
        title: state.title,
        status: claudeStillWorking(file, state, now) ? 'working' : 'idle',
        latest_message: state.latestMessage,
        activeAt: state.lastTimestamp ?? file.mtimeMs,
      });
    }
    this.#known = known;
    return quota.found();
  }
}

export async function verifyClaudeTranscript(
  sessionId: string,
  root: string,
  openElsewhere: OpenElsewhere,
): Promise<Verification> {
  // Goes to the disk and not to the index, so the answer rests on the file as it is now.
  const file = await locateTranscript(sessionId);
  const state = file && (await readTranscriptState(file, Date.now()));
  const cwd = state?.conversational && (await folderInside(state.cwd, root));
  if (!file || !state || !cwd) return { ok: false, reason: 'missing' };
  // Our own turn that was stopped or failed is unfinished too. Another program that is still at it counts as open.
  if (!state.endsAutomated && claudeStillWorking(file, state, Date.now())) return { ok: false, reason: 'working' };
  // Asked last, once the session is known to exist, to lie inside the root and not to be working.
  return (await openElsewhere(sessionId)) ? { ok: false, reason: 'open' } : { ok: true, cwd };
}

/**
 * A file that can't be read gives undefined: `discover` skips it without remembering it, and the
 * verification reports it as missing.
 */
async function readTranscriptState(file: TranscriptFile, now: number): Promise<TranscriptState | undefined> {
  const records = await readTranscriptRecords(file).catch(() => undefined);
  return records && transcriptState(file, records, now);
}
