/*
 * Keeps setup progress on disk as JSON, one file per identity, and checks it against the setup
 * rules on the way back in. A change goes through one queue shared by all identities: read the
 * file, apply a function from the rules, replace the file, then hand the new progress to the
 * caller. A plain read does not wait for that queue.
 */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { SetupProgress } from '../../windows/bridge/records/setup.ts';
import {
  applySetupAction,
  defaultSetupProgress,
  readSetupProgress,
  revalidateSetupProgress,
  type SetupFacts,
} from './progress.ts';

/** Keeps the setup progress of each signed-in identity in a file of its own. Changes run one at a time, in order. */
export class SetupProgressStore {
  readonly #folder: string;
  readonly #changes = new SerialQueue();

  constructor(folder: string) {
    this.#folder = folder;
  }

  file(identity: string): string {
    if (!identity) throw new Failure(UNEXPLAINED, 'Sign in before saving setup.');
    // An identity from `setupIdentity` has a NUL between user and account, which no file name may
    // contain. The hash gives a usable name that stays the same for the same pair.
    return join(this.#folder, `${sha256Hex(identity)}.json`);
  }

  /** A file that is there but cannot be read fails: taking it for none would overwrite the user's progress. */
  async read(identity: string): Promise<SetupProgress> {
    try {
      return readSetupProgress(parseJson(await readFile(this.file(identity), 'utf8')));
    } catch (error) {
      // Only a missing file means a fresh start. The refusal of an empty identity is thrown inside
      // this `try` too, and passes on below.
      if (errorCode(error) === 'ENOENT') return defaultSetupProgress();
      throw error;
    }
  }

  update(identity: string, action: Record<string, unknown>): Promise<SetupProgress> {
    return this.#change(identity, (progress) => applySetupAction(progress, action));
  }

  revalidate(identity: string, facts: SetupFacts): Promise<SetupProgress> {
    return this.#change(identity, (progress) => revalidateSetupProgress(progress, facts));
  }

  #change(identity: string, change: (progress: SetupProgress) => SetupProgress): Promise<SetupProgress> {
    return this.#changes.run(async () => {
      // The read belongs inside the queued task: done earlier, two quick changes would start from
      // the same progress and the second would undo the first. When `change` throws, nothing is
      // written.
      const progress = change(await this.read(identity));
      const file = this.file(identity);
      await replaceFile(file, JSON.stringify(progress), { temporary: `${file}.${randomUUID()}.tmp` });
      return progress;
    });
  }
}
