/*
 * Reads the contract of each workspace, groups them by account and project, and settles one
 * project after another. The roots of a group must agree on one text. Its redacted hash is then
 * compared with the stored baseline and with the times of the last answers, which decides between
 * doing nothing, asking whether the document still exists, and pushing. A project's error becomes
 * a line in `failed` and does not stop the others, and `FailureNews` picks the lines that are
 * worth logging.
 */
import { resolve } from 'node:path';
import { ageOf } from '@tarrowind/shared/age.ts';
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { driveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import { isPrivateAccount } from '../../engine/account/session-mode.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { apiErrorStatus } from '../../engine/api/errors.ts';
import { FailureNews } from '../failure-news.ts';
import { ContractBaselines } from './baselines.ts';
import { contractTitle, readWorkspaceContract, type WorkspaceContract } from './workspace-contract.ts';

export interface ContractSyncOptions {
  /** Only this account's contracts. */
  accountId?: string | undefined;
  /** Asks the service also about a contract that it has just confirmed or refused. */
  forceRemoteCheck?: boolean;
  /** Ends the run before its next project. */
  signal?: AbortSignal;
}

/**
 * `pushed` and `unchanged` get the same file name once per project, so their lengths are what
 * counts. A project that is held back appears in none of the lists.
 */
export interface ContractSyncResult {
  pushed: string[];
  unchanged: string[];
  failed: string[];
}

/** The service's last answer about a project's contract. */
interface Checks {
  /**
   * Survives a later failure, whereas a success also clears the refused texts.
   */
  confirmedAt?: number;
  /** By content hash. */
  failedAt: Map<string, number>;
}

const ENTRY = 'CONTRACT.md';
const RECHECK_MS = 5 * 60_000;
const RETRY_MS = 5 * 60_000;

/**
 * Pushes the `CONTRACT.md` of each bound workspace to its project, without the secrets in it: what was edited here, and
 * what the service has no more.
 */
export class ContractSync {
  readonly #makeApi: (accountId: string) => Promise<ApiClient>;
  readonly #log: Logger;
  readonly #baselines = new ContractBaselines();
  /**
   * Held in memory only, so a new instance asks the service about each project again.
   */
  readonly #checks = new Map<string, Checks>();
  readonly #runs = new SingleFlight<ContractSyncResult>();
  readonly #failures = new FailureNews();

  constructor(makeApi: (accountId: string) => Promise<ApiClient>, log: Logger) {
    this.#makeApi = makeApi;
    this.#log = log;
  }

  /** Never fails. While a run goes on it answers with that one's result, whatever the options. */
  sync(records: WorkspaceRecord[], options: ContractSyncOptions = {}): Promise<ContractSyncResult> {
    return this.#runs.run(() => this.#run(records, options));
  }

  async settled(): Promise<void> {
    await this.#runs.current;
  }

  async #run(records: WorkspaceRecord[], options: ContractSyncOptions): Promise<ContractSyncResult> {
    const { contracts, failed } = await readContracts(records, options.accountId);
    // `failed` is the same array that the reading filled, so the loop below adds to both at once.
    const result: ContractSyncResult = { pushed: [], unchanged: [], failed };
    for (const [key, group] of Map.groupBy(contracts, ({ accountId, projectId }) => `${accountId}:${projectId}`)) {
      // What was settled before the abort stays in the result, and the projects not reached are
      // not mentioned.
      if (options.signal?.aborted) break;
      try {
        // The roots are compared inside the `try`, so a divergence fails only its own project.
        const outcome = await this.#syncProject(key, agreedContract(group), options.forceRemoteCheck ?? false);
        if (outcome !== 'held-back') result[outcome].push(ENTRY);
      } catch (error) {
        failed.push(`contract ${key}: ${errorMessage(error)}`);
      }
    }
    // A run for one account leaves earlier failures known, since it does not try the other
    // accounts' projects.
    const [pushed, unchanged] = [result.pushed.length, result.unchanged.length];
    // A run that only held contracts back has learned nothing.
    const news = failed.length + pushed + unchanged > 0 ? this.#failures.newAmong(failed, !options.accountId) : [];
    if (news.length > 0) {
      // Counts all failures, while only the new ones get a line: with three failures of which one
      // is new, it says 3 and one line follows.
      this.#log.warn(`CONTRACT.md sync blocked ${failed.length} unsafe or ambiguous item(s)`);
      for (const failure of news) this.#log.warn(failure);
    } else if (failed.length === 0 && pushed + unchanged > 0) {
      this.#log.debug(`CONTRACT.md sync: ${pushed} pushed, ${unchanged} unchanged`);
    }
    return result;
  }

  /**
   * Goes from cheap to costly: the times in memory, the kind of account, a request for the
   * document, and last the push. `forced` skips only the first of these.
   */
  async #syncProject(key: string, contract: WorkspaceContract, forced: boolean) {
    // Hash and push both use the redacted text, so the baseline describes what the service was
    // sent.
    const content = redactSecrets(contract.content).redacted;
    const hash = sha256Hex(content);
    const baseline = (await this.#baselines.loadState()).baselines[key];
    const checks: Checks = this.#checks.get(key) ?? { failedAt: new Map() };
    // Goes by the text, so an edit gets through at once. A text refused at 10:00 is held back at
    // 10:04 and tried again at 10:05.
    if (!forced && isWithin(RETRY_MS, checks.failedAt.get(hash))) return 'held-back';
    // A recent confirmation counts only for the text in the baseline, so an edit goes on to the
    // push.
    if (!forced && baseline?.content_hash === hash && isWithin(RECHECK_MS, checks.confirmedAt)) return 'unchanged';

    const { accountId, projectId } = contract;
    // Stands before the client is made, so nothing is sent for such an account even when forced.
    // No failure is noted, and the next run looks again.
    if (await isPrivateAccount(accountId)) return 'held-back';
    try {
      const api = await this.#makeApi(accountId);
      // Only an edit replaces a colleague's text. Two clones that differ would else replace each other's for ever.
      const isSettled = baseline?.content_hash === hash && (await hasDocument(api, baseline.document_id));
      // A settled contract takes its answer from the baseline, so the save below finds equal
      // values and writes nothing.
      const { document_id, version_number, changed } = isSettled
        ? { ...baseline, changed: false }
        : await api.syncWorkspaceContract({
            project_id: projectId,
            // From the redacted text, since a key can stand in the heading too.
            title: contractTitle(content),
            content,
            expected_document_id: baseline?.document_id ?? null,
            expected_version_number: baseline?.version_number ?? null,
            expected_content_hash: baseline?.content_hash ?? null,
          });
      await this.#baselines.saveBaseline(key, { document_id, version_number, content_hash: hash });
      this.#checks.set(key, { confirmedAt: Date.now(), failedAt: new Map() });
      if (!changed) return 'unchanged';
      this.#log.info(`synced CONTRACT.md for ${accountId.slice(0, 8)}:${projectId.slice(0, 8)} (v${version_number})`);
      return 'pushed';
    } catch (error) {
      checks.failedAt.set(hash, Date.now());
      // `checks` can be a new object that the map does not hold yet.
      this.#checks.set(key, checks);
      throw error;
    }
  }
}

/** One workspace at a time, which leaves the file threads to the agents' hooks. */
async function readContracts(records: WorkspaceRecord[], accountId: string | undefined) {
  const contracts: WorkspaceContract[] = [];
  const failed: string[] = [];
  for (const record of records) {
    // A root whose drive does not answer is skipped without a failure.
    if (!(await driveAnswers(record.root))) continue;
    try {
      const contract = await readWorkspaceContract(record);
      // The account is known only from the binding, after the read. A workspace that cannot be
      // read is therefore reported whichever account was asked for.
      if (contract && (!accountId || contract.accountId === accountId)) contracts.push(contract);
    } catch (error) {
      if (!hasVanished(error)) failed.push(`contract ${resolve(record.root)}: ${errorMessage(error)}`);
    }
  }
  return { contracts, failed };
}

/**
 * Looks at the cause first, because the contract reader wraps file errors in its own. A file or
 * folder that went away during the run is no failure.
 */
function hasVanished(error: unknown): boolean {
  const code = errorCode(error instanceof Error && error.cause ? error.cause : error);
  return code === 'ENOENT' || code === 'ENOTDIR';
}

/**
 * False makes the caller push, so it is given for a 404 alone. Other errors leave open whether a
 * colleague's text is there.
 */
function hasDocument(api: ApiClient, id: string): Promise<boolean> {
  return api.getDocument(id).then(
    () => true,
    (error) => {
      if (apiErrorStatus(error) === 404) return false;
      throw error;
    },
  );
}

/**
 * Compares the texts before redaction, so roots that differ only in a secret count as divergent
 * too.
 */
function agreedContract([first, ...others]: WorkspaceContract[]): WorkspaceContract {
  if (first && others.every(({ content }) => content === first.content)) return first;
  throw new Error('linked workspace roots contain divergent CONTRACT.md content');
}

/**
 * No time at all counts as long ago, and so does an age equal to the period.
 */
function isWithin(periodMs: number, time: number | undefined): boolean {
  return time !== undefined && ageOf(time) < periodMs;
}
