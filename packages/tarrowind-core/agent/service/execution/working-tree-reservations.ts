/**
 * Keeps two CLI tasks out of one working tree, whichever account they run for. The list is on disk, because a CLI can
 * outlive the app that started it.
 */

import { codedError } from '@tarrowind/shared/agent/errors.ts';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { isStillRunning, type NotedProcess, processStart } from '@tarrowind/shared/processes/process-start.ts';
import { isSha256Hex, sha256Hex } from '@tarrowind/shared/sha256.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import { AgentStore, isLocked } from '../../store/agent-store.ts';

const DEVICE_SCOPE = 'native-cli-device-reservations-v1';
const KEY = 'reservations';
const MAX_RESERVATIONS = 100;
const MAX_DEPTH = 256;

const BUSY =
  'This working tree is reserved by a CLI task. Wait for its confirmed stop; if Tarrowind or the CLI exited unexpectedly, review and reconcile that task before using the folder again.';

interface Reservation {
  runId: string;
  rootHash: string;
  /** The digests of the root and of each folder above it. */
  ancestors: string[];
  /** The run's CLI. It is noted before it is given the task. */
  process?: NotedProcess;
}

export class WorkingTreeReservations {
  readonly #store: AgentStore | undefined;
  /** The runs that this process still answers for. Any other reservation lasts as long as its CLI. */
  readonly #executing = new Set<string>();

  constructor(directory: string, vault: SecretVault | undefined) {
    this.#store = vault && new AgentStore(directory, vault, DEVICE_SCOPE);
  }

  /** Refuses a root that lies in a reserved tree, or has one in it. */
  async take(runId: string, root: string): Promise<void> {
    const ancestors = foldersUpward(root, MAX_DEPTH + 1).map((folder) => sha256Hex(folder));
    if (ancestors.length > MAX_DEPTH) throw new Failure(UNEXPLAINED, 'CLI workspace nesting limit reached');
    const rootHash = sha256Hex(root);
    const overlaps = (other: Reservation) => ancestors.includes(other.rootHash) || other.ancestors.includes(rootHash);
    try {
      await this.#change(async (saved) => {
        const others = await this.#stillHeld(saved.filter((entry) => entry.runId !== runId));
        if (others.length >= MAX_RESERVATIONS || others.some(overlaps))
          throw codedError('NATIVE_CLI_WORKSPACE_BUSY', BUSY);
        this.#executing.add(runId);
        return [...others, { runId, rootHash, ancestors }];
      });
    } catch (failure) {
      this.#executing.delete(runId);
      throw failure;
    }
  }

  async noteProcess(runId: string, pid: number): Promise<void> {
    const start = await processStart(pid);
    if (!start) return;
    await this.#change((saved) =>
      saved.map((entry) => (entry.runId === runId ? { ...entry, process: { pid, start } } : entry)),
    );
  }

  /** For a run whose CLI has ended or was never started. The tree is free even if the list cannot be written. */
  release(runId: string): Promise<void> {
    this.#executing.delete(runId);
    return this.#change((saved) => saved.filter((entry) => entry.runId !== runId));
  }

  /** For a run that ends although its CLI would not. */
  leaveToProcess(runId: string): void {
    this.#executing.delete(runId);
  }

  async #stillHeld(reservations: Reservation[]): Promise<Reservation[]> {
    const held = await Promise.all(reservations.map((entry) => this.#isHeld(entry).catch(() => true)));
    return reservations.filter((_, index) => held[index]);
  }

  async #isHeld({ runId, process }: Reservation): Promise<boolean> {
    return this.#executing.has(runId) || isStillRunning(process);
  }

  async #change(change: (saved: Reservation[]) => Reservation[] | Promise<Reservation[]>): Promise<void> {
    const store = this.#store;
    if (!store) throw new Failure(UNEXPLAINED, 'CLI reservation unavailable');
    await store.exclusive(KEY, async () => {
      const saved = (await store.read(KEY).catch((failure) => startOverUnlessLocked(store, failure))) ?? [];
      if (!Array.isArray(saved) || saved.length > MAX_RESERVATIONS || !saved.every(isReservation)) {
        throw new Failure(UNEXPLAINED, 'CLI working-tree reservations require review');
      }
      await store.write(KEY, await change(saved));
    });
  }
}

/** A list whose key is lost never opens again, and must not refuse every task from then on. A locked keyring will open. */
async function startOverUnlessLocked(store: AgentStore, failure: unknown): Promise<void> {
  if (isLocked(failure)) throw failure;
  await store.startOver();
}

function isReservation(entry: unknown): entry is Reservation {
  if (!isRecord(entry) || !isUuid(entry.runId) || !isSha256Hex(entry.rootHash)) return false;
  return Array.isArray(entry.ancestors) && entry.ancestors.length <= MAX_DEPTH && entry.ancestors.every(isSha256Hex);
}
