/** Runs the very program on the very files that the user reviewed, once for each execution. */
import { randomUUID } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { CheckCommand } from '@tarrowind/shared/contracts/workflows/steps/check-command.ts';
import { digestFile } from '@tarrowind/shared/files/digest-file.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { between, type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import { runBoundedProcess } from '../../agent/coding/bounded-process.ts';
import { sameRecord } from '../../agent/records/digests.ts';
import type { Persistence } from '../../devices/sealed/crypto-context.ts';
import type { CheckOutcome, CheckRunner } from './required-checks.ts';

/**
 * Applies to each file by itself, not to their sum.
 */
const MAX_PINNED_BYTES = 256 * 1024 * 1024;
const AUTHORIZE_EVERY_MS = 1000;

const needsReview: Refusal = refusal(() => new Error('Workflow check requires review before execution.'));

export interface CommandCheckOptions {
  command: CheckCommand;
  persistence: Persistence;
  /** Asked around every step, and every second while the command runs. */
  authorize(): Promise<unknown>;
  /** Where the running command is noted, so that the next start ends it if this one is killed. */
  notesFolder?: string;
}

/**
 * Kept under a key made of the execution and the check's index. A record that stays at "executing"
 * or "interrupted" is not taken up again: later calls are refused instead of running the command a
 * second time.
 */
interface CheckCommandRecord {
  version: 1;
  command: CheckCommand;
  executionId: string;
  index: number;
  evidenceId: string;
  state: 'executing' | 'completed' | 'interrupted';
  result?: CheckOutcome;
}

/**
 * The command is parsed when the runner is made, so a malformed one throws here and not at the
 * first check.
 */
export function workflowCommandCheck(options: CommandCheckOptions): CheckRunner {
  const { persistence } = options;
  const command = needsReview.read(CheckCommand, options.command);
  return ({ executionId, index, signal }) => {
    const key = `native-workflow:command:${executionId}:${index}`;
    // Goes with the steps below, so that a withdrawn role or an aborted signal stops the work
    // between them.
    const authorized = between(async () => {
      await options.authorize();
      needsReview.need(!signal.aborted);
    });
    const verify = () => authorized(() => assertAsReviewed(command));

    // The lookup, the run and the final write share one exclusive section; otherwise two calls
    // could both find no record and both start the command.
    return persistence.exclusive(key, async () => {
      const stored = await authorized(() => persistence.read<CheckCommandRecord>(key));
      if (stored) {
        // A stored result is given again only if it was completed for this same command. A changed
        // command is refused, not run afresh.
        needsReview.need(stored.state === 'completed' && stored.result && sameRecord(stored.command, command));
        return stored.result;
      }
      await verify();
      const record: CheckCommandRecord = {
        version: 1,
        command,
        executionId,
        index,
        evidenceId: randomUUID(),
        state: 'executing',
      };
      try {
        // Written before the start, so that a process that dies during the run leaves a record
        // that bars a second one.
        await authorized(() => persistence.write(key, record));
        const result = await run(record, options, signal);
        // Verified again because the command may have changed its own files; its result then does
        // not count.
        await verify();
        await authorized(() => persistence.write(key, { ...record, state: 'completed', result }));
        return result;
      } catch (cause) {
        // Written without asking for authorization, since a withdrawn role is one of the reasons
        // for being here and asking would keep the interruption from being noted.
        await persistence.write(key, { ...record, state: 'interrupted' });
        throw Object.assign(needsReview.error(), { cause });
      }
    });
  };
}

async function assertAsReviewed({ cwd, executable, executableSha256, files }: CheckCommand): Promise<void> {
  // The folder must be given by its real path, without links, and the files must lie inside it.
  // The executable may lie elsewhere.
  needsReview.need((await realpath(cwd)) === cwd && files.every(({ path }) => isSameOrInside(path, cwd)));
  for (const { path, sha256 } of [{ path: executable, sha256: executableSha256 }, ...files]) {
    const status = await stat(path);
    // The size is tested before the digest, so a file over the limit is not read.
    needsReview.need(
      (await realpath(path)) === path &&
        status.isFile() &&
        status.size <= MAX_PINNED_BYTES &&
        (await digestFile(path)).sha256 === sha256,
    );
  }
}

async function run(
  { command, executionId, evidenceId }: CheckCommandRecord,
  { authorize, notesFolder }: CommandCheckOptions,
  stop: AbortSignal,
): Promise<CheckOutcome> {
  const { id: commandId, cwd, executable, executableSha256, files, timeoutMs, maxOutputBytes } = command;
  // Changes only what the program is given; the record keeps the arguments as reviewed.
  const args = command.args[0] === '--test' ? command.args.map(asPattern) : command.args;
  // The first stops the command when authorization fails, the second stops the asking when the
  // command ends.
  const [revoked, ended] = [new AbortController(), new AbortController()];
  const watching = keepAuthorizing(authorize, ended.signal).catch(() => revoked.abort());
  const startedAt = Date.now();
  let signal: string | null = null;
  const strict = { onEnd: (name: string | null) => (signal = name) };
  const bounds = {
    cwd,
    timeoutMs,
    maxOutputBytes,
    notesFolder,
    strict,
    signal: AbortSignal.any([stop, revoked.signal]),
  };
  // Ends the watcher even when the process throws, or it would go on asking every second.
  const {
    exitCode,
    stdout,
    stderr,
    truncated: outputLimited,
    timedOut,
  } = await runBoundedProcess(executable, args, bounds).finally(() => ended.abort());
  // A question still open when the command ends is waited for, so a late refusal also discards the
  // result.
  await watching;
  needsReview.need(!revoked.signal.aborted);

  const value = {
    commandId,
    executionId,
    cwd,
    executableSha256,
    files,
    startedAt,
    finishedAt: Date.now(),
    exitCode,
    signal,
    stdout,
    stderr,
    outputLimited,
    timedOut,
  };
  // An exit code of 0 after a timeout is still a failure. Cut output does not change the status
  // but is recorded in the evidence.
  return {
    status: exitCode === 0 && !timedOut ? 'passed' : 'failed',
    evidence: [{ id: evidenceId, kind: 'check', value }],
  };
}

/**
 * Node's test runner takes a path for a pattern: "[id].test.js" finds nothing, which passes, or another file than was
 * reviewed. No escape keeps a brace from opening alternatives, so that one stands for any character.
 */
function asPattern(path: string): string {
  // "[id].test.js" becomes "[[]id].test.js", and "{a,b}.test.js" becomes "?a,b}.test.js". Braces
  // come last, or the question marks put in for them would be bracketed too.
  return path.replace(/[[(?*]/g, '[$&]').replaceAll('{', '?');
}

async function keepAuthorizing(authorize: () => Promise<unknown>, ended: AbortSignal): Promise<void> {
  // The sleep gives true after a second and rejects when it is aborted, which becomes false and
  // ends the loop. A refusal from authorize is passed on to the caller.
  while (await sleep(AUTHORIZE_EVERY_MS, true, { signal: ended }).catch(() => false)) await authorize();
}
