/** What a run left beside its answer: its commands' output, and the files that it saved. */

import type { RunSnapshot } from '@tarrowind/shared/agent/views/run-status.ts';
import { TASK_READ_MAX_BYTES, TASK_READ_MAX_LISTED } from '@tarrowind/shared/contracts/workflows/roles/task-reads.ts';
import { isSha256Hex, sha256Hex } from '@tarrowind/shared/sha256.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { boundedRepoPath } from '../../agent/project-files/repo-paths.ts';
import { readSavedFile, savedFileEntries } from '../../agent/project-files/saved-files.ts';
import { isSensitivePath } from '../../agent/project-files/visible-names.ts';

/**
 * Pairs a command's field with the word that ends its label, so the stderr of the first command is
 * listed as "Command 1 errors".
 */
const STREAMS = [
  ['stdout', 'output'],
  ['stderr', 'errors'],
] as const;

export interface RunArtifact {
  name: string;
  label: string;
  mediaType: string;
  bytes: number;
  sha256: string;
  truncated?: true;
  /** Fails when a file is no longer the recorded one. */
  load(): Promise<Buffer>;
}

/**
 * Commands come before saved files, and of several artifacts with one name the first stays,
 * because a reader finds an artifact by its name alone. The list is cut last, so duplicates use up
 * none of the limit.
 */
export function runArtifacts(snapshot: RunSnapshot): RunArtifact[] {
  const all = [...commandArtifacts(snapshot), ...savedFileArtifacts(snapshot)];
  return all
    .filter((artifact) => all.find(({ name }) => name === artifact.name) === artifact)
    .slice(0, TASK_READ_MAX_LISTED);
}

/**
 * Numbers the commands before empty streams drop out: when the first printed nothing, the second
 * is still "Command 2". The name rests on the operation's id and the stream, not on the position.
 */
function commandArtifacts({ codingCommands = [] }: RunSnapshot): RunArtifact[] {
  return codingCommands.flatMap((command, at) =>
    STREAMS.filter(([stream]) => command[stream] !== '').map(([stream, what]) => {
      // Size and digest are taken from the UTF-8 bytes, the same buffer that load returns, so "é"
      // counts as 2.
      const contents = Buffer.from(command[stream]);
      return {
        name: `command-${sha256Hex(command.operationId).slice(0, 16)}-${stream}`,
        label: `Command ${at + 1} ${what}`,
        mediaType: 'text/plain; charset=utf-8',
        bytes: contents.length,
        sha256: sha256Hex(contents),
        ...(command.truncated && { truncated: true as const }),
        load: async () => contents,
      };
    }),
  );
}

function savedFileArtifacts(snapshot: RunSnapshot): RunArtifact[] {
  const saved = savedFileEntries(snapshot);
  if (!saved) return [];
  return saved.entries.flatMap(({ name, entry }) => {
    const { bytes, sha256, mediaType, withheld } = entry;
    const path = boundedRepoPath(entry.path);
    // Without a numeric size and a well-formed digest there would be nothing to check the file
    // against when it is loaded, so such an entry is left out like a withheld or sensitive one.
    if (!path || isSensitivePath(path) || withheld || typeof bytes !== 'number' || !isSha256Hex(sha256)) return [];
    return {
      name,
      label: firstUnits(`Saved file ${path}`, 200),
      mediaType:
        typeof mediaType === 'string' && /^[ -~]{1,100}$/.test(mediaType) ? mediaType : 'application/octet-stream',
      bytes,
      sha256,
      load: () => readSavedFile(saved.root, path, { bytes, sha256 }, TASK_READ_MAX_BYTES),
    };
  });
}
