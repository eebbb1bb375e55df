/**
 * The usage reports that the service has not taken yet. Each has a note on the disk from before it is first sent, so that
 * neither an outage nor a restart leaves it to chance whether somebody looks at its task again.
 */
import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fileAgeOf } from '@tarrowind/shared/age.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { isOutage } from '../../outages.ts';
import type { Ground } from '../access/ground.ts';
import type { NativeRun } from '../run/run.ts';

const FIRST_PAUSE_MS = 10_000;
const LONGEST_PAUSE_MS = 15 * 60_000;
/** The folder or the model's connection is gone, somebody else has signed in, or the service refuses the report. */
const GIVEN_UP_AFTER_MS = 7 * 24 * 60 * 60_000;

/** Names a receipt among the records of its run. */
export interface OwedReport {
  key: string;
  runId: string;
  cwd: string;
  accountId: string;
  subject: string;
}

export class OwedUsage {
  readonly #ground: Ground;
  readonly #send: (report: OwedReport) => Promise<void>;
  #timer: NodeJS.Timeout | undefined;

  /** @param send fails for as long as the service has not taken the report */
  constructor(ground: Ground, send: (report: OwedReport) => Promise<void>) {
    this.#ground = ground;
    this.#send = send;
    this.#sendAfter(FIRST_PAUSE_MS);
  }

  /** Should a power cut take the note, a look at the task still sends the report. */
  async note(key: string, { snapshot, cwd, accountId, subject }: NativeRun): Promise<void> {
    const report: OwedReport = { key, runId: snapshot.id, cwd, accountId, subject };
    await replaceFile(notePath(this.#ground.directory, key), JSON.stringify(report), { flush: false });
    this.#sendAfter(FIRST_PAUSE_MS);
  }

  /** Never fails: a note that stays goes when its report is found to have arrived. */
  async forget(key: string): Promise<void> {
    await removeFile(notePath(this.#ground.directory, key)).catch(() => {});
  }

  #sendAfter(pauseMs: number): void {
    const sendAll = async () => {
      if (await this.#sendAll()) this.#sendAfter(Math.min(2 * pauseMs, LONGEST_PAUSE_MS));
    };
    clearTimeout(this.#timer);
    this.#timer = setTimeout(sendAll, pauseMs).unref();
  }

  /** Tells whether something is left. A report that always fails holds up no other. */
  async #sendAll(): Promise<boolean> {
    const { directory, queue } = this.#ground;
    let isLeft = false;
    for (const name of await notesIn(directory)) {
      if (queue.stopped) return false;
      const path = join(folderOf(directory), name);
      try {
        const report = (await readJsonFile(path)) as OwedReport | undefined;
        if (report && (await this.#isKept(report))) await this.#send(report);
        else await removeFile(path);
      } catch (failure) {
        if (isOutage(failure) || !(await this.#giveUpIfOld(path).catch(() => false))) isLeft = true;
      }
    }
    return isLeft;
  }

  /** Or such a note would have each start load the service for it. A look at the task still sends the report. */
  async #giveUpIfOld(path: string): Promise<boolean> {
    const status = await linkStatus(path);
    if (!status) return true;
    if (fileAgeOf(status.mtimeMs) < GIVEN_UP_AFTER_MS) return false;
    this.#ground.log.info(`agent: a usage report could not be sent for a week, and is given up (${basename(path)})`);
    await removeFile(path);
    return true;
  }

  /** A task takes its records along when it makes way for a newer one. */
  #isKept({ key, ...owner }: OwedReport): Promise<boolean> {
    return this.#ground.folders.store(owner).has(key);
  }
}

/** Whether an earlier start has left something to report. */
export async function owesUsage(directory: string): Promise<boolean> {
  return (await notesIn(directory)).length > 0;
}

/** The tasks by whose records something is still to be reported. */
export async function tasksOwingUsage(directory: string): Promise<Set<string | undefined>> {
  const paths = (await notesIn(directory)).map((name) => join(folderOf(directory), name));
  const reports = await Promise.all(paths.map((path) => readJsonFile(path).catch(() => undefined)));
  return new Set(reports.map((report) => (report as OwedReport | undefined)?.runId));
}

function notesIn(directory: string): Promise<string[]> {
  return readdir(folderOf(directory)).then(
    (names) => names.filter((name) => name.endsWith('.json')),
    () => [],
  );
}

function notePath(directory: string, key: string): string {
  return join(folderOf(directory), `${key.replace(':', '-')}.json`);
}

function folderOf(directory: string): string {
  return join(directory, 'owed-usage');
}
